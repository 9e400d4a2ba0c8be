/*
 * Carries out the two Dolphin tasks a player starts: bringing a GCI save onto the card in use, and
 * writing the card's save out as a GCI file. An import goes from the chosen files through
 * readGciFiles to a question, and only a yes leads on to replaceSave, in whose callback importGci
 * writes. An export reads the card before it asks for a path, so a card without a usable save is
 * refused before the dialog opens. Both tasks resolve to a summary for the window, or to {
 * cancelled: true } when the player backs out.
 */
import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import type { Cancelled, Sender } from "../../main/bridge.ts";
import { choosePaths, chooseSavePath, confirmed } from "../../main/dialogs.ts";
import { downloadsFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, requireFeature } from "../../main/preferences.ts";
import { refused } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import { replaceSave } from "../card-lock.ts";
import { currentSaveDirectory, slotInUse } from "../cards.ts";
import { exportName, RETAIL } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";
import { forgetLaterGift } from "../given-jirachi.ts";
import { namedId } from "../model/side-data.ts";
import { refuseOnOpenCard } from "../presence.ts";
import { moveSharedXdSave, sharedXdCard } from "../slots/shared-xd-save.ts";
import { replacedWords } from "../slots/slot-summary.ts";
import { loadedPlain } from "../stamps/loaded-plain.ts";
import { isRun } from "../stamps/run-stamp.ts";
import { type BeyondRetail, beyondRetail } from "./beyond-retail.ts";
import {
  beyondOnCard,
  type ChosenSave,
  importGci,
  readCardSave,
  readGciFiles,
  sidesOf,
  writeGci,
} from "./dolphin.ts";
import { skippedWords } from "./skipped.ts";

/**
 * `file` is a bare name here, while ChosenSave holds the whole path.
 */
export type DolphinImport = ReturnType<typeof importGci> &
  Pick<ChosenSave, "file" | "skipped"> & { trainer: string; party: string[] };

export type DolphinExport = BeyondRetail & {
  /**
   * Bare name of the file as written, with the .gci that writeGci may have added.
   */
  file: string;
  trainer: string;
  /** How many newer copies of the save could not be read. */
  damaged: number;
  retailBoxes: number;
  randomized: boolean;
};

const FILTERS = [{ name: "Dolphin save", extensions: ["gci"] }];

const askForFiles = (sender: Sender): Promise<string[]> =>
  choosePaths(sender, {
    title: "Import Dolphin save",
    properties: ["openFile", "multiSelections"],
    filters: FILTERS,
  });

/** What a save from Dolphin's game hasn't got, or no longer knows, of the card's save and of itself. */
function leftBehind(converted: ChosenSave["converted"], card: string, game: GameId): string[] {
  // Looked up by the incoming save, on this card and in its backups, so a save that was once
  // exported here can find its own side files again.
  const sides = sidesOf(converted, card);
  const { plain } = loadedSave(game, converted.data);
  const coming = beyondRetail(game, plain, sides);
  const present = loadedPlain(card, game);
  const here = present && beyondOnCard(card, game, present);
  const boxes = RETAIL[game];
  // Undefined where the card has no save to load, which leaves the first sentence out. With 3
  // here, none coming and a `boxes` of 8, the player reads of "the 3 Pokémon in boxes 9 to 32".
  const count = here?.extraBoxPokemon;
  const sentences: string[] = [];
  if (count && !coming.extraBoxPokemon) {
    const pokemon = count === 1 ? "the Pokémon" : `the ${count} Pokémon`;
    sentences.push(
      `Dolphin's game has ${boxes} PC boxes, so ${pokemon} in boxes ${boxes + 1} to 32 of your save here will only be in its backup.`,
    );
  }
  // Counted from ids in the save itself, so they are known even when the shadows file that holds
  // their entries wasn't found.
  const received = coming.receivedPokemon;
  if (received && !sides.some(({ id }) => id === namedId(game, plain, "shadows"))) {
    sentences.push(
      received === 1
        ? "The Pokémon from Shadowtrade comes without its Shadow data, so it can't go to Shadowtrade again."
        : `The ${received} Pokémon from Shadowtrade come without their Shadow data, so they can't go to Shadowtrade again.`,
    );
  }
  // The empty string before each sentence becomes a blank line once question() joins the details;
  // without sentences nothing is added.
  return sentences.flatMap((sentence) => ["", sentence]);
}

