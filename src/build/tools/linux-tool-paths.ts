import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const folders = (path: string): string[] =>
  readdirSync(path, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map((entry) => join(path, entry.name));

/**
 * Escapes the tools' own folder in GCC's spec files, where unpacking wrote it as it is: GCC reads these
 * files itself, and a path with a space would end there.
 */
export function repairGccSpecs(prefix: string): void {
  const escaped = prefix.replace(/[\\\s]/g, "\\$&").replaceAll("%", "%%");
  const targets = join(prefix, "lib", "gcc");
  if (escaped === prefix || !existsSync(targets)) return;
  for (const folder of folders(targets).flatMap(folders)) {
    for (const name of readdirSync(folder).filter((entry) => /^specs$|\.specs?$/.test(entry))) {
      const file = join(folder, name);
      const text = readFileSync(file, "utf8");
      const repaired = text.replaceAll(`${prefix}/`, () => `${escaped}/`);
      if (repaired !== text) writeFileSync(file, repaired);
    }
  }
}
