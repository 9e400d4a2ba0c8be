/*
 * Drives the Online page in a real window while the test plays the main process: it answers the
 * page's requests, late or with errors if need be, and pushes states when it wants. `open` starts
 * most tests on the Battles mode with three saved parties and hands back helpers to find controls
 * and read what the page asked for. Most checks poll, because saves and drawings come some time
 * after a press. The tests share the window host but each opens a page of its own.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { plugInController } from "../../../world/page/controller.ts";
import { isInView } from "../../../world/page/page-checks.ts";
import { BATTLE, ONLINE, stateRecord } from "../../../world/page/page-state.ts";
import { pageWindows } from "../../../world/page/page-window.ts";
import { defaultSet } from "../../rules/team-sets.ts";
import { normalize, type OnlineSetup } from "../../settings/online-setup.ts";
import type { BattleView, OnlineState } from "../online-state.ts";
import { roomRow } from "../rooms/room-rows.ts";

/** The page by itself, for what a real main process can't be made to do on cue. */

let windows: Awaited<ReturnType<typeof pageWindows>>;
beforeAll(async () => {
  windows = await pageWindows();
});
afterAll(() => windows.close());

/**
 * The order matters: picks are sent as places in this list, and removing the first member or
 * adding it back is checked against it.
 */
const SIX = [1, 4, 7, 25, 66, 74];
/**
 * Rooms with this build count as the player's own version; the tests for newer and older games use
 * other builds.
 */
const BUILD = ONLINE.mine.build;
/**
 * One party's name is markup, which must come out as plain text wherever it is shown. The parties
 * also differ in what they may play: one repeats a species, one is of generation 6.
 */
const STATE: OnlineState = {
  ...ONLINE,
  setup: normalize({
    mechanics: { physicalSpecialSplit: true },
    parties: [
      { id: "kanto", name: "Kanto", members: SIX },
      { id: "twins", name: "<img src=x>", members: [25, ...SIX] },
      { id: "kalos", name: "Kalos", members: SIX, generation: 6 },
    ],
  }),
};

/**
 * A state in the middle of team preview, three to be picked of six. `deadline` is a time in
 * milliseconds as from `Date.now()`, and `more` is laid over the battle last, so it can change the
 * role or the connection.
 */
function picking(deadline: number, more: Partial<BattleView> = {}): OnlineState {
  const preview: BattleView["preview"] = {
    players: [
      { name: "Ann", party: SIX },
      { name: "Bob", party: SIX },
    ],
    ...{ size: 3, picked: null, deadline },
  };
  return { ...STATE, battle: { ...BATTLE, preview, ...more } };
}

type Answers = NonNullable<Parameters<typeof windows.open>[0]>["answers"];
/**
 * The usual answer to a save: the setup that was sent, normalized, so that the answer agrees with
 * what the player just changed.
 */
const savedAs = (setup: unknown): OnlineState => ({ ...STATE, setup: normalize(setup) });

/**
 * `state` is laid over `STATE`, and `answers` over the usual save, so a test names only what
 * differs.
 */
async function open(answers: Answers = {}, state: Partial<OnlineState> = {}) {
  const record = { ...stateRecord(), online: { ...STATE, ...state } };
  const shown = await windows.open({ record, answers: { "online-save": savedAs, ...answers } });
  // Runs after the test's own checks, so an error in the page fails a test that would otherwise
  // pass.
  onTestFinished(() => {
    expect(shown.faults).toEqual([]);
    shown.release();
  });
  const { page, requests } = shown;
  await page.click("#nav-online");
  // The page opens on Co-op Story, and the parties and rooms are in Battles.
  await page.click("#online-tab-battles");
  // The first argument of each request on one channel, oldest first.
  const asked = (wanted: string) =>
    requests.filter(({ channel }) => channel === wanted).map(({ args }) => args[0]);
  return {
    ...shown,
    asked,
    field: (label: string) => page.locator("#page-online").getByLabel(label, { exact: true }).first(),
    button: (name: string) => page.locator("#page-online").getByRole("button", { name, exact: true }),
    // Polls the newest save only: changes are sent after a delay, and an earlier save may lack the
    // later ones.
    saved: () => expect.poll(() => asked("online-save").at(-1) as OnlineSetup),
    // Line breaks and runs of spaces become one space, so the expected text doesn't depend on the
    // layout.
    text: (selector: string) =>
      expect.poll(async () => (await page.innerText(selector)).replace(/\s+/g, " ")),
  };
}

