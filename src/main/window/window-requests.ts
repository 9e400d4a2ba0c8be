/*
 * Answers the page's requests with its window's state, read right after any change is made;
 * closing answers with none, and a missing window reads as false throughout.
 */
import type { Answers } from "../bridge.ts";
import type { mainChannels } from "../main-channels.ts";
import { windowState } from "./window.ts";

/** The page's window buttons. Each acts on the window whose page asked. */
export const windowRequests = {
  "window-state": ({ window }) => windowState(window),
  "window-minimize": ({ window }) => {
    window?.minimize();
    return { minimized: window?.isMinimized() ?? false };
  },
  "window-toggle-maximize": ({ window }) => {
    // Full screen comes first: a press there only leaves it, and maximizing takes another press.
    if (window?.isFullScreen()) window.setFullScreen(false);
    else if (window?.isMaximized()) window.unmaximize();
    else window?.maximize();
    return windowState(window);
  },
  "window-toggle-full-screen": ({ window }) => {
    window?.setFullScreen(!window.isFullScreen());
    return windowState(window);
  },
  "window-close": ({ window }) => window?.close(),
} satisfies Partial<Answers<typeof mainChannels>>;
