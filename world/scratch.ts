import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** One temporary folder for a whole run of the tests, so that nothing they or their programs make stays behind. */
export function setup(): () => void {
  // Short: sockets lie in it, and their paths end at about a hundred bytes.
  const folder = mkdtempSync(join(tmpdir(), "t"));
  Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder });
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
}
