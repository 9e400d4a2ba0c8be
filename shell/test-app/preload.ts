/*
 * Gives the page a narrow bridge: requests by channel, pushed news without its event object, and
 * the path of a dropped file.
 */
import { contextBridge, ipcRenderer, webUtils } from "electron";

const bridge = {
  ask: (channel: string, ...args: unknown[]): Promise<unknown> => ipcRenderer.invoke(channel, ...args),
  onNews: (callback: (...args: unknown[]) => void): void =>
    void ipcRenderer.on("news", (_event, ...args) => callback(...args)),
  pathOf: (file: File): string => webUtils.getPathForFile(file),
};
contextBridge.exposeInMainWorld("bridge", bridge);

export type Bridge = typeof bridge;