test("neither an older answer nor a push undoes a newer change, and a room is made only of what is saved", async () => {
  // Each save waits here until the test answers it, which lets the answers come in late.
  const answers: (() => void)[] = [];
  const { field, button, push, saved, asked } = await open({
    "online-save": (setup) => new Promise((answer) => answers.push(() => answer(savedAs(setup)))),
    "online-create": () => ({}),
  });
  await field("Level").selectOption("100");
  await expect.poll(() => answers.length).toBe(1);
  await field("Games").selectOption("3");
  await expect.poll(() => answers.length).toBe(2);
  // This answer knows of level 100 but not of the three games, and the push after it knows of
  // neither. The next save must still have both, beside the new turn time.
  answers[0]!();
  await push("online", STATE);
  await field("Seconds for each choice").selectOption("30");
  await saved().toMatchObject({ level: 100, bestOf: 3, turnTime: 30 });
  await button("Create room").click();
  // The room waits in `enterRoom` for the saves to be through, and they are still unanswered.
  expect(asked("online-create")).toEqual([]);
  // The first is answered a second time here, which does nothing to a promise already settled.
  for (const answer of answers) answer();
  await expect.poll(() => asked("online-create")).toHaveLength(1);
});

test("a change that couldn't be saved is told until it is sent again with the next", async () => {
  // Cleared between the two changes, so the first save fails and the next one succeeds.
  let full = true;
  const { page, field, push, saved, text } = await open({
    "online-save": (setup) => (full ? Promise.reject(new Error("The disk is full.")) : savedAs(setup)),
  });
  await field("Level").selectOption("100");
  await text("#message-text").toMatch(/^The disk is full\./);
  full = false;
  // The pushed setup doesn't have level 100. The change is still unsaved, so the page must keep
  // its own setup, and the next save carries both changes.
  await push("online", STATE);
  await field("Games").selectOption("5");
  await saved().toMatchObject({ level: 100, bestOf: 5 });
  // The message goes away by itself, since it still says what the failed save had put there.
  await page.locator("#message").waitFor({ state: "hidden" });
});

test("a controller goes up from a mode to the page's own tabs before the navigation", async () => {
  const { page, button } = await open();
  const press = await plugInController(page);
  // The button stands below the tabs, so one step up has to land on a tab and not in the
  // launcher's navigation.
  await button("New party").focus();
  await press("up");
  expect(await page.getAttribute(":focus", "role")).toBe("tab");
});

test("pushes leave typing, picks and the focus alone, and the deadline fills the picks up on any page, once", async () => {
  // Each pick is refused, which also shows that a refused one isn't sent again.
  const { page, field, push, asked, text } = await open({
    "online-pick": () => Promise.reject(new Error("Choose 3 Pokémon.")),
  });
  // Far enough off not to run out while the test is still picking.
  const later = Date.now() + 90_000;
  await field("Trainer name").fill("Mir");
  await push("online", picking(later));
  // Typed into whatever has the focus: "Mir" becomes "Miror" only if the push left the field, its
  // text and its caret alone.
  await page.keyboard.type("or");
  expect(await page.inputValue("#online-trainer")).toBe("Miror");
  await page.fill("#online-trainer", STATE.setup.trainer);

  // The third Pokémon is clicked and gets the number 1. Three steps to the right lead from place 2
  // to place 5, which gets the number 2.
  await page.locator(".pick").nth(2).click();
  const press = await plugInController(page);
  await press("right", "right", "right", "confirm");
  await push("online", picking(later, { watchers: 2 }));
  await text("#online-banner").toMatch("2 watching.");
  // The push changed only the number of watchers, so both picks and the focus must have outlasted
  // it.
  expect(await page.locator(".pick").allInnerTexts()).toEqual(["", "", "1", "", "", "2"]);
  expect(await page.innerText(".pick:focus")).toBe("2");

  await page.click("#nav-play");
  // Another page is showing now, and the deadline is 600 milliseconds off, so the picks have to be
  // sent without the preview in sight.
  await push("online", picking(Date.now() + 600));
  expect(await page.getAttribute("#nav-online", "data-battle")).toBe("picking");
  await expect.poll(() => page.textContent("#message-text")).toMatch("Choose 3 Pokémon.");
  // The player's own picks keep their order, and the first free place, 0, fills the third. One
  // entry in the list means one request.
  expect(asked("online-pick")).toEqual([[2, 5, 0]]);

  // `peerLost` is a player's place or just true. Place 0 is falsy, so a plain truth test would
  // miss Ann; with true there is no name to give.
  for (const [peerLost, name] of [
    [0, "Ann"],
    [1, "<img src>"],
    [true, "A player"],
  ] as const) {
    await push("online", picking(later, { role: "watcher", players: ["Ann", "<img src>"], peerLost }));
    expect(await page.textContent("#online-banner")).toMatch(`${name} lost their connection.`);
    expect(await page.getAttribute("#nav-online", "data-battle")).toBe("lost");
  }
});

