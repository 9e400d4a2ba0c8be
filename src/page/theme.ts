import { onDraw } from "./draw.ts";
import { chosenGame } from "./record.ts";
import { remember } from "./storage.ts";

const root = document.documentElement;

/** Remembered, as is the accent, for how the next start looks before its first record is there. */
export function setTheme(dark: boolean): void {
  const theme = dark ? "dark" : "light";
  if (root.dataset.theme === theme) return;
  root.dataset.theme = theme;
  remember("theme", theme);
}

/** The chosen game lends its accent to the whole launcher. */
export function setAccent(game: string): void {
  if (root.dataset.game === game) return;
  root.dataset.game = game;
  remember("game", game);
}

// The other window's switch, while the Jukebox is open in its own. Remembering it again, two windows would answer
// each other over and over after a quick double press.
window.addEventListener("storage", ({ key, newValue }) => {
  if (key === "theme" && newValue) root.dataset.theme = newValue;
});

onDraw("chosen-game", (record) => setAccent(chosenGame(record).id));
