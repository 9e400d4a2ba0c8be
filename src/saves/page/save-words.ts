import type { Cancelled } from "../../main/bridge.ts";
import type { DolphinExport, DolphinImport } from "../dolphin/dolphin-tasks.ts";
import { skippedWords } from "../dolphin/skipped.ts";
import type { SaveSlot } from "../slots/slot-summary.ts";

/** How saves and their backups read on the Saves tab. */

const REASONS: Readonly<Record<string, string>> = {
  manual: "Manual backup",
  "before-play": "Before playing",
  "after-play": "After playing",
  "before-restore": "Before restoring",
  "before-dolphin-import": "Before importing",
  "before-cleanup": "Before cleanup",
  "before-port-update": "Before update",
  "before-tools-change": "Before changing build tools",
  "before-moving-xd-save": "Before moving the XD save",
  "before-edit": "Before editing a Pokémon",
};

export const backupReason = (reason: string): string =>
  Object.hasOwn(REASONS, reason) ? (REASONS[reason] ?? "Backup") : "Backup";

// One formatter for all: thousands of backups may be listed, and making one takes longer than using it.
let timeFormat: Intl.DateTimeFormat | undefined;

export function localTime(time: string | number): string {
  timeFormat ??= new Intl.DateTimeFormat(undefined, {
    year: "numeric",
    month: "numeric",
    day: "numeric",
    hour: "numeric",
    minute: "numeric",
  });
  return timeFormat.format(new Date(time));
}

export const slotName = ({ hasSave, trainer, slot }: SaveSlot): string =>
  hasSave ? trainer || `Save ${slot}` : "New save";

export function slotDetail({ slot, hasSave, savedAt, randomized }: SaveSlot): string {
  if (!hasSave) return `Save ${slot} · empty: the next New Game saves here`;
  const parts = [
    `Save ${slot}`,
    savedAt ? `saved ${localTime(savedAt)}` : "",
    randomized ? "Randomizer" : "",
  ];
  return parts.filter(Boolean).join(" · ");
}

export function importedWords(
  answer: Pick<DolphinImport, "trainer" | "file" | "skipped"> | Cancelled,
): string {
  if ("cancelled" in answer) return "Import cancelled.";
  const { trainer, file } = answer;
  const whose = trainer ? `${trainer}'s save` : "the save";
  return `Imported ${whose} from ${file}. Start the game to play it. ${skippedWords("Skipped", answer.skipped)}`.trim();
}

/** What of a save Dolphin's game can't hold. */
function leftOut(count: number, boxes: number): string {
  const which = `boxes ${boxes + 1} to 32`;
  const pokemon = count === 1 ? `the Pokémon in ${which} is` : `the ${count} Pokémon in ${which} are`;
  return ` Dolphin's game has ${boxes} PC boxes, so ${pokemon} not in this file.`;
}

export function exportedWords(answer: DolphinExport | Cancelled): string {
  if ("cancelled" in answer) return "Export cancelled.";
  const { trainer, file, extraBoxPokemon, retailBoxes } = answer;
  return [
    `Exported ${trainer ? `${trainer}'s save` : "the save"} to ${file}.`,
    answer.damaged ? " Its newest progress could not be read, so the game will load the copy before it." : "",
    answer.randomized
      ? " This is a randomizer run: your team comes with it, but Dolphin plays the rest as the normal game."
      : "",
    extraBoxPokemon > 0 ? leftOut(extraBoxPokemon, retailBoxes) : "",
  ].join("");
}
