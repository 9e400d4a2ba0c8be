/*
 * Drives the Story editor in a real page window, with answers that stand in for the main process.
 * openEditor opens the page, goes to the editor and opens the first Pokémon, so each test begins
 * with its fields in sight. Tests then change the `main` object to alter what later requests get,
 * and use comeBack to hold a load while they type or switch games. The stories and the windows are
 * shared by all tests, so a test builds its own teams and versions and leaves the stories as they
 * are.
 */
import { afterAll, expect, test } from "vitest";
import { atRest } from "../../../world/launcher.ts";
import { plugInController } from "../../../world/page/controller.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { pageWindows } from "../../../world/page/page-window.ts";
import { worldStory } from "../../../world/story/test-story.ts";
import type { GameId } from "../../settings/games.ts";
import { noEdits } from "../edit-rules.ts";
import type { RunView } from "../runs/run-view.ts";

const stories = { colosseum: (await worldStory("colosseum"))(), xd: (await worldStory("xd"))() };
const windows = await pageWindows({ scale: 1 });
afterAll(() => windows.close());

/**
 * Tests spread this and override what they need, so each one names only what is special about its
 * run.
 */
const NO_RUN: RunView = { randomized: false, difficulty: false, run: null, state: "disc" };

/** The page before a main process that keeps nothing, and whose loads the test can hold up. */
async function openEditor(teams = NO_RUN, game: GameId = "colosseum", versions: object[] = []) {
  // The answers read this object when they are asked, so a test can change it after the page has
  // opened.
  const main = { game, teams, loads: 0, held: Promise.resolve(), gameRuns: false };
  // Made anew for each request, so that it follows a change of main.game. It names a disc, without
  // which the editor would only ask for one.
  const record = () => stateRecord({ chosen: main.game, config: { rom: "/disc.iso" } });
  const { page, push } = await windows.open({
    answers: {
      state: record,
      async "story-editor"() {
        // The game is taken before the wait and the teams after it. A held load thus answers for
        // the game it began with, but brings teams that were set in the meantime.
        const { game } = main;
        const { raw: _raw, trainerModels: _models, ...data } = stories[game];
        // Counted before the wait, so that comeBack can tell that a load has begun while it is
        // still held.
        main.loads++;
        await main.held;
        return { game, active: null, versions, takesEdits: true, teams: main.teams, data };
      },
      "story-editor-save": (entry) => ({ ...(entry as object), gameRuns: main.gameRuns }),
      "story-trainer-model": () => null,
    },
  });
  const editor = page.locator("#page-story");
  /** Leaves the page and comes back; gives what lets the load go on. */
  async function comeBack(): Promise<() => void> {
    const { loads } = main;
    let release = () => {};
    // The promise must be in place before the page is opened again, or the load would go straight
    // through. Its function runs at once, so `release` is set by the time it is returned.
    main.held = new Promise((resolve) => {
      release = resolve;
    });
    await page.locator("#nav-play").click();
    await page.locator("#nav-story").click();
    // Without this wait a test could act before the load is under way. Once released, the promise
    // stays resolved, so later loads aren't held.
    await expect.poll(() => main.loads).toBe(loads + 1);
    return release;
  }
  await page.locator("#nav-story").click();
  const tile = editor.locator(".se-tile").first();
  await tile.click();
  return { main, page, push, editor, tile, comeBack, level: editor.getByLabel("Level", { exact: true }) };
}

test("a change made during a load stays, and a controller steps a number", async () => {
  const { main, page, editor, tile, level, comeBack } = await openEditor();
  main.teams = { ...NO_RUN, difficulty: true, state: "open" };
  const release = await comeBack();
  await level.fill("77");
  await level.press("Enter");
  // The 77 was entered, but this 8 is only typed. The load must keep both the saved level and the
  // unfinished "778" in the field.
  await level.pressSequentially("8");
  release();
  // The note comes with the new teams, so its arrival shows that the held load has been drawn.
  await page.locator("#story-teams-note").waitFor();
  expect(await tile.innerText()).toContain("Lv. 77");
  expect(await level.inputValue()).toBe("778");
  await level.fill("77");

  const press = await plugInController(page);
  // Two steps up and one down take 77 to 78.
  await press("next", "next", "previous");
  await tile.getByText("Lv. 78").waitFor();
  // Shops have no teams.
  await editor.getByRole("button", { name: /^Shops \d+$/ }).click();
  await page.locator("#story-teams-note").waitFor({ state: "detached" });
});

test("a controller goes up from the lists to the versions, also while there are none", async () => {
  const { page, editor } = await openEditor();
  const press = await plugInController(page);
  // No versions were given to openEditor, so this covers the case without any.
  await editor.getByRole("button", { name: /^Shops \d+$/ }).focus();
  await press("up");
  expect(await page.locator(":focus").textContent()).toBe("New");
});

