/** What the generated world costs: making it from nothing, and opening the launcher in it again. */
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { makePort } from "../../world/port/port.ts";
import { firstRecord } from "../first-record.ts";
import { median, type Row, took } from "../measuring.ts";
import { ROOT } from "../setup.mjs";

/** The games' build keeps its programs in the temporary folder. */
function compilingAnew(folder: string): NodeJS.ProcessEnv {
  const temporary = join(folder, "temporary");
  mkdirSync(temporary, { recursive: true });
  // An empty temporary folder holds no programs from earlier builds, so the compiling is done in
  // full.
  return { ...process.env, TMPDIR: temporary };
}

/**
 * Adds up the launcher's build and the compiling of both games. Making the port and copying the
 * sources happen between the timed calls and aren't counted.
 */
function buildAndCompile(folder: string): number {
  const { port, decomps } = makePort(folder);
  let time = took(() => execFileSync("npm", ["run", "-s", "build"], { cwd: ROOT }));
  for (const game of ["colosseum", "xd"] as const) {
    // Each game's sources are put under `deps` before `build.sh` runs for that game.
    cpSync(decomps[game].folder, join(port.folder, "deps", `${game}-decomp`), { recursive: true });
    time += took(() =>
      execFileSync("sh", ["build.sh"], {
        cwd: port.folder,
        env: { ...compilingAnew(folder), TEKO_GAME: game },
      }),
    );
  }
  return time;
}

/** From `npm start` until the first state record is drawn, in a window that nobody sees. */
const start = (env: NodeJS.ProcessEnv, data: string, ...args: string[]): Promise<number> =>
  firstRecord("npm", ["start", "--", ...args], { env: { ...env, DISPLAY: ":99" }, data });

/**
 * The world is made once, in a process of its own, and the starts that follow reuse it, so the
 * making has to come first. Its time is set against the median of three builds.
 */
export async function world(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-world-"));
  // Cache, world and temporary folder all lie in a new folder, so nothing made by an earlier
  // benchmark shortens the making.
  const env = {
    ...compilingAnew(folder),
    WORLD_CACHE: join(folder, "cache"),
    LAUNCHER_WORLD: join(folder, "world"),
  };
  // Each run has its own folder and with it its own empty temporary folder; in a shared one the
  // second run could find the first one's programs.
  const plain = median([1, 2, 3].map((run) => buildAndCompile(join(folder, `port-${run}`))));
  // Run with the project as working folder, which `./world/index.ts` is resolved against. The
  // world is closed at the end so that the process can exit.
  const make = `import("./world/index.ts").then((all) => all.livedInWorld(process.env.LAUNCHER_WORLD, { firstPlay: true })).then((made) => made.close())`;
  const making = took(() =>
    execFileSync(process.execPath, ["--import", "tsx", "--eval", make], { cwd: ROOT, env }),
  );
  const [again, real]: [number[], number[]] = [[], []];
  // The two kinds of start take turns, and the least of each four is compared, as the one least
  // disturbed by other work.
  for (let run = 0; run < 4; run++) {
    again.push(await start(env, join(folder, "world", "launcher")));
    real.push(await start(env, join(folder, "real"), "--real"));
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
}
