/** What the checks of the Battle Revolution disc and the 3DS ROM have in common. */
import { statSync } from "node:fs";
import { marked } from "../../formats/bytes.ts";
import { OTHER_FORMATS } from "../../formats/disc/disc.ts";
import { openImageFile } from "../../formats/disc/image-file.ts";
import { refused } from "../../main/tasks/task-error.ts";

/** A file that passed: what it is, and what the player should know of it. */
export type Verdict = { description: string; warning: string };

/** `read` gives exactly so many bytes, zeros past the file's end. */
export type SourceFile = { path: string; size: number; read(at: number, length: number): Buffer };

export function withSourceFile(path: string, check: (file: SourceFile) => Verdict): Verdict {
  if (!statSync(path).isFile()) throw refused("It is a folder. Choose the file itself.");
  const image = openImageFile(path);
  const read = (at: number, length: number) => {
    const bytes = Buffer.alloc(length);
    if (at < image.size) image.fill(bytes, at);
    return bytes;
  };
  try {
    const format = OTHER_FORMATS.find(([, mark]) => marked(read(0, 8), mark))?.[0] ?? "";
    if (["zip", "7z", "rar"].includes(format))
      throw refused(`It is a .${format} archive. Unpack it, then choose the file inside.`);
    if (!image.size) throw refused("The file is empty. Copy it again.");
    return check({ path, size: image.size, read });
  } finally {
    image.close();
  }
}

export function requireSize(size: number, needed: number): void {
  if (size >= needed) return;
  const share = Math.floor((size * 100) / needed);
  throw refused(`The file is cut short: only ${share}% of it is there. Copy it again, whole.`);
}
