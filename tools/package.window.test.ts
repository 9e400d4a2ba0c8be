import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { extractAll } from "@electron/asar";
import { Arch, build, Platform } from "electron-builder";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { type Opening, openLauncher } from "../shell/drive.ts";
import type { Teko } from "../src/main/bridge.ts";
import { type AppImageWorld, asAppImage } from "../world/desktop/app-image.ts";
import { livedInWorld } from "../world/index.ts";
import { configuration } from "./package-configuration.ts";
import { ROOT } from "./setup.mjs";

/** The real packager lays the launcher out, around a file that stands for Electron's program. */

declare const teko: Teko;

/** All that the packager needs of that program: the place where its fuses are set. */
const FUSES = `dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09${"0".repeat(9)}`;

const folder = mkdtempSync(join(tmpdir(), "A package's "));
const resources = join(folder, "release", "linux-unpacked", "resources");
const app = join(resources, "app");
let world: AppImageWorld;
let packaged: Opening & { args: string[] };

const filesIn = (place: string): string[] => readdirSync(place, { recursive: true, encoding: "utf8" });

async function pack(): Promise<void> {
  const electronDist = join(folder, "electron");
  mkdirSync(join(electronDist, "resources"), { recursive: true });
  writeFileSync(join(electronDist, "electron"), FUSES);
  const config = configuration("world/launcher");
  await build({
    projectDir: ROOT,
    targets: Platform.LINUX.createTarget("dir", Arch.x64),
    config: {
      ...config,
      electronDist,
      directories: { ...config.directories, output: join(folder, "release") },
    },
    publish: "never",
  });
  // The shell reads no archives.
  extractAll(join(resources, "app.asar"), app);
}

beforeAll(async () => {
  await pack();
  const place = join(folder, "world");
  world = asAppImage(await livedInWorld(place, { settings: { autoUpdate: true, generation4Pokemon: true } }));
  // The world's own pins and addresses, as a publisher would have filled them in.
  cpSync(join(place, "resources", "data"), join(resources, "data"), { recursive: true });
  const env = { ...world.env, NODE_PATH: "" };
  packaged = { data: world.data, app, cwd: folder, env, args: [`--packaged=${resources}`] };
});
afterAll(async () => {
  await world.close();
  rmSync(folder, { recursive: true, force: true });
});

test("the package holds all that is built, and the notices of what is bundled", () => {
  const packed = new Set([...filesIn(app), ...filesIn(resources)]);
  const built = filesIn(join(ROOT, "dist")).filter((file) => !file.endsWith(".map"));
  expect(built.filter((file) => !packed.has(file))).toEqual([]);
  expect([...packed].filter((file) => /node_modules|\.map$/.test(file))).toEqual([]);
  expect([...packed]).toEqual(expect.arrayContaining(["app-update.yml", join("data", "NOTICE.txt")]));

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

test("far from the project, the launcher finds its data, pages, workers and updater", async () => {
  world.services.codeHost.publish("0.2.0", "#!/bin/sh\n");
  const { page, close } = await openLauncher(packaged);
  onTestFinished(close);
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
  await close();
  expect(readFileSync(world.appImage.file, "utf8")).toBe("#!/bin/sh\n");
});

test("a packaged launcher doesn't start open to debuggers", async () => {
  const opening = openLauncher({ ...packaged, args: [...packaged.args, "--remote-debugging-port=0"] });
  await expect(opening).rejects.toThrow("doesn't start with remote debugging");
});