test("a team preview takes the place of the team builder, which has kept its party", async () => {
  // What a save's answer is built on. It is moved on together with the push, or the answer to the
  // rename would take the battle away again.
  let now = STATE;
  const { page, button, push, saved } = await open({
    "battle-data": () => Promise.reject(new Error("No disc.")),
    "online-save": (setup) => ({ ...now, setup: normalize(setup) }),
  });
  await button("Edit Kanto").click();
  await page.getByLabel("Party name").fill("Orre");
  // Pushed right after the typing, before the rename needs to have been saved.
  now = picking(Date.now() + 90_000);
  await push("online", now);
  await page.locator("#team-builder").waitFor({ state: "hidden" });
  await button("Battle").waitFor();
  // The builder was closed by the preview and not by the player, and the new name must have been
  // saved all the same.
  await saved().toMatchObject({ parties: [{ id: "kanto", name: "Orre", members: SIX }, {}, {}] });
});

test("a party's name can be typed while the disc is still being read", async () => {
  // Set to the promise's own reject, so the test decides when the reading fails.
  let fail = (_error: Error): void => {};
  const reading = new Promise<never>((_, reject) => {
    fail = reject;
  });
  const { page, button } = await open({ "battle-data": () => reading });
  await button("Edit Kanto").click();
  await page.getByLabel("Party name").fill("Or");
  // The end of the reading draws the dialog anew. "re" then goes to whatever has the focus, so
  // "Orre" needs the same field with its caret after "Or".
  fail(new Error("No disc."));
  await page.getByText("Reading the Pokédex").waitFor({ state: "hidden" });
  await page.keyboard.type("re");
  expect(await page.getByLabel("Party name").inputValue()).toBe("Orre");
});

test("a copy of the Story party that was slow to make doesn't open over another page, and a double click makes one", async () => {
  const set = { ...defaultSet(25), genderByte: 0 };
  const members = [{ species: 25, nickname: "", level: 50, shiny: false, set }];
  // Holds the reading open until the player has gone to another page.
  let answer = (): void => {};
  const reading = new Promise<never>((_, reject) => {
    answer = () => reject(new Error("No disc."));
  });
  const { page, button, saved } = await open(
    { "battle-data": () => reading },
    { story: { ...STATE.story, members } as OnlineState["story"] },
  );
  // The team builder's own first loading would be another wait, with an end that the test can't tell.
  await button("Edit Kanto").click();
  await page.getByLabel("Party name").waitFor();
  // The builder was opened only to get its loading over with.
  await page.keyboard.press("Escape");
  const copy = button("Copy to a new party");
  // The copy needs the reading that is still open, so it can't be finished before the page is
  // left.
  await copy.click();
  await page.click("#nav-saves");
  answer();
  // A round trip to the answering side gives what waited for the reading time to run before the
  // Online page is opened again.
  await page.evaluate("teko.state()");
  await page.click("#nav-online");
  await copy.dblclick();
  await page.getByLabel("Party name").waitFor();
  await page.keyboard.press("Escape");
  // Lengths must match too: three parties from the start and exactly one more, whatever the slow
  // copy and the double click did together.
  await saved().toMatchObject({ parties: [{}, {}, {}, { members: [25] }] });
  // One Escape was enough, so the double click hadn't opened a second builder.
  expect(await page.locator("dialog[open]").count()).toBe(0);
  expect(await page.locator("html").getAttribute("data-page")).toBe("online");
});

