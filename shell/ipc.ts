/*
 * Keeps one handler for each channel and runs it for a request, turning the result or the failure
 * into an answer, so the promise resolves either way.
 */
import type { IpcMain, IpcMainInvokeEvent } from "electron";

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();

export const ipcMain = {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler);
  },
} satisfies Pick<IpcMain, "handle">;

type Answer = { value: unknown } | { error: string };

/** A failure becomes the sentence that the page's request rejects with. */
export async function answerWith(channel: string, work: () => unknown): Promise<Answer> {
  try {
    return { value: await work() };
  } catch (error) {
    // A handler on "start" that throws new Error("No world") gives: Error invoking remote method
    // 'start': Error: No world.
    return { error: `Error invoking remote method '${channel}': ${error}` };
  }
}

export function answerRequest(event: IpcMainInvokeEvent, channel: string, args: unknown[]): Promise<Answer> {
  return answerWith(channel, () => {
    // Looked up inside the work, so a missing handler becomes an error answer too.
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return handler(event, ...args);
  });
}
