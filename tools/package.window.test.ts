import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { extractFile, listPackage } from "@electron/asar";
import { Arch, build, Platform } from "electron-builder";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import type { Teko } from "../src/page/bridge.ts";
import { type AppImageWorld, asAppImage } from "../world/desktop/app-image.ts";
import { livedInWorld } from "../world/index.ts";
import { forTests, UNSEEN, windowOf } from "../world/launcher.ts";
import { electronProgram } from "./electron.ts";
import { configuration } from "./package-configuration.ts";
import { ROOT } from "./setup.mjs";

/** The real packager lays the launcher out around Electron, with all its fuses set. */

declare const teko: Teko;

/**
 * The spaces and the apostrophe end up in the path of the packaged program, so a path that is
 * quoted badly somewhere shows up here.
 */
const folder = mkdtempSync(join(tmpdir(), "A package's "));
// The packager takes no quotes in its tools' path.
const tools = mkdtempSync(join(tmpdir(), "package-tools-"));
/**
 * The AppImage's path. `pack` gives it, and nothing below can run before `beforeAll` has set it.
 */
let program: string;
let resources: string;
let world: AppImageWorld;

/**
 * Paths are relative to `place` and include folders, so they can be compared with the names in the
 * archive.
 */
const filesIn = (place: string): string[] => readdirSync(place, { recursive: true, encoding: "utf8" });

/** All that is built, and a way in for this test. */
function drivable(): string {
  // A copy, because `driven.cjs` must not get into the project's own `dist`, which a test below
  // compares with the package.
  const app = join(folder, "dist");
  cpSync(join(ROOT, "dist"), app, { recursive: true });
  cpSync(join(ROOT, "world/desktop/driven.cjs"), join(app, "driven.cjs"));
  return app;
}

/**
 * In place of the packager's tools for an AppImage, which it would download: they lie as in the set whose start program
 * needs no library, and lay out the same folder, beside the AppImage instead of packed into it.
 */
function layAppImageTools(): void {
  // The first script moves the folder it is given to `<output>.mounted` and makes the output a
  // file of the wanted size. The runtime finds that folder again by its own path, `$0`. With
  // `exec`, AppRun takes the place of the shell, so a signal to the spawned process isn't caught
  // by a shell in between.
  const programs = {
    mksquashfs: `#!/bin/sh\nmv "$1" "$2.mounted" && truncate -s "$4" "$2"\n`,
    "desktop-file-validate": "",
    "runtimes/runtime-x64": `#!/bin/sh\nAPPDIR="$0.mounted" exec "$0.mounted/AppRun" "$@"\n`,
  };
  // This makes `tools/lib` as well, and `recursive` accepts that `tools` itself is already there.
  mkdirSync(join(tools, "lib/x64"), { recursive: true });
  mkdirSync(join(tools, "runtimes"));
  for (const [name, text] of Object.entries(programs))
    writeFileSync(join(tools, name), text, { mode: 0o755 });
}

async function pack(): Promise<string> {
  const config = configuration("world/launcher");
  // The packager wants the folder around Electron's program, not the program. With `electronDist`
  // it uses that one.
  const electron = dirname(await electronProgram());
  // The list decides what goes into the archive, so `driven.cjs` has to be added to it before
  // `main` can point there.
  const files = [...(config.files as string[]), "driven.cjs"];
  layAppImageTools();
  // Has to be set before `build`, which looks here for its AppImage tools.
  vi.stubEnv("APPIMAGE_TOOLS_PATH", tools);
  const [appImage] = await build({
    projectDir: ROOT,
    targets: Platform.LINUX.createTarget("AppImage", Arch.x64),
    config: {
      ...config,
      electronDist: electron,
      directories: { ...config.directories, app: drivable(), output: join(folder, "release") },
      files,
      extraMetadata: { ...config.extraMetadata, main: "driven.cjs" },
    },
    publish: "never",
  });
  // `build` gives the paths of what it made; with one target, the first is the AppImage.
  return appImage!;
}

beforeAll(async () => {
  program = await pack();
  resources = join(`${program}.mounted`, "resources");
  const home = join(folder, "world");
  // The tests depend on both settings: `autoUpdate` lets the launcher fetch version 0.2.0 by
  // itself, and `generation4Pokemon` brings in the pack with Turtwig.
  world = await asAppImage(
    await livedInWorld(home, { settings: { autoUpdate: true, generation4Pokemon: true } }),
  );
  // The world's own pins and addresses, as a publisher would have filled them in.
  cpSync(join(home, "resources", "data"), join(resources, "data"), { recursive: true });
});
// The world lies within `folder`, so it is closed before the folder is removed.
afterAll(async () => {
  await world.close();
  for (const made of [folder, tools]) rmSync(made, { recursive: true, force: true });
});

