/*
 * Collects the application's answers about permissions and hands them to the browser as one grant
 * per origin. The handlers wait in module variables; givePermissions puts the table's names to
 * them and sends the browser's names for those allowed, so the handlers must be set before it is
 * called.
 */
import type { Session, WebContents } from "electron";
import { send } from "./browser.ts";

/** The browser is told which permissions the launcher's handlers would give, and then refuses every other. */

type RequestHandler = Parameters<Session["setPermissionRequestHandler"]>[0];
type CheckHandler = Parameters<Session["setPermissionCheckHandler"]>[0];

/**
 * Electron's name comes first, the browser's second. Electron has one name for microphone and
 * camera, so "media" stands twice and is asked about twice.
 */
const PERMISSIONS = [
  ["geolocation", "geolocation"],
  ["notifications", "notifications"],
  ["media", "audioCapture"],
  ["media", "videoCapture"],
  ["midi", "midi"],
  ["clipboard-read", "clipboardReadWrite"],
  ["clipboard-sanitized-write", "clipboardSanitizedWrite"],
] as const;

let onRequest: RequestHandler = null;
let onCheck: CheckHandler = null;

export const permissionHandlers = {
  setPermissionRequestHandler(handler: RequestHandler): void {
    onRequest = handler;
  },
  setPermissionCheckHandler(handler: CheckHandler): void {
    onCheck = handler;
  },
};

/** Without a handler Electron says yes. */
async function isGiven(contents: WebContents, name: (typeof PERMISSIONS)[number][0], url: string) {
  const details = { isMainFrame: true, requestingUrl: url };
  if (!onRequest || !onCheck || onCheck(contents, name, new URL(url).origin, details)) return true;
  // A no from the check isn't final: the request handler decides, and the whole grant waits until
  // it calls back.
  return new Promise<boolean>((answer) => onRequest?.(contents, name, answer, details));
}

export async function givePermissions(contents: unknown, url: string): Promise<void> {
  const answers = await Promise.all(PERMISSIONS.map(([name]) => isGiven(contents as WebContents, name, url)));
  const permissions = PERMISSIONS.filter((_, index) => answers[index]).map(([, browsers]) => browsers);
  await send("Browser.grantPermissions", { origin: new URL(url).origin, permissions });
}
