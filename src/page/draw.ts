import type { StateRecord } from "../main/state-record.ts";
import { inJukeboxWindow, teko } from "./bridge.ts";
import { chosenGame, current, setCurrent } from "./record.ts";

/**
 * One drawing of the whole page, in the order that matters: a later step may rely on what an earlier one
 * drew. The frame and every feature draw their own part by naming its step (`onDraw`).
 */
const STEPS = [
  "log-reset",
  "chosen-game", // accent, art, per-game words, the feature gate, resets of pages that read the disc
  "game-logos",
  "platform",
  "locations", // install location and disc, on the Play page and under Manage game
  "setup", // setup steps, headline, Mac setup help
  "play", // Play, its menu, the stage's layout, Back
  "manage-game", // rebuild, HD textures, cleaning up, build tools, files
  "task",
  "app-update",
  "versions",
  "saves",
  "backups",
  "settings-start", // from here until settings-end the settings controls are being written, not changed
  "settings-choices", // renderers, displays, channels, game source, languages
  "settings-values",
  "offers", // crash reports, OpenGL, Send logs
  "direct-play-failure",
  "theme",
  "controls", // sticks, triggers, rumble, volumes, key bindings
  "gba",
  "settings-locks",
  "randomizer",
  "model-sources",
  "dependent-settings",
  "setup-guide",
  "doll-pictures",
  "settings-end",
  "pending-models",
] as const;
type DrawStep = (typeof STEPS)[number];

/** The other steps draw what that window never shows, and some ask for what it may not. */
const JUKEBOX_WINDOW_STEPS: readonly DrawStep[] = ["chosen-game", "platform", "theme"];

type Draw = (record: StateRecord) => void;
const drawings = new Map<DrawStep, Draw[]>(STEPS.map((step) => [step, []]));

/** Takes part in the drawing. Draw only what differs; never touch a field being typed in. */
export function onDraw(step: DrawStep, draw: Draw): void {
  drawings.get(step)?.push(draw);
}

const gameFollowers: (() => void)[] = [];

/**
 * Runs when another game has been chosen, before it is drawn. Any page or dialog may be open then: an update of both
 * games chooses the other one by itself, and comes back.
 */
export function onGameChange(follow: () => void): void {
  gameFollowers.push(follow);
}

/** Draws the whole page from a record. */
export function refresh(record: StateRecord): void {
  // Hidden until now: laying the page out before it has anything to show would cost a tenth of a second.
  document.body.hidden = false;
  const before = current();
  setCurrent(record);
  if (before && chosenGame(before).id !== chosenGame(record).id) for (const follow of gameFollowers) follow();
  for (const step of inJukeboxWindow() ? JUKEBOX_WINDOW_STEPS : STEPS) {
    for (const draw of drawings.get(step) ?? []) draw(record);
  }
}

let changesSent = 0;
/** Says that a change is on its way, which a state asked for earlier may lack. */
export function noteChange(): void {
  changesSent += 1;
}

/** Asks for the state and draws it. A failure is the caller's to show. */
export async function sync(): Promise<void> {
  const before = changesSent;
  const record = await teko.state();
  if (changesSent !== before) return sync();
  refresh(record);
}
