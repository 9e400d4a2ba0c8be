/*
 * Measures how long removing a folder of 50,000 files holds the event loop, and how soon the
 * removal heeds a request to stop. A timer plays the new task: it can fire only when the removal
 * lets the event loop turn, and `shouldStop` passes its request on.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { removeKeepingRoms } from "../../src/port/versions/keep-discs.ts";
import type { Row } from "../measuring.ts";

const FILES = 50_000;
const A_FOLDER = 500;

/** A game version as large as a real one. */
function makeVersion(): string {
  const root = mkdtempSync(join(tmpdir(), "old-version-"));
  for (let n = 0; n < FILES; n++) {
    const folder = join(root, String(Math.floor(n / A_FOLDER)));
    if (n % A_FOLDER === 0) mkdirSync(folder);
    writeFileSync(join(folder, `${n}.o`), "");
  }
  return root;
}

/** Removing an old game version while the launcher goes on answering, and stopping for a new task. */
export async function versions(): Promise<Row[]> {
  const root = makeVersion();
  const delay = monitorEventLoopDelay({ resolution: 1 });
  let asked = 0;
  let askedAtStop = 0;
  const task = setInterval(() => {
    // `||=` keeps the first count above 25,000, so `asked - askedAtStop` is how often the removal
    // asked afterwards.
    if (asked > FILES / 2) askedAtStop ||= asked;
  }, 1);
  const shouldStop = () => {
    asked++;
    return askedAtStop > 0;
  };
  delay.enable();
  await removeKeepingRoms(root, { shouldStop });
  // With nothing to stop it, this removes what the first call left.
  await removeKeepingRoms(root);
  delay.disable();
  clearInterval(task);
  return [
    {
      name: "Removing an old version, the event loop's longest hold in ms",
      value: delay.max / 1e6,
      goal: 50,
    },
    { name: "Files removed after a new task asks to stop", value: asked - askedAtStop, goal: 1 },
  ];
}
