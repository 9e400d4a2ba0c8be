/*
 * Picks the one save of a game out of files and folders, and puts a converted save into a memory
 * card folder. The two halves are separate: readGciFiles settles which save is meant without
 * knowing the card, and importGci takes the converted parts of such a choice. The import replaces
 * files only as its last step, after the backup is made and the room is counted, so a refusal for
 * lack of room comes before any replacement.
 */
import { readdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { refused } from "../main/task-error.ts";
import { type GameId, get } from "../port/games.ts";
import { BLOCK, CARD_BLOCKS } from "../saves/card-files.ts";
import type { ConvertedGci } from "../saves/gci.ts";
import { isRefusal } from "../saves/refusal.ts";
import { backupRoot, backupSaves, cardFiles } from "./backups.ts";
import { readGci } from "./gci-files.ts";
import { replaceFiles } from "./replace-files.ts";

export type Skipped = { file: string; reason: string };
export type ChosenSave = { file: string; converted: ConvertedGci; skipped: Skipped[] };

/** A folder stands for the GCI files in it: Dolphin keeps every game's saves in one. */
function gciFilesOf(item: unknown): unknown[] {
  // Anything but an existing folder passes through as it is, even a missing path or a value that
  // is no string, and is left for readGci to judge.
  if (typeof item !== "string" || !statSync(item, { throwIfNoEntry: false })?.isDirectory()) return [item];
  const names = readdirSync(item).filter((name) => /\.gci$/i.test(name));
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
      // A lone file's own error tells more than the general refusal below, so it goes on
      // unchanged.
      if (files.length === 1) throw error;
      const name = basename(String(file));
      // Among several files a refusal only skips the one file. Any other failure ends the whole
      // reading, with the file's name put before its message.
      if (!isRefusal(error)) throw new Error(`${name}: ${(error as Error).message}`, { cause: error });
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

/**
 * Rounded up, since a started block counts whole: one byte over BLOCK makes two.
 */
const blocksOf = (file: string): number => Math.ceil(statSync(file).size / BLOCK);

/** Writes a Dolphin save onto a memory card, once the card is backed up and has room for it. */
export function importGci(
  { name, data, stat, blocks }: Pick<ConvertedGci, "name" | "data" | "stat" | "blocks">,
  card: string,
  backups: string = backupRoot(),
): { name: string; directory: string; previous: string | null } {
  const backup = backupSaves(card, backups, "before-dolphin-import");
  const previous = "empty" in backup ? null : backup.directory;
  // A save of the same name is left out of the count, because the new one replaces it.
  const others = cardFiles(card).filter((file) => file.endsWith(".dat") && file !== `${name}.dat`);
  const taken = others.reduce((sum, file) => sum + blocksOf(join(card, file)), 0);
  // A save that brings the card to exactly CARD_BLOCKS still fits.
  if (taken + blocks > CARD_BLOCKS) {
    throw refused(`The memory card needs ${blocks} free blocks for this save.`);
  }
  const files = [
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
