import { contextBridge, ipcRenderer, webFrame, webUtils } from "electron";
import { makeTeko } from "./teko.ts";

// For this window alone: the main process could only set it for the page's address, which all windows share.
// Asked for it, the frame would keep the page waiting until the main process is free.
let zoom = 1;
function zoomTo(factor: number): void {
  zoom = factor;
  webFrame.setZoomFactor(factor);
}
// The first one before anything shows.
const FIRST = "--zoom=";
zoomTo(Number(process.argv.find((word) => word.startsWith(FIRST))?.slice(FIRST.length) ?? 1));
ipcRenderer.on("zoom", (_event, factor: number) => zoomTo(factor));

contextBridge.exposeInMainWorld(
  "teko",
  makeTeko({
    invoke: (channel, ...args) => ipcRenderer.invoke(channel, ...args),
    // The event's wrapping never reaches the page: it would hand over the channel itself.
    subscribe: (event, callback) => void ipcRenderer.on(event, (_wrapping, payload) => callback(payload)),
    pathOf: (file) => webUtils.getPathForFile(file),
    zoomFactor: () => zoom,
  }),
);
