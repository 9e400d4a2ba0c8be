/** The main process, as the page sees it: `src/app/channels.ts` fills it with what the features declare. */
export interface Teko {}

declare global {
  interface Window {
    teko: Teko;
  }
}

export const teko: Teko = window.teko;

/** The Jukebox's own window shows the same page with nothing but the Jukebox. */
export const inJukeboxWindow = (): boolean => document.documentElement.classList.contains("jukebox-window");
