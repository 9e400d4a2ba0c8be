/*
 * Drives the real launcher's Pokédex page on made-up worlds, from finding a Pokémon to saving its
 * model and making a pack of it. Each test opens its own world in a temporary folder through
 * `openPokedex`, then works the page as a player would, by button, key, search box and controller.
 * The steps build on each other: the pause, the shiny choice and the search text carry over to
 * later ones, so moving a step can break those after it.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PNG } from "pngjs";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { plugInController } from "../../world/page/controller.ts";
import { barriers } from "../../world/page/page-checks.ts";
import { withDisc } from "../formats/disc/disc.ts";

async function openPokedex(options: Parameters<typeof livedInWorld>[1]) {
  // The folder's name holds a space, an apostrophe and an accent, so the paths below it have to
  // bear them.
  const folder = mkdtempSync(join(tmpdir(), "A Pokédex's "));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, options);
  // Vitest runs these in reverse, so the launcher closes first, then the world, and the folder
  // goes last, when nothing uses it.
  onTestFinished(world.close);
  const launcher = await openLauncher(world);
  onTestFinished(launcher.close);
  const { page } = launcher;
  await page.locator("#nav-pokedex").click();
  const dex = page.locator("#page-pokedex");
  const button = (name: string) => dex.getByRole("button", { name, exact: true });
  // The heading names the Pokémon before its model need be there, so this waits for the stage as
  // well.
  async function shows(name: string): Promise<void> {
    await dex.getByRole("heading", { name, exact: true }).waitFor();
    await dex.locator("#pokedex-stage.ready").waitFor();
  }
  await shows("Bulbasaur");
  return { world, launcher, page, dex, button, shows };
}

test.each(["colosseum", "xd"] as const)("%s's Pokémon are found, shown, heard and saved", async (game) => {
  const { world, launcher, page, dex, button, shows } = await openPokedex({ game });
  const sprite = dex.locator("#pokedex-list img").first();
  // An image's natural width stays 0 until its picture has loaded, so this proves that the link
  // was answered, not just drawn.
  await expect
    .poll(() => sprite.evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBeGreaterThan(0);
  // Stops the motion, so that the frame counts checked further down hold still.
  await button("Pause").click();
  expect(await barriers(page, "#page-pokedex")).toEqual([]);

  await dex.getByRole("searchbox").fill("mew");
  await dex.getByRole("searchbox").press("Enter");
  await shows("Mew");
  await dex.getByRole("searchbox").fill("castf");
  await button("#351 Castform").click();
  await button("Shiny").click();
  await dex.getByLabel("Look", { exact: true }).selectOption("Sunny");
  // The Sunny look disables the button but must leave it pressed: the choice has to last until
  // Charizard is saved as shiny.
  await dex.getByRole("button", { name: "Shiny", pressed: true, disabled: true }).waitFor();
  await dex.getByRole("searchbox").fill("nobody");
  await dex.getByText("No Pokémon match that search.").waitFor();

  await dex.getByRole("searchbox").clear();
  await button("#351 Castform").press("End");
  // End must move both the focus and the choice to the last row, whose key differs by game.
  const last = game === "xd" ? 446 : 386;
  await dex.locator(`[data-key="${last}"][aria-pressed="true"]:focus`).waitFor();
  await button("#380 Latias").waitFor();

  // Leaves numbers such as #004 and #005, so the arrow key steps from Charmander to Charmeleon
  // within the filtered list.
  await dex.getByRole("searchbox").fill("#00");
  await button("#004 Charmander").press("ArrowDown");
  await shows("Charmeleon");
  await dex.getByTitle("Show Charizard").focus();
  await (await plugInController(page))("confirm");
  await shows("Charizard");
  // The slider counts frames from 0 and the text from 1, so 9 reads as "10 / …".
  await dex.getByRole("slider").fill("9");
  await dex.getByText(/^10 \/ \d+$/).waitFor();
  await dex.getByLabel("Motion", { exact: true }).selectOption("Faint");
  await dex.getByText(/^1 \/ \d+$/).waitFor();
  // The wait starts before the click, since a short cry could be over by the time a later wait
  // looked for it.
  await Promise.all([dex.locator(".dex-cry.playing").waitFor(), button("Cry").click()]);

  await button("Save model…").click();
  const file = join(world.downloads, "Mine.fsys");
  await (await launcher.dialog()).press("Save", file);
  await dex.getByText("Saved Charizard (Shiny)'s model as Mine.fsys, with all its motions.").waitFor();
  const archives = withDisc(world.discs[game], (disc) =>
    [...disc.files.keys()].filter((name) => name.includes("charizard")).map(disc.file),
  );
  // The saved file must equal one of the disc's archives byte for byte; more than one may have the
  // name in its path.
  expect(archives.some((archive) => readFileSync(file).equals(archive))).toBe(true);
});

test("a pack is made of a Pokémon, and later ones without a model are the doll, pictured from the disc", async () => {
  const { world, page, dex, button, shows } = await openPokedex({
    settings: { battleRules: 4, generation4Pokemon: true },
    firstPlay: true,
  });
  await button("Pause").click();
  await page.setViewportSize({ width: 900, height: 600 });
  await dex.getByRole("button", { name: /^All/ }).focus();
  // Four steps to the right from the "All" chip must end on "Later generations".
  await (await plugInController(page))("right", "right", "right", "right");
  await dex.locator(".filter-chips :focus", { hasText: "Later generations" }).waitFor();
  await dex.getByText("Your settings give you every other one.").waitFor();
  await page.locator("#settings-cog").click();
  await page.getByRole("searchbox", { name: "Search settings" }).fill("choose starters");
  await page.locator("#chooseStarters").uncheck();
  await page.locator("#nav-pokedex").click();
  // Without the chosen starters the same filter has to explain the missing Pokémon differently,
  // which shows that the page follows a changed setting.
  await dex.getByText("The rest are locked away.").waitFor();
  await shows("Bulbasaur");

  await button("Make a pack").click();
  await dex.getByText(/^Bulbasaur is now a pack of your own, in bulbasaur-copy\/bulbasaur /).waitFor();
  await dex.locator('[data-key="pack:bulbasaur-copy/bulbasaur"][aria-pressed="true"]').waitFor();
  await dex.getByRole("searchbox").fill("turtw");
  await dex.locator('[data-key="pack:generation:387"]').click();
  await shows("Turtwig");
  const body = join(world.data, "substitute-doll/colosseum/body.png");
  // The doll's picture is read from the data folder only once the list shows it, as it may not
  // have been written before.
  await dex.locator('[data-key="pack:generation:387"] img').waitFor();
  const { width, data } = PNG.sync.read(readFileSync(body));
  // Pixels take four bytes, alpha last: byte 3 is the top left corner, which must be clear, and
  // (64 * 128 + 64) * 4 + 3 = 33027 is the middle, which must be solid.
  expect([width, data[3], data[(64 * width + 64) * 4 + 3]]).toEqual([128, 0, 255]);
});
