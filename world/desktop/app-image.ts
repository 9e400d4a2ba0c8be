import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { readText } from "../../src/main/files/files.ts";
import { electronProgram } from "../../tools/electron.ts";
import { forTests, UNSEEN } from "../launcher.ts";
import type { World } from "../world.ts";
import { playersSteam } from "./steam.ts";

/** A world's launcher as players have it on Linux: packaged, started from its AppImage, with Steam beside it. */

const quoted = (word: string): string => `'${word.replaceAll("'", "'\\''")}'`;

function writeProgram(file: string, text: string): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  chmodSync(file, 0o755);
}

/** Steam runs while a file says so. Told to exit, it leaves the list it is given, as the real one writes its own. */
function installSteam({ home }: World, desktop: string) {
  const { root, list } = playersSteam(home);
  const [running, left] = [join(desktop, "steam-running"), join(desktop, "steam-leaves")];
  const opened = join(desktop, "opened");
  writeProgram(join(desktop, "pgrep"), `#!/bin/sh\ntest -e ${quoted(running)} && echo 1\n`);
  writeProgram(
    join(desktop, "xdg-open"),
    `#!/bin/sh
echo "$1" >> ${quoted(opened)}
case "$1" in
  steam://exit) test -e ${quoted(left)} && mv ${quoted(left)} ${quoted(list)}; rm -f ${quoted(running)} ;;
  /*) PATH="\${PATH#*:}" exec xdg-open "$1" ;;
esac
`,
  );
  return {
    steam: {
      root,
      list,
      start(leaving?: Uint8Array): void {
        writeFileSync(running, "");
        if (leaving) writeFileSync(left, leaving);
      },
    },
    /** All that the desktop was asked to open. */
    opened: (): string[] => (existsSync(opened) ? readFileSync(opened, "utf8").trim().split("\n") : []),
  };
}

/** Electron laid out around this application as in a package, where its program has the launcher's name. */
function programFor(electron: string, app: string): string {
  const place = `${app}-program`;
  rmSync(place, { recursive: true, force: true });
  mkdirSync(place);
  for (const name of readdirSync(dirname(electron)))
    if (name !== "resources" && name !== "electron")
      symlinkSync(join(dirname(electron), name), join(place, name));
  const program = join(place, "quarn-launcher");
  try {
    linkSync(electron, program);
  } catch {
    // On another drive it can't be the same file.
    copyFileSync(electron, program);
  }
  // The application and what lies beside its archive are one folder here.
  symlinkSync(app, join(place, "resources"));
  return program;
}

/** Makes the application one that a packaged Electron finds, and a test can drive. */
function preparePackaged(app: string, version?: string): void {
  const manifest = join(app, "package.json");
  const own = JSON.parse(readFileSync(manifest, "utf8"));
  writeFileSync(manifest, JSON.stringify({ ...own, version: version ?? own.version, main: "driven.cjs" }));
  cpSync(join(import.meta.dirname, "driven.cjs"), join(app, "driven.cjs"));
  rmSync(join(app, "app"), { force: true });
  symlinkSync(".", join(app, "app"));
}

/** `unseen`: a launcher that the AppImage starts by itself needs no display either, and can be driven. */
export async function asAppImage(world: World, { unseen = false } = {}) {
  const electron = await electronProgram();
  const folder = dirname(world.data);
  const file = join(world.home, "Applications", "Quarn Launcher.AppImage");
  const desktop = join(folder, "desktop");
  const started = join(desktop, "started");

  /** Like a real one's start script, it opens nothing when it is run to finish an install. */
  function scriptFor(app: string): string {
    const switches = unseen ? [...UNSEEN, ...forTests(), "--driven", "--remote-debugging-port=0"] : [];
    const command = [programFor(electron, app), `--user-data-dir=${world.data}`, ...switches];
    return `#!/bin/sh
test -n "$APPIMAGE_EXIT_AFTER_INSTALL" && exit 0
echo "pid $$" > ${quoted(started)}
exec ${command.map(quoted).join(" ")} "$@" >> ${quoted(started)} 2>&1
`;
  }

  /** The AppImage of another version, which ships all that the world ships now. */
  function build(version: string): string {
    const app = join(folder, `app-${version}`);
    rmSync(app, { recursive: true, force: true });
    cpSync(world.app, app, { recursive: true, verbatimSymlinks: true });
    preparePackaged(app, version);
    return scriptFor(app);
  }

  /** All that the launcher it started last has printed. */
  const output = (): string => readText(started) ?? "";

  rmSync(started, { force: true });
  writeFileSync(join(world.app, "app-update.yml"), "updaterCacheDirName: launcher-updater\n");
  preparePackaged(world.app);
  writeProgram(file, scriptFor(world.app));
  const PATH = [desktop, world.env.PATH ?? process.env.PATH].join(delimiter);
  return {
    ...world,
    ...installSteam(world, desktop),
    env: { ...world.env, APPIMAGE: file, PATH },
    program: join(`${world.app}-program`, "quarn-launcher"),
    args: [...world.args, "--driven"],
    appImage: {
      file,
      build,
      output,
      /** The launcher that the AppImage started last; 0 while it has started none. */
      pid: (): number => Number(/^pid (\d+)/.exec(output())?.[1] ?? 0),
    },
  };
}

export type AppImageWorld = Awaited<ReturnType<typeof asAppImage>>;
