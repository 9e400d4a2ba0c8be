/**
 * Stands in for Electron on an installed Chromium, Chrome or Edge: the part of its interface that the
 * launcher uses. Nothing starts by itself, so tests import it like any other module.
 */
export { app } from "./app.ts";
export { clipboard, shell } from "./desktop.ts";
export { dialog } from "./dialog.ts";
export { ipcMain } from "./ipc.ts";
export { protocol } from "./requests.ts";
export { screen } from "./screen.ts";
export { BrowserWindow } from "./window.ts";

/** The browser is started so that it refuses every permission by itself. */
const defaultSession = {
  setPermissionRequestHandler: (_handler: unknown): void => {},
  setPermissionCheckHandler: (_handler: unknown): void => {},
} satisfies Pick<Electron.Session, "setPermissionRequestHandler" | "setPermissionCheckHandler">;
export const session = { defaultSession };

/** The requests of the launcher itself. */
export const net = { fetch: (url: string, init?: RequestInit): Promise<Response> => fetch(url, init) };
