/** What the generated world costs: making it from nothing, and opening the launcher in it again. */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { makePort } from "../../world/port/port.ts";
import { median, type Row, took } from "../measuring.ts";
import { ROOT } from "../setup.mjs";

function buildAndCompile(folder: string): number {
  const { port, decomps } = makePort(folder);
  let time = took(() => execFileSync("npm", ["run", "-s", "build"], { cwd: ROOT }));
  for (const game of ["colosseum", "xd"] as const) {
    cpSync(decomps[game].folder, join(port.folder, "deps", `${game}-decomp`), { recursive: true });
    time += took(() =>
      execFileSync("sh", ["build.sh"], { cwd: port.folder, env: { ...process.env, TEKO_GAME: game } }),
    );
  }
  return time;
}

/** From `npm start` until the first state record is drawn, in a window that nobody sees. */
async function start(env: NodeJS.ProcessEnv, ...args: string[]): Promise<number> {
  const begun = Date.now();
  const npm = spawn("npm", ["start", "--", "--headless", "--driven", ...args], {
    cwd: ROOT,
    env: { ...env, DISPLAY: ":99", LAUNCHER_SHELL: "browser" },
    detached: true,
    timeout: 60_000,
  });
  try {
    const address = await new Promise<string>((found, failed) => {
      let output = "";
      npm.once("exit", () => failed(new Error(output)));
      for (const stream of [npm.stdout, npm.stderr])
        stream.on("data", (text) => {
          output += text;
          const [, listening] = /DevTools listening on (\S+)/.exec(output) ?? [];
          if (listening) found(listening);
        });
    });
    const browser = await chromium.connectOverCDP(address);
    const context = browser.contexts()[0]!;
    const page = context.pages()[0] ?? (await context.waitForEvent("page"));
    const drawn = await page.waitForFunction(() => {
      const [mark] = performance.getEntriesByName("first-record");
      return mark && performance.timeOrigin + mark.startTime;
    });
    const at = await drawn.jsonValue();
    await browser.close();
    return at! - begun;
  } finally {
    // All that it started, which holds its output open until it has ended.
    const ended = once(npm.stdout, "close");
    if (!npm.stdout.closed) {
      process.kill(-npm.pid!);
      await ended;
    }
  }
}

export async function world(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-world-"));
  const env = { ...process.env, WORLD_CACHE: join(folder, "cache"), LAUNCHER_WORLD: join(folder, "world") };
  try {
    const plain = median([1, 2, 3].map((run) => buildAndCompile(join(folder, `port-${run}`))));
    const make = `import("./world/index.ts").then((all) => all.livedInWorld(process.env.LAUNCHER_WORLD, { firstPlay: true })).then((made) => made.close())`;
    const making = took(() =>
      execFileSync(process.execPath, ["--import", "tsx", "--eval", make], { cwd: ROOT, env }),
    );
    const [again, real]: [number[], number[]] = [[], []];
    for (let run = 0; run < 4; run++) {
      again.push(await start(env));
      real.push(await start(env, "--real", `--user-data-dir=${join(folder, "real")}`));
    }
    return [
      {
        name: "Making the lived-in world, against the build and compiling its games",
        value: making / plain,
        goal: 10,
      },
      {
        name: "A second npm start, against npm start -- --real",
        value: Math.min(...again) / Math.min(...real),
        goal: 1.5,
      },
    ];
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  }
}