test("the package holds all that is built, and the notices of what is bundled", () => {
  // The archive lists its paths with a leading separator: "/main.cjs" becomes "main.cjs", as
  // `filesIn` writes it.
  const archived = listPackage(join(resources, "app.asar"), { isPack: false }).map((file) => file.slice(1));
  // A built file may lie in the archive or beside it; for this test either place will do.
  const packed = new Set([...archived, ...filesIn(resources)]);
  const built = filesIn(join(ROOT, "dist")).filter((file) => !file.endsWith(".map"));
  // Filtering down to the missing files makes a failure name them, where a comparison of whole
  // lists would also complain of what the packager adds.
  expect(built.filter((file) => !packed.has(file))).toEqual([]);
  expect([...packed].filter((file) => /node_modules|\.map$/.test(file))).toEqual([]);
  expect([...packed]).toEqual(expect.arrayContaining(["app-update.yml", join("data", "NOTICE.txt")]));

  // On a Mac the launcher decides by it whether to promise updates.
  const { signedForMac } = JSON.parse(String(extractFile(join(resources, "app.asar"), "package.json")));
  expect(signedForMac).toBe(false);

  const notices = readFileSync(join(resources, "LICENSES.txt"), "utf8");
  for (const name of [
    "three",
    "ws",
    "lit-html",
    "electron-updater",
    "lucide-static",
    "@fontsource-variable/outfit",
  ]) {
    // With the `m` flag, `^` matches at the start of any line, so "ws 8" counts only as a heading
    // of its own and not as the end of another word.
    expect(notices).toMatch(new RegExp(`^${name} \\d`, "m"));
  }
  expect(notices).toContain("SIL OPEN FONT LICENSE");
});

/** Starts the packaged program as a player would, far from the project. */
function start(...args: string[]) {
  // Later entries win: the world's variables replace those of the person who runs the tests.
  const env = { ...process.env, ...world.env, NODE_PATH: "" };
  const all = [...UNSEEN, ...forTests(), `--user-data-dir=${world.data}`, ...args];
  const launcher = spawn(program, all, { cwd: folder, env });
  let output = "";
  for (const stream of [launcher.stdout, launcher.stderr]) stream.on("data", (text) => (output += text));
  // Listening starts right after the spawn. A launcher that exits at once, as in the last test,
  // would otherwise be gone before a test awaits it.
  const ended = once(launcher, "exit");
  // Runs after failed tests too. If the launcher has already ended, the kill does nothing and
  // `ended` is already settled.
  onTestFinished(async () => {
    launcher.kill("SIGKILL");
    await ended;
  });
  // `output` is a function because the text still grows; a plain string would stay as it was at
  // this moment.
  return { launcher, output: () => output, ended };
}

test("a Linux desktop starts it as it is, and knows its window", () => {
  const entry = readFileSync(join(`${program}.mounted`, "teko-launcher.desktop"), "utf8");
  expect(entry.split("\n")).toEqual(
    expect.arrayContaining(["Exec=AppRun %U", "Icon=teko-launcher", "StartupWMClass=teko-launcher"]),
  );
});

test("far from the project, the launcher finds its data, pages, workers and updater", async () => {
  // Published before the start, so that the launcher finds the update when it looks. The short
  // script is the whole new AppImage, which the last line compares.
  world.services.codeHost.publish("0.2.0", "#!/bin/sh\n");
  const { launcher, output, ended } = start("--driven", "--remote-debugging-port=0");
  const page = await windowOf(output);
  const { packs } = await page.evaluate(() => teko.pokedex());
  expect(packs.map(({ name }) => name.toUpperCase())).toContain("TURTWIG");

  const rendered = await page.evaluate(async () => {
    const [first] = await teko.jukeboxTracks();
    return (await teko.jukeboxRender(first!.id, "now", 1)).left.length;
  });
  expect(rendered).toBeGreaterThan(0);

  await page
    .getByText("Launcher 0.2.0 downloaded; it will install when you quit.")
    .filter({ visible: true })
    .first()
    .waitFor();
  await page.click("#nav-pokedex");
  await page.locator("#page-pokedex").getByText("Bulbasaur").first().waitFor();
  // The update is installed on quitting, so this asks the launcher to end, unlike the SIGKILL of
  // the clean-up. The file may be read only after the exit.
  launcher.kill();
  await ended;
  expect(readFileSync(world.appImage.file, "utf8")).toBe("#!/bin/sh\n");
});

test("a packaged launcher doesn't start open to debuggers", async () => {
  const { output, ended } = start("--remote-debugging-port=0");
  // The exit event gives code and signal: it ended by itself with code 1. The same port argument
  // is accepted above, where `--driven` goes with it.
  expect(await ended).toEqual([1, null]);
  expect(output()).toContain("doesn't start with remote debugging");
});
