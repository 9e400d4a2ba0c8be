/*
 * Puts a `teko` made by `makeTeko` on the window, sending its requests to the exposed
 * `answerRequest` and keeping its event callbacks in `listeners`, which `pushEvent` calls in the
 * order they subscribed.
 */
import { makeTeko } from "../../src/app/teko.ts";

/** The page's bridge for a page that a test opens by itself: requests go to the test. */

type Answer = { result?: unknown; error?: string };
declare const answerRequest: (channel: string, args: unknown[]) => Promise<Answer>;

const listeners = new Map<string, ((payload: unknown) => void)[]>();

Object.assign(window, {
  teko: makeTeko({
    async invoke(channel, ...args) {
      const { result, error } = await answerRequest(channel, args);
      // Worded like the rejection of Electron's own `ipcRenderer.invoke`.
      if (error !== undefined) throw new Error(`Error invoking remote method '${channel}': ${error}`);
      return result;
    },
    subscribe(event, callback) {
      listeners.set(event, [...(listeners.get(event) ?? []), callback]);
    },
    pathOf: (file) => `/dropped/${file.name}`,
    zoomFactor: () => 1,
  }),
  pushEvent(event: string, payload: unknown) {
    for (const callback of listeners.get(event) ?? []) callback(payload);
  },
});
