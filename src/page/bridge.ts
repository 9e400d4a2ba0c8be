import type { Teko } from "../main/bridge.ts";

declare global {
  interface Window {
    teko: Teko;
  }
}

/** The main process, as the page sees it. */
export const teko: Teko = window.teko;

/** The Jukebox's own window shows the same page with nothing but the Jukebox. */
export const inJukeboxWindow = (): boolean => document.documentElement.classList.contains("jukebox-window");
