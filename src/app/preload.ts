import { contextBridge, ipcRenderer, webFrame, webUtils } from "electron";
import { makeTeko } from "./teko.ts";

// For this window alone: the main process could only set it for the page's address, which all windows share.
ipcRenderer.on("zoom", (_event, factor: number) => webFrame.setZoomFactor(factor));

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
