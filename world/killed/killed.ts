import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";

const here = (path: string) => fileURLToPath(new URL(path, import.meta.url));

type Ended = { killed: boolean; changes: number };

/** Bundles a module's exported function into a program that can be killed at any of its changes to the drive. */
export async function killable(module: string, name: string) {
  const program = join(mkdtempSync(join(tmpdir(), "killed-")), "program.mjs");
  await build({
    stdin: {
      contents: `
        import { dieAtChange } from ${JSON.stringify(here("kill-switch.ts"))};
        import { ${name} as work } from ${JSON.stringify(module)};
        const [at, ...args] = process.argv.slice(2);
        const { changes } = dieAtChange(Number(at));
        await work(...args);
        // After a play the launcher goes on listening for a game.
        process.stdout.write(String(changes()), () => process.exit());`,
      resolveDir: here("."),
    },
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    alias: { electron: here("../electron.ts") },
    logLevel: "error",
  });

  const run = (at: number, args: string[]) =>
    new Promise<Ended>((done, fail) => {
      const child = spawn(process.execPath, [program, String(at), ...args], {
        stdio: ["ignore", "pipe", "inherit"],
      });
      let output = "";
      child.stdout.on("data", (text) => {
        output += text;
      });
      child.on("error", fail);
      child.on("close", (code, signal) => {
        if (code) fail(new Error(`The program failed with ${code}.`));
        else done({ killed: signal === "SIGKILL", changes: Number(output) });
      });
    });

  /**
   * Runs the work in fresh surroundings again and again, killed at each of its changes in turn, and has what it
   * left behind checked; `again` does the whole work there, as the next launcher would. Gives how often it was
   * killed: work that waits for others may have a change more or less.
   */
  return async function atEveryChange<Place>(
    prepare: () => { place: Place; args: string[] },
    check: (place: Place, again: () => Promise<Ended>) => void | Promise<void>,
  ): Promise<number> {
    const { changes } = await run(0, prepare().args);
    let next = 1;
    let kills = 0;
    const worker = async (): Promise<void> => {
      while (next <= changes) {
        const at = next++;
        const { place, args } = prepare();
        if ((await run(at, args)).killed) kills++;
        await check(place, () => run(0, args));
      }
    };
    await Promise.all(Array.from({ length: 6 }, worker));
    return kills;
  };
}
