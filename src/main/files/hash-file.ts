import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";

/** Reads a file piece by piece, as it may have gigabytes; `between` may throw to end it. */
export async function hashFile(file: string, between = (): void => {}): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(file)) {
    between();
    hash.update(piece);
  }
  return hash.digest("hex");
}

export const sameContent = async (a: string, b: string, between?: () => void): Promise<boolean> =>
  (await stat(a)).size === (await stat(b)).size &&
  (await hashFile(a, between)) === (await hashFile(b, between));
