/** How long it takes to read from a built game what it can do. */
import { mkdirSync, mkdtempSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onlineFeatures } from "../../src/port/capabilities.ts";
import { binaryPath } from "../../src/settings/game-paths.ts";
import { type Row, took } from "../measuring.ts";

const SIZE = 60_000_000;
const RUNS = 8;

export function capabilities(): Row[] {
  const root = mkdtempSync(join(tmpdir(), "bench-capabilities-"));
  const game = binaryPath(root, process.platform, "colosseum");
  mkdirSync(dirname(game));
  // Any real program will do: this one is at hand.
  writeFileSync(game, Buffer.alloc(SIZE, readFileSync(process.execPath).subarray(0, SIZE)));
  const reading: number[] = [];
  const probing: number[] = [];
  for (let run = 1; run <= RUNS; run++) {
    reading.push(took(() => readFileSync(game)));
    // A new build, so that no earlier answer counts.
    utimesSync(game, run, run);
    probing.push(took(() => onlineFeatures(root, "colosseum")));
  }
  const value = Math.min(...probing) / Math.min(...reading);
  return [{ name: "Probing a game of 60 MB, against reading it once", value, goal: 2 }];
}