test("the chosen party stays it while one of its six is taken out and another put in", async () => {
  // Just enough of a Pokédex to list the six; types, abilities and stats play no part in this
  // test.
  const species = SIX.map((id) => ({
    id,
    name: `No. ${id}`,
    national: id,
    types: [],
    abilities: [],
    stats: [],
  }));
  // Battle data with nothing in it, so the builder can finish loading without a disc.
  const none = {
    moves: [],
    items: [],
    balls: [],
    otherItems: [],
    species: {},
    generations: {},
    categories: {},
  };
  const { page, button, saved } = await open({
    pokedex: () => ({ species }),
    "battle-data": () => [JSON.stringify({ ...none, fairy: null, gameTakesSets: true })],
  });
  await button("Edit Kanto").click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  // Removing takes out the first member, 1, which leaves 4, 7, 25, 66 and 74.
  await saved().toMatchObject({ parties: [{ members: SIX.slice(1) }, {}, {}] });
  await page.getByRole("button", { name: "Add Pokémon" }).click();
  // Enter takes the picker's first entry, which is 1 again. It is added at the end, so the order
  // differs from the start while the party stays the selected one.
  await page.keyboard.press("Enter");
  await saved().toMatchObject({
    selected: "kanto",
    parties: [{ members: [...SIX.slice(1), SIX[0]] }, {}, {}],
  });
});

test("Tab goes on from a party that was deleted", async () => {
  const { page, button, saved } = await open({ "battle-data": () => Promise.reject(new Error("No disc.")) });
  await button("Edit Kanto").click();
  await page.getByRole("button", { name: "Delete party" }).click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  // The list must have exactly these two left, so the deletion is saved before Tab is pressed.
  await saved().toMatchObject({ parties: [{ id: "twins" }, { id: "kalos" }] });
  // Had the focus been lost with the deleted party, Tab would start elsewhere; it has to reach the
  // next party, whose name is the markup.
  await page.keyboard.press("Tab");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toContain("<img src=x>");
});

