import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** AppleDouble's head; such a twin fills a block of the drive. */
const TWIN = Buffer.concat([Buffer.from("0005160700020000", "hex"), Buffer.from("Mac OS X        ")], 4096);

/** Leaves in a folder what file browsers do: on a USB stick a Mac gives every file a twin, whose name ends as the file's. */
export function browse(folder: string): void {
  for (const name of readdirSync(folder)) writeFileSync(join(folder, `._${name}`), TWIN);
  for (const name of [".DS_Store", "desktop.ini", "Thumbs.db"]) writeFileSync(join(folder, name), TWIN);
}
