import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { atRest, openLauncher } from "../world/launcher.ts";
import { buildLauncher } from "./build.ts";
import { hasDisplay } from "./display.mjs";
import { electronProgram } from "./electron.ts";
import { ROOT, run } from "./setup.mjs";

type Opening = {
  app?: string;
  /** A packaged launcher's program, in place of `app`. */
  program?: string;
  args?: readonly string[];
  env?: NodeJS.ProcessEnv;
};

/** How Electron ends (SIGTRAP) where the system keeps its sandbox from programs that aren't installed. */
const NO_SANDBOX = 133;

async function leavePicture(opening: Opening): Promise<void> {
  const picture = join(ROOT, "shots/launcher.png");
  mkdirSync(dirname(picture), { recursive: true });
  const launcher = await openLauncher({ ...opening, ownData: true });
  await atRest(launcher.page);
  await launcher.page.screenshot({ path: picture });
  await launcher.close();
  console.log(
    `There is no display here. The launcher opened unseen and left a picture of its page:\n${picture}`,
  );
}

/** Opens a built launcher and gives its exit code. Where there is no display, it leaves a picture. */
export async function launch(opening: Opening = {}): Promise<number> {
  const { app = join(ROOT, "dist"), program, args = [], env } = opening;
  const electron = await electronProgram();
  if (!hasDisplay()) {
    await leavePicture(opening);
    return 0;
  }
  const asRoot = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const code = await run(program ?? electron, [...asRoot, ...(program ? [] : [app]), ...args], { env });
  if (code === NO_SANDBOX) {
    const helper = join(dirname(electron), "chrome-sandbox");
    console.log(
      `If this system refused Electron its sandbox, allow it with
  sudo chown root "${helper}" && sudo chmod 4755 "${helper}"
and run this again.`,
    );
  }
  return code;
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? "").href) {
  await buildLauncher();
  process.exitCode = await launch({ args: process.argv.slice(2) });
}
