/*
 * Tests Customize in the whole launcher, against a data folder, files and dialogs made for the
 * test. Each test starts from a looks file written before the launcher opens, works the page, and
 * then checks what reached the disk. One follows colours from the stage into a started story in
 * both games; the other follows them through clipboard, preset files and the closing of the
 * window.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";
import { barriers, isInView } from "../../../world/page/page-checks.ts";
import type { GameId } from "../../settings/games.ts";

/**
 * Vitest runs these clean-ups in reverse order, so the launcher closes first, then the world, and
 * the folder is removed last, when neither needs it any more.
 */
async function customize(game: GameId, looksFile: string) {
  const folder = mkdtempSync(join(tmpdir(), "customize-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game });
  onTestFinished(world.close);
  const file = join(world.data, "hero-looks.json");
  // Must be written before the launcher opens, which then finds it as the player's stored looks.
  writeFileSync(file, looksFile);
  const launcher = await openLauncher(world);
  onTestFinished(launcher.close);
  const { page } = launcher;
  await page.locator("#nav-customize").click();
  await page.getByRole("button", { name: "Pause" }).dispatchEvent("click");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // Reads the file anew at each try, because the page saves a while after the change. The caller
  // adds what to expect.
  const saved = () => expect.poll(() => JSON.parse(readFileSync(file, "utf8")));
  return { world, launcher, page, file, press, saved };
}

/**
 * Counts the pixels of the stage that are clearly green, four bytes to a pixel. Green must be more
 * than twice the stronger of red and blue, and more than 60 in any case. So #10c020 counts, as 192
 * is more than 64, while a grey or a nearly black pixel doesn't.
 */
async function greenPixels(page: Page): Promise<number> {
  const { data } = PNG.sync.read(await page.locator("#customize-stage").screenshot());
  let count = 0;
  for (let at = 0; at < data.length; at += 4)
    if (data[at + 1]! > 2 * Math.max(data[at]!, data[at + 2]!, 30)) count++;
  return count;
}

test.each([
  ["colosseum", "May", "may", "Shirt and bandana", "shirt"],
  ["xd", "Michael", "michael", "Jacket", "jacket"],
] as const)(
  "in %s %s is repainted on the stage, and the story is given the colours",
  async (game, label, id, part, region) => {
    // The looks file is cut off in the middle and can't be parsed. Opening the page must leave it
    // as it is; the first save then keeps a copy of it beside the new one.
    const { world, page, file, press, saved } = await customize(game, "{ cut sho");
    expect(readFileSync(file, "utf8")).toBe("{ cut sho");

    await page.getByRole("tab", { name: label }).click();
    await page.locator("#customize-stage.ready").waitFor();
    // The stage may hold some green already, so the repainting is measured against this count.
    const before = await greenPixels(page);
    await page.getByLabel(`${part} colour`).fill("#10c020");
    await expect.poll(() => greenPixels(page)).toBeGreaterThan(before + 500);
    await press(`Play the story as ${label}`);
    await press(part);
    // Home takes the lightness to 0, which is black. The sliders must still remember hue and
    // saturation, or raising the lightness again would give a grey.
    await page.getByLabel(`${part}: Lightness`).press("Home");
    await page.getByLabel(`${part}: Lightness`).fill("41");
    // The colour #10c020 has a lightness of about 40.8%. The slider holds whole numbers, and 41%
    // turns the green from c0 into c1.
    expect(await page.getByLabel(`${part} colour`).inputValue()).toBe("#10c120");
    await saved().toMatchObject({ shown: id, story: id, colors: { [id]: { [region]: "#10c120" } } });
    expect(existsSync(`${file}.damaged`)).toBe(true);
    expect(await barriers(page, "#page-customize")).toEqual([]);

    await page.locator("#nav-play").click();
    await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
    const said = async () => JSON.stringify(await page.evaluate("teko.state()"));
    // The state is polled until it tells both that the heroes wear their Customize colours and how
    // the textures fared, for at most a minute.
    await expect.poll(said, { timeout: 60_000 }).toMatch(/in their Customize colours.*textures: /);
    // The first folder that has an image wins.
    const [, taken, refused, pack = ""] = (await said()).match(
      /textures: (\d+) taken and (\d+) refused from ([^"\\]+)/,
    )!;
    expect(dirname(pack)).toBe(join(world.data, "story-heroes"));
    expect(Number(taken)).toBeGreaterThan(0);
    // Every file of the folder but made.json is an image, and the game must have taken them all
    // and refused none.
    expect([Number(taken), Number(refused)]).toEqual([
      readdirSync(pack).filter((name) => name !== "made.json").length,
      0,
    ]);
    // Ends the game, after which the launcher has to be ready to play again.
    world.tell("exit 0");
    await page.getByText("Ready to play", { exact: true }).filter({ visible: true }).first().waitFor();
  },
);

test("colours are shared by clipboard and file, and each hero has the controls that suit them", async () => {
  // Michael isn't on Colosseum's disc, so the page has to open with Wes instead.
  const { world, launcher, page, press, saved } = await customize("colosseum", '{"shown":"michael"}');
  await page.getByRole("tab", { name: "Wes", selected: true }).waitFor();
  await page.getByRole("button", { name: "Eyes" }).click();
  // Unfolding a region must also scroll its sliders into view.
  await expect.poll(() => isInView(page.locator(".hero-mixer"))).toBe(true);
  await press("Crimson");
  await press("Copy");
  await page.getByText("Copied Wes's colours.").waitFor();
  // Leaves Wes for the motorcycle before pasting. The copied colours name their hero, so they must
  // go to Wes, and the page must return to him.
  await page.getByRole("tab", { name: "Wes" }).press("ArrowUp");
  await page.getByText("The motorcycle's colours apply the next time").waitFor();
  expect(await page.getByLabel("Motion", { exact: true }).isDisabled()).toBe(true);
  await press("Paste");
  await expect.poll(() => isInView(page.getByText("Wes now has the shared colours."))).toBe(true);
  await page.getByRole("tab", { name: "Wes", selected: true }).waitFor();

  // Presses a button of the page, then answers the file dialog it opens with the given path.
  async function withFile(button: string, path: string, confirm: string): Promise<void> {
    await press(button);
    await (await launcher.dialog()).press(confirm, path);
  }
  const file = join(world.downloads, "Mine.json");
  await withFile("Save file…", file, "Save");
  await page.getByText("Saved Wes's colours as Mine.json.").waitFor();
  const preset = JSON.parse(readFileSync(file, "utf8"));
  // The preset holds only the hero whose colours were saved, with the two regions that Crimson
  // sets.
  expect(preset.heroes).toEqual({ wes: { coat: "#8c1c24", trim: "#e0a43a" } });
  // Three cases in one file: an empty set, which puts Wes back to Classic, a hero of this game,
  // and one of the other game, whose colours are kept although he can't be shown.
  const heroes = { wes: {}, brendan: { bag: "#112233" }, michael: { jeans: "#445566" } };
  writeFileSync(file, JSON.stringify({ ...preset, heroes }));
  await withFile("Open file…", file, "Open");
  await page
    .getByText(
      "Wes and Brendan now have the shared colours. Michael isn't in this game: the colours are kept for",
    )
    .waitFor();
  await page.getByRole("button", { name: "Classic", pressed: true }).waitFor();
  // One byte more than 64 KiB. The file is blank as well, but the message must be about its size
  // and not about its content.
  writeFileSync(file, " ".repeat(65_537));
  await withFile("Open file…", file, "Open");
  await page.getByText("That file is too big to be a hero colour preset.").waitFor();

  await withFile("Save model…", join(world.downloads, "Wes.dat"), "Save");
  await page.getByText("Saved Wes's model as Wes.dat, with all its motions").waitFor();

  await page.getByRole("tab", { name: "Brendan" }).click();
  // Brendan has no such motion himself, so the page must say whose moves would be used and offer
  // to show them.
  await page.getByLabel("Motion", { exact: true }).selectOption("Snag Ball throw");
  await page
    .getByText("Brendan's model has no motion of its own for this: these are Wes's moves, on")
    .waitFor();
  await page.getByLabel("Wes's moves").check();
  await page.getByText("Wes's moves, on Brendan.", { exact: true }).waitFor();
  await page.getByText("Online, you battle as Wes, your save's hero.").waitFor();
  await press("Battle online as Brendan");
  // Michael's colours must be in the file too, which proves that the ones for the other game are
  // kept.
  await saved().toMatchObject({ online: "brendan", colors: heroes });

  // The window closes before the wait for more changes is over.
  await page.getByRole("button", { name: "Ocean" }).evaluate((preset: HTMLElement) => {
    // The change and the closing come from one call, so no other step can give the save time. The
    // closing is put off by a timer, so that the call can return before the window is gone.
    preset.click();
    setTimeout(() => document.getElementById("window-close")?.click());
  });
  // Read from the disk, so it can be checked after the window has closed: the waiting change must
  // have been written on the way out.
  await saved().toMatchObject({ colors: { brendan: { jacket: "#2459b0" } } });
});
