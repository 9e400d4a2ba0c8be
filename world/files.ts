import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Files by their path in a folder. */
export type Files = Record<string, string | Uint8Array>;

/** The same files with this folder before their paths. */
export const under = <Content extends Files[string]>(
  folder: string,
  files: Record<string, Content>,
): Record<string, Content> =>
  Object.fromEntries(Object.entries(files).map(([name, content]) => [`${folder}/${name}`, content]));

/** Writes files into a folder, its sub-folders with them. */
export function writeFiles(folder: string, files: Files): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}
