/*
 * Answers from the import and export tasks, and the summaries of save slots, are put into plain
 * sentences for the page. Nothing is read or changed here: the same answer gives the same words,
 * apart from times, which are shown as local ones. Longer texts are built from optional pieces,
 * where an empty string stands for nothing to say.
 */
import type { Cancelled } from "../../main/bridge.ts";
import { localTime } from "../backups/backup-words.ts";
import type { DolphinExport, DolphinImport } from "../dolphin/dolphin-tasks.ts";
import { skippedWords } from "../dolphin/skipped.ts";
import type { SaveSlot } from "../slots/slot-summary.ts";

/** How saves read on the Saves tab. */

export const slotName = ({ hasSave, trainer, slot }: SaveSlot): string =>
  hasSave ? trainer || `Save ${slot}` : "New save";

export function slotDetail({ slot, hasSave, savedAt, randomized }: SaveSlot): string {
  if (!hasSave) return `Save ${slot} · empty: the next New Game saves here`;
  const parts = [
    `Save ${slot}`,
    savedAt ? `saved ${localTime(savedAt)}` : "",
    randomized ? "Randomizer" : "",
  ];
  // Empty parts go before joining, so an unknown time leaves no stray dot: "Save 2 · Randomizer".
  return parts.filter(Boolean).join(" · ");
}

export function importedWords(
  answer: Pick<DolphinImport, "trainer" | "file" | "skipped"> | Cancelled,
): string {
  // A cancelled answer has none of the other fields, so it must be dealt with before they are
  // read.
  if ("cancelled" in answer) return "Import cancelled.";
  const { trainer, file } = answer;
  const whose = trainer ? `${trainer}'s save` : "the save";
  // With nothing skipped the sentence would end in a space, which `trim` takes off.
  return `Imported ${whose} from ${file}. Start the game to play it. ${skippedWords("Skipped", answer.skipped)}`.trim();
}

/** What of a save Dolphin's game can't hold. */
function leftOut(count: number, boxes: number): string {
  // `boxes` is how many Dolphin's game has, so 8 gives "boxes 9 to 32".
  const which = `boxes ${boxes + 1} to 32`;
  const pokemon = count === 1 ? `the Pokémon in ${which} is` : `the ${count} Pokémon in ${which} are`;
  // The leading space belongs here, because the caller joins its pieces with nothing between them.
  return ` Dolphin's game has ${boxes} PC boxes, so ${pokemon} not in this file.`;
}

type Told = Pick<DolphinExport, "receivedPokemon" | "laterPokemon" | "packPokemon">;

const the = (count: number): string => (count === 1 ? "the Pokémon" : `the ${count} Pokémon`);

/** What becomes of those in the file that aren't the GameCube game's own. */
function elsewhere({ receivedPokemon: received, laterPokemon: later, packPokemon: packs }: Told): string {
  // A count of 0 stays 0 through the `&&` and is filtered out. So 2 later and 1 from packs give
  // "later generations and packs", and 2 and 0 give only the first.
  const kinds = [later && "later generations", packs && "packs"].filter(Boolean).join(" and ");
  return [
    kinds ? ` Dolphin's game doesn't know ${the(later + packs)} from ${kinds}.` : "",
    packs
      ? ` On another computer ${the(packs)} from packs may turn into ${packs === 1 ? "another" : "others"}.`
      : "",
    received
      ? ` The Shadow data of ${the(received)} from Shadowtrade stays on this computer: import the file here before you save in Dolphin to have it back.`
      : "",
  ].join("");
}

export function exportedWords(answer: DolphinExport | Cancelled): string {
  if ("cancelled" in answer) return "Export cancelled.";
  const { trainer, file, extraBoxPokemon, retailBoxes } = answer;
  // The order is fixed: the file, what state its progress is in, then what is missing or may
  // change. Each piece after the first brings its own leading space.
  return [
    `Exported ${trainer ? `${trainer}'s save` : "the save"} to ${file}.`,
    answer.damaged ? " Its newest progress could not be read, so the game will load the copy before it." : "",
    answer.randomized
      ? " This is a randomizer run: your team comes with it, but Dolphin plays the rest as the normal game."
      : "",
    extraBoxPokemon > 0 ? leftOut(extraBoxPokemon, retailBoxes) : "",
    elsewhere(answer),
  ].join("");
}
