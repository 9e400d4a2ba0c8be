import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** AppleDouble's head; such a twin fills a block of the drive. */
const TWIN = Buffer.concat([Buffer.from("0005160700020000", "hex"), Buffer.from("Mac OS X        ")], 4096);

/**
 * Leaves in a folder, and in those it shows, what file browsers do: on a USB stick a Mac gives every file a twin,
 * whose name ends as the file's.
 */
export function browse(folder: string): void {
  const entries = readdirSync(folder, { withFileTypes: true });
  const shown = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith("."));
  for (const { name } of shown) browse(join(folder, name));
  const twins = entries.filter((entry) => entry.isFile()).map(({ name }) => `._${name}`);
  for (const name of [...twins, ".DS_Store", "desktop.ini", "Thumbs.db"])
    writeFileSync(join(folder, name), TWIN);
}
