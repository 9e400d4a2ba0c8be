/*
 * Lays a built launcher out in a temporary folder the way a package would hold it, and opens it
 * from there. Setup fills `packaged`, which both window tests pass on to `openLauncher`; the test
 * of the lists needs only the project's `dist` folder, which has to be built beforehand.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { type Opening, openLauncher } from "../shell/drive.ts";
import type { Teko } from "../src/main/bridge.ts";
import { livedInWorld, type World } from "../world/index.ts";
import { BESIDE_ARCHIVE, IN_ARCHIVE } from "./package-contents.ts";
import { ROOT } from "./setup.mjs";

declare const teko: Teko;

const folder = mkdtempSync(join(tmpdir(), "package-"));
/**
 * Source maps are left out twice by this one rule: when the folders are copied and when the lists
 * are compared with `dist`.
 */
const isShipped = (path: string): boolean => !path.endsWith(".map");
let world: World;
let packaged: Opening & { args: string[] };

beforeAll(async () => {
  world = await livedInWorld(join(folder, "world"));
  const resources = join(folder, "resources");
  const app = join(resources, "app");
  const copy = (names: string[], to: string): void => {
    for (const name of names)
      cpSync(join(world.app, name), join(to, name), { recursive: true, filter: isShipped });
  };
  copy(IN_ARCHIVE, app);
  copy(BESIDE_ARCHIVE, resources);
  // `app` replaces the world's own, so the copy is opened; `--packaged` names the folder that
  // holds `data` and `scripts`, one above `app`.
  packaged = { ...world, app, args: [...world.args, `--packaged=${resources}`] };
});
afterAll(async () => {
  await world.close();
  rmSync(folder, { recursive: true, force: true });
});

test("the package takes everything that the build makes", () => {
  // Only the top level of `dist` is read, so a new file or folder there fails the test until one
  // of the two lists names it.
  const built = readdirSync(join(ROOT, "dist")).filter(isShipped);
  expect([...IN_ARCHIVE, ...BESIDE_ARCHIVE].sort()).toEqual(built.sort());
});

test("laid out as its package, far from the project, the launcher finds its data, pages and workers", async () => {
  const launcher = await openLauncher(packaged);
  onTestFinished(() => launcher.close());
  const { page } = launcher;
  await page.evaluate(async () => {
    const { config } = await teko.state();
    await teko.saveSettings({ ...config.settings, generation4Pokemon: true });
  });
  const { packs } = await page.evaluate(() => teko.pokedex());
  expect(packs.map(({ name }) => name.toUpperCase())).toContain("TURTWIG");

  await page.click("#nav-pokedex");
  await page.locator("#page-pokedex").getByText("Bulbasaur").first().waitFor();

  // A rendering with at least one sample shows that the worker was found and ran.
  const rendered = await page.evaluate(async () => {
    const [first] = await teko.jukeboxTracks();
    return (await teko.jukeboxRender(first!.id, "now", 1)).left.length;
  });
  expect(rendered).toBeGreaterThan(0);
});

test("a packaged launcher doesn't start open to debuggers", async () => {
  const opening = openLauncher({ ...packaged, args: [...packaged.args, "--remote-debugging-port=0"] });
  await expect(opening).rejects.toThrow("doesn't start with remote debugging");
});