/** What the player reads before a save goes onto the card. */
function question(
  { file, converted, skipped }: ChosenSave,
  card: string,
  game: GameId,
): Parameters<typeof confirmed>[1] {
  const { name, title, trainer, party, damaged } = converted;
  const replaces = existsSync(join(card, `${name}.dat`));
  const detail = [basename(file)];
  if (trainer) detail.push(`Trainer: ${trainer}`);
  if (party.length) detail.push(`Party: ${party.join(", ")}`);
  if (skipped.length) detail.push("", skippedWords("Skipping", skipped));
  detail.push("", `Destination: ${card}`);
  const replaced = replacedWords(game, slotInUse(game));
  if (replaced) detail.push(replaced);
  detail.push("", "Your current memory card will be backed up first. The original .gci file is kept.");
  detail.push(...leftBehind(converted, card, game));
  // A `damaged` of 1 reads "The newest copy", and 2 reads "The newest 2 copies".
  if (damaged) {
    const copies = damaged > 1 ? `${damaged} copies` : "copy";
    detail.push(
      "",
      `The newest ${copies} of this save could not be read, so the game will load the one before. Your most recent progress may be missing.`,
    );
  }
  return {
    type: replaces || damaged ? "warning" : "question",
    button: "Import save",
    message: replaces
      ? `Replace your ${title} save with this Dolphin save?`
      : `Import this ${title} save from Dolphin?`,
    detail: detail.join("\n"),
  };
}

/** Brings a save from Dolphin onto the card in use; without files the player is asked for them. */
export async function importDolphinSave(
  sender: Sender,
  dropped: unknown,
): Promise<DolphinImport | Cancelled> {
  requireFeature("gciSaves", "Dolphin saves");
  refuseOnOpenCard(activeGame().id);
  const files = dropped ?? (await askForFiles(sender));
  // Only an empty answer from the dialog counts as cancelling. An empty dropped list is refused on
  // the next line, as is anything dropped that isn't a list.
  if (!dropped && Array.isArray(files) && !files.length) return { cancelled: true };
  if (!Array.isArray(files) || !files.length) throw refused("Choose a Dolphin .gci save file.");
  const { id: game } = activeGame();
  const chosen = readGciFiles(files, game);
  const card = currentSaveDirectory();
  // Up to here files have only been read, so a no leaves the card as it was.
  if (!(await confirmed(sender, question(chosen, card, game)))) return { cancelled: true };
  const { converted, skipped } = chosen;
  const written = await replaceSave(game, () => {
    // One card has no room for both games' saves.
    if (card === sharedXdCard()) moveSharedXdSave();
    return importGci(converted, card);
  });
  // Reached only after a finished import: a refusal, such as too little room on the card, throws
  // past this and the log.
  forgetLaterGift(card);
  const previous = written.previous ? ` Previous saves: ${written.previous}` : "";
  log(`Imported Dolphin ${converted.title} save into ${card}.${previous}`);
  const { trainer, party } = converted;
  return { ...written, trainer, party, file: basename(chosen.file), skipped };
}

/** Saves the card in use as a GCI file where the player chooses. */
export async function exportGciSave(sender: Sender): Promise<DolphinExport | Cancelled> {
  requireFeature("gciSaves", "Dolphin saves");
  const { id } = activeGame();
  const card = currentSaveDirectory();
  const save = readCardSave(card, id);
  const chosen = await chooseSavePath(sender, {
    title: "Export save",
    defaultPath: join(downloadsFolder(), exportName(id)),
    filters: FILTERS,
  });
  if (!chosen) return { cancelled: true };
  // The path can differ from the chosen one by an added .gci, so the log and the result use what
  // writeGci returns.
  const path = writeGci(save.gci, chosen);
  log(`Exported ${save.title} save to ${path}.`);
  // Keeps the save's bytes and title out of the answer to the window.
  const { gci, title, ...told } = save;
  return { ...told, file: basename(path), randomized: isRun(card, id) };
}
