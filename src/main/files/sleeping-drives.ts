import { open, stat } from "node:fs/promises";
import { dirname } from "node:path";
import { sleep } from "../retry.ts";

/**
 * A drive that sleeps, or a network's that is off, holds up whoever opens a file on it, for seconds or minutes. So the
 * player's files are first touched beside the main process, which leaves alone those that don't answer.
 */

/** How long the page may wait for a drive before it is drawn without. */
const PATIENCE_MS = 1000;

const asleep = new Set<string>();
/** The folders whose answer is still to come, each with the wait for it. */
const asked = new Map<string, Promise<void>>();

export const isAsleep = (file: string): boolean => asleep.has(dirname(file));

/** The system may remember the file's content and not its state, or the other way round. */
async function touch(file: string): Promise<void> {
  await stat(file);
  const handle = await open(file);
  try {
    await handle.read(Buffer.alloc(1));
  } finally {
    await handle.close();
  }
}

async function ask(file: string, woke: () => void): Promise<void> {
  const folder = dirname(file);
  let late = asleep.has(folder);
  const answer = touch(file)
    // The drive may have woken without the file.
    .catch(() => stat(folder))
    // A folder that is gone is told at once; what fails late is the drive.
    .then(
      () => true,
      () => !late,
    )
    .then((awake) => {
      asked.delete(folder);
      if (awake) asleep.delete(folder);
      if (awake && late) woke();
    });
  if (late) return;
  await Promise.race([answer, sleep(PATIENCE_MS)]);
  late = asked.has(folder);
  if (late) asleep.add(folder);
}

/**
 * Finds out which of these files' drives answer. Only one file of a folder is touched, since each that hangs holds one
 * of the few threads that read files. `woke` is told when a drive answers late.
 */
export async function wakeDrives(files: readonly string[], woke: () => void): Promise<void> {
  for (const file of files) {
    const folder = dirname(file);
    if (file && !asked.has(folder)) asked.set(folder, ask(file, woke));
  }
  await Promise.all(asked.values());
}
