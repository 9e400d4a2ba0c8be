import { closeSync, existsSync, fstatSync, readdirSync, readSync, statSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { contentOf, openWhenFree, readWhenFree } from "../../main/files/busy-files.ts";
import { isSyncMetadata } from "../../main/files/files.ts";
import { asError, refused } from "../../main/tasks/task-error.ts";
import { type GameId, get } from "../../settings/games.ts";
import { backupRoot, backupSaves } from "../backups/backups.ts";
import { findSides } from "../backups/find-sides.ts";
import { cardFiles, isSave } from "../belongings.ts";
import { BLOCK, CARD_BLOCKS, CARD_FILES, cardFileSize, RETAIL } from "../files/card-files.ts";
import { loadedSave, plainCopies } from "../files/loaded-save.ts";
import { isRefusal } from "../files/refusal.ts";
import { replaceFiles } from "../files/replace-files.ts";
import { type BeyondRetail, beyondRetail } from "./beyond-retail.ts";
import { type ConvertedGci, convertGci, gciSize, makeGci } from "./gci.ts";
import type { Skipped } from "./skipped.ts";

/** Brings saves from Dolphin's GCI files onto memory cards, and the other way. */

const isGci = (path: string): boolean => extname(path).toLowerCase() === ".gci";

/** Reads a GCI file: never more than a save's worth, however large the file that was chosen. */
export function readGci(path: unknown, game: GameId = "colosseum"): ConvertedGci {
  if (typeof path !== "string" || !isGci(path) || !statSync(path).isFile()) {
    throw refused("Choose a Dolphin .gci save file.");
  }
  const handle = openWhenFree(path);
  try {
    const { size } = fstatSync(handle);
    const bytes = new Uint8Array(Math.min(size, gciSize(game)));
    const read = readSync(handle, bytes);
    return convertGci(bytes.subarray(0, read), game, read < bytes.length ? read : size);
  } finally {
    closeSync(handle);
  }
}

export type ChosenSave = { file: string; converted: ConvertedGci; skipped: Skipped[] };

/** A folder stands for the GCI files in it: Dolphin keeps every game's saves in one. */
function gciFilesOf(item: unknown): unknown[] {
  if (typeof item !== "string" || !statSync(item, { throwIfNoEntry: false })?.isDirectory()) return [item];
  const names = readdirSync(item).filter((name) => isGci(name) && !isSyncMetadata(name));
  return names.sort().map((name) => join(item, name));
}

/** The one save of a game among files and folders. */
export function readGciFiles(items: readonly unknown[], game: GameId = "colosseum"): ChosenSave {
  const { name: title } = get(game);
  const files = items.flatMap(gciFilesOf);
  if (!files.length) throw refused("That folder has no Dolphin .gci save files.");
  const found: { file: string; converted: ConvertedGci }[] = [];
  const skipped: Skipped[] = [];
  for (const file of files) {
    try {
      found.push({ file: String(file), converted: readGci(file, game) });
    } catch (error) {
      if (files.length === 1) throw error;
      const name = basename(String(file));
      // Colosseum has a sentence of its own for a folder without progress.
      const passedOver = isRefusal(error) && (error.code === "OTHER_FILE" || game === "colosseum");
      if (!passedOver) {
        const { message, noReport } = asError(error);
        throw Object.assign(new Error(`${name}: ${message}`, { cause: error }), { noReport });
      }
      skipped.push({ file: name, reason: error.reason });
    }
  }
  const [chosen, ...others] = found;
  if (!chosen) {
    throw refused(
      game === "colosseum"
        ? `None of these files has ${title} progress to import.`
        : `None of these files is a ${title} save.`,
    );
  }
  if (others.length) throw refused(`Choose one Dolphin save: these include ${found.length} ${title} saves.`);
  return { ...chosen, skipped };
}

const blocksOf = (file: string): number => Math.ceil(statSync(file).size / BLOCK);

/** The files beside a save from Dolphin that this computer still has: it may have been exported here. */
export const sidesOf = (
  { game, data }: Pick<ConvertedGci, "game" | "data">,
  card: string,
  backups = backupRoot(),
) => findSides(game, plainCopies(game, data), { card, backups });

/** Writes a Dolphin save onto a memory card, once the card is backed up and has room for it. */
export function importGci(
  converted: Pick<ConvertedGci, "game" | "name" | "data" | "stat" | "blocks">,
  card: string,
  backups: string = backupRoot(),
): { name: string; directory: string; previous: string | null } {
  const { name, data, stat, blocks } = converted;
  const backup = backupSaves(card, backups, "before-dolphin-import");
  const previous = "empty" in backup ? null : backup.directory;
  const others = cardFiles(card).filter((file) => isSave(file) && file !== `${name}.dat`);
  const taken = others.reduce((sum, file) => sum + blocksOf(join(card, file)), 0);
  if (taken + blocks > CARD_BLOCKS) {
    throw refused(`The memory card needs ${blocks} free blocks for this save.`);
  }
  const files = [
    ...sidesOf(converted, card, backups),
    { name: `${name}.stat`, data: stat },
    { name: `${name}.dat`, data },
  ];
  replaceFiles(card, files, {
    purpose: "import",
    notPutBack: (reason) =>
      `Import failed and could not restore every file: ${reason}. Your backup is at ${previous ?? backups}.`,
  });
  return { name, directory: card, previous };
}

export const beyondOnCard = (card: string, game: GameId, plain: Uint8Array): BeyondRetail =>
  beyondRetail(game, plain, findSides(game, [plain], { card, backups: backupRoot() }));

/** A card's save for Dolphin. */
type ExportedSave = BeyondRetail & {
  gci: Uint8Array;
  title: string;
  trainer: string;
  damaged: number;
  retailBoxes: number;
};

const ADVICE = "Restore a backup from the Saves tab, then try again.";

export function readCardSave(folder: string, game: GameId = "colosseum"): ExportedSave {
  const { name } = CARD_FILES[game];
  const title = get(game).name;
  const file = join(folder, `${name}.dat`);
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) throw refused(`There is no ${title} save to export yet.`);
  if (stats.size !== cardFileSize(game)) {
    throw new Error(`This save is damaged: it isn't the size the game writes. ${ADVICE}`);
  }
  const data = readWhenFree(file);
  const { plain, trainer, damaged } = loadedSave(game, data, ADVICE);
  const statFile = join(folder, `${name}.stat`);
  const stat = contentOf(statFile);
  return {
    gci: makeGci(game, data, stats.mtime, stat),
    title,
    trainer,
    damaged,
    ...beyondOnCard(folder, game, plain),
    retailBoxes: RETAIL[game],
  };
}

/** Writes a GCI file where the player chose, and gives its path. */
export function writeGci(gci: Uint8Array, chosen: string): string {
  const path = isGci(chosen) ? chosen : `${chosen}.gci`;
  const name = basename(path);
  // The dialog only asked before replacing the name that it gave.
  if (path !== chosen && existsSync(path)) throw refused(`${name} already exists. Choose another name.`);
  writeWhole(path, gci, { temporary: join(dirname(path), `.${name}.export-${process.pid}`) });
  return path;
}
