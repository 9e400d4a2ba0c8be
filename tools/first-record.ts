import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { UNSEEN, windowOf } from "../world/launcher.ts";
import { ROOT } from "./setup.mjs";

/** Electron's switches for a launcher that can be looked into once it stands; `--driven` is for a packaged one. */
const SWITCHES = [...UNSEEN, "--remote-debugging-port=0", "--driven"];

/** Who looks on slows the start down, so they come after it. */
const UNDISTURBED_MS = 2000;

type Start = { env?: Record<string, string | undefined>; data?: string };

/** Milliseconds from the start of a program that opens the launcher until the first state record is drawn. */
export async function firstRecord(program: string, args: readonly string[], { env, data }: Start = {}) {
  const folder = data ?? mkdtempSync(join(tmpdir(), "bench-start-"));
  const begun = Date.now();
  const started = spawn(program, [...args, ...SWITCHES, `--user-data-dir=${folder}`], {
    cwd: ROOT,
    env: { ...process.env, ...env },
    detached: true,
    timeout: 60_000,
  });
  let output = "";
  for (const stream of [started.stdout, started.stderr]) stream.on("data", (text) => (output += text));
  try {
    await new Promise((wait) => setTimeout(wait, UNDISTURBED_MS));
    const page = await windowOf(() => output);
    const drawn = await page.waitForFunction(() => {
      const [mark] = performance.getEntriesByName("first-record");
      return mark && performance.timeOrigin + mark.startTime;
    });
    return (await drawn.jsonValue())! - begun;
  } finally {
    // All that it started, which holds its output open until it has ended.
    const ended = once(started.stdout, "close");
    if (!started.stdout.closed) {
      process.kill(-started.pid!);
      await ended;
    }
    if (!data) await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  }
}