test("each room says why it can't be joined, and the list outlasts a server that has gone", async () => {
  const room = { status: "waiting", build: BUILD, version: "2026.1.1" };
  // Runs a script if it is ever put into the page as HTML, so it has to show as text.
  const markup = '<img src=x onerror="alert(1)">';
  // Four cases: a room that fits, one whose format the party can't play, a newer build, and an
  // older build already in battle. Setting this to null later makes the request fail.
  let rooms: object[] | null = [
    { ...room, code: "AAAAAA", name: markup },
    { ...room, code: "BBBBBB", name: "Strict", rules: { format: "hoenn" } },
    { ...room, code: "CCCCCC", name: "Ahead", build: "colosseum-battle-4" },
    { ...room, code: "DDDDDD", name: "Behind", build: "colosseum-battle-2", status: "battling" },
  ];
  const { page, field, button, asked, text } = await open({
    "online-rooms": () => rooms?.map(roomRow) ?? Promise.reject(new Error("No answer.")),
  });
  // The choice of party decides the second room's answer; the first room stays open to it.
  await page.getByRole("radio", { name: "<img src=x>" }).click();
  await text("#online-rooms").toMatch("Strict Hoenn Stadium your party can't play this");
  await text("#online-rooms").toMatch(
    /Newer game: update to join · .* in battle Watch Older game: they need to update · /,
  );
  expect(await page.locator("#online-rooms .row-name").first().innerText()).toBe(markup);
  const buttons = await page.locator("#online-rooms li button").all();
  // The newer room's button stays enabled although the room can't be joined, because it leads to
  // the update dialog opened at the end.
  expect(
    await Promise.all(buttons.map(async (one) => [await one.innerText(), await one.isEnabled()])),
  ).toEqual([
    ["Join", true],
    ["Join", false],
    ["Update to join", true],
    ["Watch", false],
  ]);

  // A code of nothing but spaces must not be sent; the count of joins below is still 0.
  await field("Room code").fill("   ");
  await page.keyboard.press("Enter");
  rooms = null;
  // `force` skips Playwright's wait for the button to be ready, so both clicks land. The count of
  // 2 below is the first listing and a single refresh.
  await button("Refresh").dblclick({ force: true });
  // The failure is told above the rooms already known, and "Strict" is still among them.
  await text("#online-rooms").toMatch(/Couldn't reach the room server\..*Strict/);
  expect([asked("online-join").length, asked("online-rooms").length]).toEqual([0, 2]);
  await field("Room code").fill(" VWG-TP8");
  await page.keyboard.press("Enter");
  // The page sends the code as typed, with its space and hyphen.
  await expect.poll(() => asked("online-join")).toEqual([" VWG-TP8"]);

  await button("Update to join Ahead's room").click();
  await text("dialog[open]").toMatch("Update to battle Ahead");
});

test("a format keeps only what differs from it, and a later party brings its battle rules", async () => {
  const { page, field, button, saved, text } = await open();
  await field("Format").selectOption("quarn");
  await button("Customise").click();
  await field("Level").selectOption("50");
  // The star and the list of changes show as soon as one value leaves the chosen format.
  await text("#online-format").toMatch(/^Quarn Colosseum\* \(custom\) Done Changed: Level 50\./);
  await field("Pokémon").selectOption("legends");
  // Level 50 together with this pool is exactly another named format, so its name shows and
  // nothing counts as changed.
  await text("#online-format").toMatch(/^Quarn Limited Done/);
  await field("Level").selectOption("100");
  // Level 100 is what the format has by itself, so only the pool is kept as a difference.
  await saved().toHaveProperty("custom", { quarn: { pool: "legends" } });
  await button("Back to Quarn Colosseum").click();
  await saved().toHaveProperty("custom", {});
  await field("Format").selectOption("hoenn");
  // The button is there again, so choosing another format has folded the editor away.
  await button("Customise").waitFor();

  // The one change is the split that `STATE` starts with.
  await text("#online-options summary").toMatch("1 changed from the rules");
  await page.getByRole("radio", { name: "Kalos" }).click();
  // Choosing the generation 6 party brings its rules and the matching `fairy` along without
  // another press.
  await saved().toMatchObject({ selected: "kalos", battleRules: 6, fairy: true });
  await text("#online-options summary").toMatch("As the rules have them");
  await page.click("#online-options summary");
  await page.locator("#online-options details input").nth(1).uncheck();
  // Unticking the second box is saved as an explicit false, now a difference from the chosen
  // rules.
  await saved().toHaveProperty("mechanics", { physicalSpecialSplit: false });
  await field("Rules").selectOption("4");
  await saved().toMatchObject({ battleRules: 4, fairy: false });
});

test("an older game is offered only what it plays", async () => {
  // The game supports none of the four, and the saved format needs timers, so the page must name
  // what is lacking and keep the room from being made.
  const { page, button, text } = await open(
    {},
    {
      setup: { ...STATE.setup, format: "hoenn" },
      ...{ rulesSupported: false, timersSupported: false, mechanicsSupported: false, fairySupported: false },
    },
  );
  await text("#online-format").toMatch("Changed: no turn timer, no battle timer.");
  expect(await button("Create room").isDisabled()).toBe(true);
  // Read across all lists of the options, so both formats and battle rules are in it; any other
  // disabled choice would fail the test.
  expect(await page.locator("#online-options option[disabled]").allTextContents()).toEqual([
    "Quarn Colosseum (doubles)",
    "Hoenn Stadium (singles)",
    "Gen 3 OU (6 on 6)",
    "X and Y (Gen 6)",
  ]);
  expect(await page.isVisible("#online-options details")).toBe(false);
});

test("a page loaded anew in the middle of team preview keeps the deadline without being shown", async () => {
  // The deadline has already come when the page loads, and nothing is picked.
  const record = { ...stateRecord(), online: picking(Date.now()) };
  // Opened without `open`, which would go to the Online page. The battle in the first record alone
  // must get the page's code loaded.
  const { requests, release } = await windows.open({ record, answers: { "online-pick": () => STATE } });
  onTestFinished(release);
  // With no picks made, the first three places are sent.
  await expect.poll(() => requests).toContainEqual({ channel: "online-pick", args: [[0, 1, 2]] });
});

test("what a press folds out comes into view", async () => {
  const { page, button, field } = await open();
  await field("Format").selectOption("hoenn");
  await button("Customise").click();
  // Visible isn't enough here: the last of what was folded out must have been scrolled into the
  // window.
  await expect.poll(() => isInView(field("Species clause"))).toBe(true);
  // Another format folds the editor away, so the second fold is tested on its own.
  await field("Format").selectOption("casual");
  const fold = page.locator("#online-options details");
  await fold.locator("summary").click();
  await expect.poll(() => isInView(fold)).toBe(true);
});
