import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { extractFile, listPackage } from "@electron/asar";
import { Arch, build, Platform } from "electron-builder";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { Teko } from "../src/page/bridge.ts";
import { type AppImageWorld, asAppImage } from "../world/desktop/app-image.ts";
import { livedInWorld } from "../world/index.ts";
import { forTests, UNSEEN, windowOf } from "../world/launcher.ts";
import { electronProgram } from "./electron.ts";
import { configuration } from "./package-configuration.ts";
import { ROOT } from "./setup.mjs";

/** The real packager lays the launcher out around Electron, with all its fuses set. */

declare const teko: Teko;

const folder = mkdtempSync(join(tmpdir(), "A package's "));
const place = join(folder, "release", "linux-unpacked");
const resources = join(place, "resources");
const program = join(place, "teko-launcher");
let world: AppImageWorld;

const filesIn = (place: string): string[] => readdirSync(place, { recursive: true, encoding: "utf8" });

/** All that is built, and a way in for this test. */
function drivable(): string {
  const app = join(folder, "dist");
  cpSync(join(ROOT, "dist"), app, { recursive: true });
  cpSync(join(ROOT, "world/desktop/driven.cjs"), join(app, "driven.cjs"));
  return app;
}

async function pack(): Promise<void> {
  const config = configuration("world/launcher");
  const electron = dirname(await electronProgram());
  const files = [...(config.files as string[]), "driven.cjs"];
  await build({
    projectDir: ROOT,
    targets: Platform.LINUX.createTarget("dir", Arch.x64),
    config: {
      ...config,
      electronDist: electron,
      directories: { ...config.directories, app: drivable(), output: join(folder, "release") },
      files,
      extraMetadata: { ...config.extraMetadata, main: "driven.cjs" },
    },
    publish: "never",
  });
}

beforeAll(async () => {
  await pack();
  const home = join(folder, "world");
  world = await asAppImage(
    await livedInWorld(home, { settings: { autoUpdate: true, generation4Pokemon: true } }),
  );
  // The world's own pins and addresses, as a publisher would have filled them in.
  cpSync(join(home, "resources", "data"), join(resources, "data"), { recursive: true });
});
afterAll(async () => {
  await world.close();
  rmSync(folder, { recursive: true, force: true });
});

test("the package holds all that is built, and the notices of what is bundled", () => {
  const archived = listPackage(join(resources, "app.asar"), { isPack: false }).map((file) => file.slice(1));
  const packed = new Set([...archived, ...filesIn(resources)]);
  const built = filesIn(join(ROOT, "dist")).filter((file) => !file.endsWith(".map"));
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
    expect(notices).toMatch(new RegExp(`^${name} \\d`, "m"));
  }
  expect(notices).toContain("SIL OPEN FONT LICENSE");
});

/** Starts the packaged program as a player would, far from the project. */
function start(...args: string[]) {
  const env = { ...process.env, ...world.env, NODE_PATH: "" };
  const all = [...UNSEEN, ...forTests(), `--user-data-dir=${world.data}`, ...args];
  const launcher = spawn(program, all, { cwd: folder, env });
  let output = "";
  for (const stream of [launcher.stdout, launcher.stderr]) stream.on("data", (text) => (output += text));
  const ended = once(launcher, "exit");
  onTestFinished(async () => {
    launcher.kill("SIGKILL");
    await ended;
  });
  return { launcher, output: () => output, ended };
}

test("far from the project, the launcher finds its data, pages, workers and updater", async () => {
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
  launcher.kill();
  await ended;
  expect(readFileSync(world.appImage.file, "utf8")).toBe("#!/bin/sh\n");
});

test("a packaged launcher doesn't start open to debuggers", async () => {
  const { output, ended } = start("--remote-debugging-port=0");
  expect(await ended).toEqual([1, null]);
  expect(output()).toContain("doesn't start with remote debugging");
});
