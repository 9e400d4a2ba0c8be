import { basename, dirname, join } from "node:path";
import { chosenFile, kindOf } from "../formats/models/model-file.ts";
import type { Sender } from "../main/bridge.ts";
import { chooseSavePath } from "../main/dialogs.ts";
import { writeBesideOthers } from "../main/files/atomic-file.ts";
import { writeForPlayer } from "../main/files/write-for-player.ts";
import { downloadsFolder } from "../main/folders.ts";

/** Asks where a model goes, and writes the file of the kind chosen. Gives its name, or null when cancelled. */
export async function saveModel(
  sender: Sender,
  files: Parameters<typeof chosenFile>[0],
): Promise<string | null> {
  const path = await chooseSavePath(sender, {
    title: "Save model",
    defaultPath: join(downloadsFolder(), basename(files[0]?.name ?? "")),
    filters: [...files.map(({ name }) => kindOf(name)), { name: "All files", extensions: ["*"] }],
  });
  const file = path && chosenFile(files, path);
  if (!file) return null;
  await writeForPlayer(basename(path), dirname(path), () => writeBesideOthers(path, file.data));
  return basename(path);
}
