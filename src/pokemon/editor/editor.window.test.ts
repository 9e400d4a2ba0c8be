/*
 * Drives the editor in a real launcher window, from opening a Pokémon to finding the edit in the
 * save. The first test changes nearly everything about a boxed Pokémon in both games, and then
 * looks at which fields a Shadow Pokémon locks. The second tries the ways out of the editor with
 * and without changes. Each test has its own temporary world, which is removed when it ends.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";
import { plugInController } from "../../../world/page/controller.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { lendDialogs } from "../../../world/page/team-dialogs.ts";
import type { EditOpened } from "./editor-requests.ts";

const LATER = { battleRules: 6, generationPokemon: [4], generation4Pokemon: true };

// The expected species is in Colosseum's numbers, as the editor uses them, and the last column is
// the number in the game's own save. For XD these differ: 472 and 414.
test.each([
  ["colosseum", LATER, "garchomp", { species: 471, nickname: "GARCHOMP", ability: 2 }, 471],
  ["xd", {}, "munchlax", { species: 472, nickname: "MUNCHLAX", ability: 1 }, 414],
] as const)("a Pokémon of %s's save is edited", async (game, settings, name, wanted, inSave) => {
  const folder = mkdtempSync(join(tmpdir(), "pokemon-editor-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game, settings });
  onTestFinished(world.close);
  const { page, close } = await openLauncher(world);
  onTestFinished(close);
  await lendDialogs(page);
  const field = (label: string) => page.getByLabel(label, { exact: true });
  const save = page.getByRole("button", { name: "Save to save file" });
  const KADABRA = "{ area: 'box', box: 1, slot: 0 }";
  const open = (place: string) =>
    page.evaluate(`dialogs.openPokemonEditor(${place}, { onSaved: (saved) => (globalThis.saved = saved) })`);

  // Both callbacks leave what they were told in page globals, which are polled after the save.
  await page.evaluate("teko.onPokemonChanged((game) => (globalThis.changed = game))");
  await open(KADABRA);
  // Enter in an untouched field must change nothing, so there is still nothing to save.
  for (const label of ["Species", "Nature", "Item", "Move 1"]) await field(label).press("Enter");
  expect(await save.getAttribute("aria-disabled")).toBe("true");
  await field("Species").fill(name);
  await page.keyboard.press("Enter");
  // Picking a species moves the focus to the level, so this is typed there. 250 is above the
  // highest level and ends up as 100.
  await page.keyboard.type("250");
  await page.keyboard.press("Tab");
  await field("Ability").selectOption({ index: 1 });
  expect(await field("Nickname").inputValue()).toBe(wanted.nickname);
  expect(await barriers(page, "#pokemon-editor")).toEqual([]);
  // The moves after a cleared one move up, so clearing the first place four times empties the
  // list.
  for (const _ of [1, 2, 3, 4]) await field("Clear move 1").click({ force: true });
  await save.click();
  await page
    .locator("#pokemon-editor footer")
    .getByText("A Pokémon knows one to four different moves.")
    .waitFor();
  // It is put in the third place while the others are empty, and is saved as the sole move: [89].
  await field("Move 3").fill("earthq");
  await page.keyboard.press("Enter");
  // While a game is running the save button is disabled, and it has to work again afterwards.
  await page.evaluate("dialogs.setGameRunning(true)");
  expect(await save.isDisabled()).toBe(true);
  await page.evaluate("dialogs.setGameRunning(false)");
  await save.press("Enter");
  await expect
    .poll(() => page.evaluate("[globalThis.saved, globalThis.changed]"), { timeout: 20_000 })
    .toMatchObject([{ result: { species: inSave, edited: true }, backup: expect.any(String) }, game]);
  // Opened again through the request itself, so these values come from the save file and not from
  // the form.
  const { values } = await page.evaluate<EditOpened>(`teko.pokemonEditOpen(${KADABRA})`);
  expect(values).toMatchObject({ ...wanted, level: 100, moves: [89] });

  // A place that doesn't exist is refused when the editor opens.
  await expect(open("{ area: 'box', box: 99, slot: 0 }")).rejects.toThrow("There is no Pokémon there.");
  // This one is a Shadow Pokémon: its species, nature and IVs are locked, while the nickname can
  // still be changed.
  await open("{ area: 'party', box: 0, slot: 4 }");
  const locked = ["Species", "Nature", "HP IVs", "Nickname"].map((label) => field(label).isDisabled());
  expect(await Promise.all(locked)).toEqual([true, true, true, false]);
});

test("every way out of an edited Pokémon asks first, and one that wasn't changed just closes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "pokemon-editor-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder);
  onTestFinished(world.close);
  const { page, close, process: child } = await openLauncher(world);
  onTestFinished(close);
  const pad = await plugInController(page);
  await page.locator("#nav-pokemon").click();
  const editor = page.locator("#pokemon-editor");
  const question = page.getByRole("dialog", { name: /^Drop your changes to / });
  async function edit(): Promise<void> {
    await page.getByRole("button", { name: "Edit Pokémon" }).click();
    await editor.waitFor();
  }
  // The edit button works on the Pokémon that is selected in the storage.
  await page.locator("#pokemon-storage .sprite-tile").first().click();

  // Nothing has been changed yet, so Escape closes the editor without a question.
  await edit();
  await page.keyboard.press("Escape");
  await editor.waitFor({ state: "hidden" });

  await edit();
  const level = page.getByLabel("Level", { exact: true });
  // It is still being typed when Escape is pressed.
  await level.fill("77");
  // These are tried in turn on the same unsaved edit. The question is dismissed after each, so the
  // editor has to stay open for the next one.
  const waysOut: Record<string, () => Promise<unknown>> = {
    Escape: () => page.keyboard.press("Escape"),
    "×": () => editor.getByRole("button", { name: "Close", exact: true }).click(),
    B: () => pad("back"),
    "the window": () => page.locator("#window-close").click(),
  };
  for (const [way, leave] of Object.entries(waysOut)) {
    await leave();
    // The failure is reworded so that it names the way out that didn't ask.
    await question.waitFor({ timeout: 5000 }).catch(() => expect.fail(`${way} asked nothing`));
    // The browser lets a page refuse only every other Escape.
    await page.keyboard.press("Escape");
    await question.waitFor({ state: "hidden" });
  }
  // Four dismissed questions later, the typed level is still there.
  expect(await level.inputValue()).toBe("77");

  // Once the changes are dropped, the closing that was asked for goes on, and the launcher ends
  // with exit code 0.
  await page.locator("#window-close").click();
  await question.getByRole("button", { name: "Drop changes" }).click();
  await expect.poll(() => child.exitCode, { timeout: 20_000 }).toBe(0);
});