test("trainers who share a team show each other's changes, and the disc as it is says what is played instead", async () => {
  const { page, editor, level } = await openEditor();
  await page.locator("#story-search").fill("Calus");
  await editor.getByRole("button", { name: /^Calus/ }).click();
  const tileOf = (name: string) =>
    editor.getByRole("article", { name, exact: true }).locator(".se-tile").first();
  await tileOf("Calus").click();
  await level.fill("77");
  await level.press("Enter");
  // The level was changed on Calus, so seeing it on Joro shows that the edit reaches both.
  await tileOf("Joro").getByText("Lv. 77").waitFor();

  await page.locator("#story-version").selectOption("");
  // The first edit made a version of its own, "My edits". Looking at the disc doesn't change what
  // is played: Joro shows the disc's level 30 while the status still names the version, until the
  // button below is pressed.
  await page.locator("#story-status").getByText('You play with "My edits".').waitFor();
  await tileOf("Joro").getByText("Lv. 30").waitFor();
  await editor.getByRole("button", { name: "Play without edits" }).click();
  await page.locator("#story-status").getByText("The game plays as the disc has it").waitFor();
});

test("Escape closes a Pokémon's fields before the page, Reset asks first, and a running game has edits from its next start", async () => {
  const { main, page, push, editor, tile, level } = await openEditor();
  const status = (text: string) => page.locator("#story-status").getByText(text).waitFor();
  await editor.getByLabel("Pokémon", { exact: true }).fill("pika");
  await page.getByRole("option", { name: "Pikachu" }).click();
  // The pick from the list leaves the focus on nothing, so Escape has to work without a focused
  // field.
  await page.keyboard.press("Escape");
  await tile.getByText("Pikachu").waitFor();
  expect(await level.count()).toBe(0);
  await tile.click();
  await level.waitFor();
  // The controller's way back must close the fields just as Escape did, and leave the page open.
  await (await plugInController(page))("back");
  await level.waitFor({ state: "detached" });
  expect(await tile.isVisible()).toBe(true);

  // The answer to a save reads this, so it is set before the Reset that saves.
  main.gameRuns = true;
  await editor.getByRole("button", { name: "Reset" }).click();
  // After Cancel the edit must still stand. Only the second round, which says yes, brings back the
  // disc's Metang.
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
  await tile.getByText("Pikachu").waitFor();
  await editor.getByRole("button", { name: "Reset" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Reset" }).click();
  await tile.getByText("Metang").waitFor();
  // The Reset button goes away with the edit, so the focus must land on the card's tile and not be
  // lost.
  expect(await tile.evaluate((one) => one === document.activeElement)).toBe(true);
  await status("Saved. The game that runs now has it from its next start.");
  await push("settings-changed", undefined);
  await status("You play with this version");
});

test("the keyboard stays where a control went or was turned off", async () => {
  const { page, editor } = await openEditor();
  // Gives the text of the focused control and the item in whose row it stands, since every row has
  // buttons with the same words.
  const held = () =>
    page.evaluate(() => [
      document.activeElement?.textContent,
      document.activeElement?.closest("li")?.querySelector("strong")?.textContent,
    ]);
  await editor
    .getByRole("button", { name: /^Shops/ })
    .first()
    .click();
  await editor.getByRole("button", { name: /^Pyrite Town Poké Mart/ }).click();
  const stock = editor.locator(".se-stock li");
  const [first, second, third] = await stock.locator("strong").allInnerTexts();
  await stock.nth(1).getByRole("button", { name: "Remove" }).press("Enter");
  // The removed row took its button along, so the focus goes to the nearest control before it,
  // which is Remove in the first row.
  expect(await held()).toEqual(["Remove", first]);
  // The third item is now second, and moving it up makes it first, where Move up is turned off.
  // The focus must stay in its row, on whichever control can take it.
  await stock.nth(1).getByRole("button", { name: "Move up" }).press("Enter");
  expect((await held())[1]).toBe(third);
  const dialog = page.getByRole("dialog");
  await editor.getByRole("button", { name: "Reset" }).click();
  await dialog.getByRole("button", { name: "Cancel" }).click();
  expect(await stock.first().innerText()).toContain(third);
  await editor.getByRole("button", { name: "Reset" }).click();
  await dialog.getByRole("button", { name: "Reset" }).click();
  // The removed item is back in second place, which shows that the order was restored too.
  await stock.nth(1).getByText(second!).waitFor();

  await page.locator("#story-delete").press("Enter");
  await dialog.getByRole("button", { name: "Delete" }).press("Enter");
  // Deleting the version takes its Delete button away. "New" is what is left to focus, and it
  // stands in no row, so there is no item name.
  expect(await held()).toEqual(["New", undefined]);
});

test("in the smallest window a message covers none of the controls above the lists", async () => {
  const { page } = await openEditor();
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#open-discord").click();
  const message = page.locator("#message");
  await message.waitFor();
  // The boxes are measured below, so the message must have stopped moving first.
  await atRest(page);
  const bar = (await message.boundingBox())!;
  const controls = await page.locator("#story-bar :is(button, input, select)").all();
  // The exact count keeps the loop from passing because it found no controls. It has to be changed
  // when the bar gains or loses one.
  expect(controls).toHaveLength(8);
  for (const control of controls) {
    const { x, y } = (await control.boundingBox())!;
    // A control is clear of the message if it starts at or past its right edge or its bottom edge.
    // If the message ends at 300 across and 50 down, a control at 320, 10 passes and one at 280,
    // 40 fails.
    expect(x >= bar.x + bar.width || y >= bar.y + bar.height).toBe(true);
  }
});

test("once the run's teams have come, an open member has no fields, and only who is met has more Shadow Pokémon", async () => {
  const { main, editor, tile, level, comeBack } = await openEditor({
    ...NO_RUN,
    difficulty: true,
    state: "open",
  });
  await editor.getByRole("button", { name: "Your run" }).click();
  await tile.click();
  // The fields must be there before the teams come, or finding none afterwards would prove
  // nothing.
  await level.waitFor();
  const { trainers } = stories.colosseum;
  const [first, last] = [trainers[0]!, trainers.at(-1)!];
  // The first Pokémon of each trainer is made a Shadow Pokémon, numbered 68 and 69 by its place in
  // the pair.
  const [met, unmet] = [first, last].map(({ team }, i) => ({ ...team[0]!, shadow: 68 + i }));
  main.teams = {
    ...NO_RUN,
    difficulty: true,
    state: "ok",
    when: 1,
    trainers: { [first.key]: [met!], [last.key]: [unmet!] },
    shadows: { 68: met!, 69: unmet! },
    decks: [0],
  };
  // This load needn't be held, so it is let go as soon as it has begun.
  (await comeBack())();
  await editor.getByText("Your run: each trainer's").waitFor();
  expect(await level.count()).toBe(0);
  await editor.getByRole("button", { name: /^Shadow Pokémon \d/ }).click();
  await editor.getByText("More Shadow Pokémon in your run").waitFor();
  const list = editor.locator("#story-list");
  // Counting doesn't wait, so it comes after the heading above has appeared. Otherwise the 0 for
  // the last trainer could only mean that nothing was drawn yet.
  expect(await list.getByText(`${first.name} · `).count()).toBe(1);
  expect(await list.getByText(`${last.name} · `).count()).toBe(0);
});

test.each(["colosseum", "xd"] as const)(
  "%s: a Pokémon whose pack is missing, its Shadow list, and numbers that can't be kept are told in words that fit",
  async (game) => {
    const { key, team } = stories[game].trainers[0]!;
    // Only the first member is changed, and the rest of the team stays the disc's. The pack isn't
    // among those of the test's story, so the name in the message comes from the member itself.
    const away = { ...team[0]!, species: 252, pack: "mine/duneling", addShadow: true };
    const version = {
      ...noEdits(),
      id: "a",
      name: "Mine",
      trainers: { [key]: [away, ...team.slice(1)] },
      moved: 1,
    };
    const { page, editor, tile } = await openEditor(NO_RUN, game, [version]);
    // The words of leftOutText for a missing pack, with a disc's Pokémon to take the place. They
    // must appear both on the page and as the tile's title.
    const why =
      "duneling's pack isn't in your packs folder, so the disc's Pokémon battles in its place until you put it back.";
    await editor.getByText(why, { exact: true }).waitFor();
    expect(await tile.getAttribute("title")).toBe(why);
    await page.locator("#story-status").getByText("The game can't tell 1 of this version's added").waitFor();
    await editor.getByRole("button", { name: /^Shadow Pokémon \d/ }).click();
    await editor.getByText(`in the ${game === "xd" ? "Shadow Monitor" : "Snag List"}.`).waitFor();
  },
);

test("a game that is chosen during a load is read next", async () => {
  const { main, page, push, editor, comeBack } = await openEditor();
  const release = await comeBack();
  main.game = "xd";
  await push("activity", { kind: "update", label: "Update game", detail: "", percent: null, startedAt: 0 });
  // The page must know of the new game before the held load ends, since it reads again only if the
  // change came while it was loading.
  await page.locator('[data-game="xd"]:is(html, body)').waitFor();
  release();
  // The released answer is still Colosseum's, so XD's count of 83 can only come from a second
  // load.
  await editor.getByRole("button", { name: /^Shadow Pokémon 83/ }).waitFor();
});
