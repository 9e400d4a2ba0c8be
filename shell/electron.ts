/**
 * Stands in for Electron on an installed Chromium, Chrome or Edge: the part of its interface that the
 * launcher uses. Nothing starts by itself, so tests import it like any other module.
 */
import { EventEmitter } from "node:events";
import { request } from "./net-request.ts";
import { permissionHandlers } from "./permissions.ts";
import { fetchForApp } from "./requests.ts";

export { app } from "./app.ts";
export { clipboard, shell } from "./desktop.ts";
export { dialog } from "./dialog.ts";
export { ipcMain } from "./ipc.ts";
export { Menu } from "./menu.ts";
export { protocol } from "./requests.ts";
export { screen } from "./screen.ts";
export { BrowserWindow } from "./window.ts";

const defaultSession = {
  ...permissionHandlers,
  setSpellCheckerEnabled: (_enabled: boolean): void => {},
} satisfies Partial<Electron.Session>;
export const session = { defaultSession, fromPartition: (_name: string) => ({}) };

/** The requests of the launcher itself. */
export const net = { fetch: fetchForApp, request };

/** The updater library only tells it of a quit; a Mac's own installer has no stand-in. */
export const autoUpdater = new EventEmitter();
