import { statSync } from "node:fs";
import { join, win32 } from "node:path";
import { contentOf } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { recordOf, textOf } from "../../rules/values.ts";
import { ids } from "../../settings/games.ts";
import { isCardFile, removeForgotten } from "../belongings.ts";
import { cardFileName } from "../files/card-files.ts";
import { plainCopies } from "../files/loaded-save.ts";
import { type CardFile, replaceFiles } from "../files/replace-files.ts";
import { backupFolder, backupRoot, backupSaves, digestOf } from "./backups.ts";

export type Restored = {
  restored: number;
  /** The backup made of the card just before, or null when it was empty. */
  previous: string | null;
};

/** Writes a backup's files onto a card, once every one of them is read and proven. What the save there had beside it goes. */
export function restoreBackup(
  id: unknown,
  card: string,
  backups: string = backupRoot(),
  isWanted: (name: string) => boolean = () => true,
): Restored {
  const folder = backupFolder(id, backups);
  const files = provenFiles(folder).filter(({ name }) => isWanted(name));
  const before = backupSaves(card, backups, "before-restore");
  const previous = "empty" in before ? null : before.directory;
  replaceFiles(card, files, {
    purpose: "restore",
    notPutBack: (reason) =>
      `Restoring failed and the memory card could not be put back as it was: ${reason}. Your backup is at ${previous ?? folder}.`,
  });
  for (const game of ids()) {
    const save = files.find(({ name }) => name === cardFileName(game));
    if (save) removeForgotten(card, game, plainCopies(game, save.data));
  }
  return { restored: files.length, previous };
}

function provenFiles(folder: string): CardFile[] {
  const text = new TextDecoder().decode(contentOf(join(folder, "manifest.json")) ?? undefined);
  const { version, files: listed, createdAt } = recordOf(attempt(() => JSON.parse(text)));
  if (version !== 1 || !Array.isArray(listed) || !listed.length) throw refused("Backup manifest is invalid.");
  // The files' own times may be those of a copy to another computer, but none is newer than its backup.
  const made = Date.parse(textOf(createdAt)) || Date.now();
  const files = listed.map((entry: unknown): CardFile => {
    const { name, hash } = recordOf(entry);
    const plain = typeof name === "string" && win32.basename(name) === name && isCardFile(name);
    const data = plain ? contentOf(join(folder, "files", name)) : null;
    if (!plain || !data || digestOf(data) !== hash) {
      throw refused(`Backup verification failed for ${textOf(name) || "a file without a name"}.`);
    }
    return { name, data, time: new Date(Math.min(made, statSync(join(folder, "files", name)).mtimeMs)) };
  });
  const isSave = ({ name }: CardFile) => Number(name.endsWith(".dat"));
  return files.sort((a, b) => isSave(a) - isSave(b));
}
