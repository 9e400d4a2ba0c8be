import { onDraw } from "./draw.ts";
import { chosenGame } from "./record.ts";

const root = document.documentElement;

/** Remembers what the next start shall look like before its first record is there. */
function remember(name: string, value: string): void {
  try {
    localStorage.setItem(name, value);
  } catch {
    // A page without storage starts in the document's own colours.
  }
}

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

onDraw("chosen-game", (record) => setAccent(chosenGame(record).id));
