import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beganAt } from "./processes.ts";

/** Named for the process it belongs to; short, since sockets lie in it, whose paths end at about a hundred bytes. */
const NAME = /^quarn(\d+)-/;

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  } catch {
    // Something still writes there. The next run removes it.
  }
}

/**
 * One temporary folder for a whole run of the tests or of a tool, so that nothing they or their programs make stays
 * behind; what a killed run has left goes first. Gives the clean-up.
 */
export default function useScratch(): () => void {
  const all = tmpdir();
  for (const name of readdirSync(all)) {
    const [, owner] = NAME.exec(name) ?? [];
    if (owner && !beganAt(Number(owner))) remove(join(all, name));
  }
  const folder = mkdtempSync(join(all, `quarn${process.pid}-`));
  Object.assign(process.env, { TMPDIR: folder, TEMP: folder, TMP: folder });
  return () => remove(folder);
}
