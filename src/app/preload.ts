import { contextBridge, ipcRenderer, webFrame, webUtils } from "electron";
import { makeTeko } from "./teko.ts";

contextBridge.exposeInMainWorld(
  "teko",
  makeTeko({
    invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
    // The event's wrapping never reaches the page: it would hand over the channel itself.
    subscribe: (event, callback) => void ipcRenderer.on(event, (_wrapping, payload) => callback(payload)),
    pathOf: (file) => webUtils.getPathForFile(file),
    zoomFactor: () => webFrame.getZoomFactor(),
  }),
);
