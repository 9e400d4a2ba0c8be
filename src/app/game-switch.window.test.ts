/*
 * Drives one launcher window with Playwright and chooses the other game over and over, checking
 * that each page comes to show the chosen game, that open questions close and that unfinished work
 * ends up with the game it was begun for. The tests share one world, one launcher and the variable
 * `game`, which `askToSwitch` flips along with the click. A test therefore starts with whichever
 * game the one before it left chosen, and speaks of `game` and `other(game)` instead of fixed
 * names. `PLACES` feeds the first test with the way to a page, the channels to answer late and the
 * words that mark each game.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { asAppImage } from "../../world/desktop/app-image.ts";
import { livedInWorld, type World } from "../../world/index.ts";
import { type Launcher, openLauncher } from "../../world/launcher.ts";
import { allAnswered, allowLateAnswers, answerLate } from "../../world/page/late-answers.ts";
import { VISUALIZER_KEY } from "../jukebox/page/visualizer.ts";
import { attempt } from "../main/files/files.ts";
import { readCard } from "../saves/model/card.ts";
import type { GameId } from "../settings/games.ts";
import type { Channel } from "./channels.ts";

/** What every page does when another game is chosen, tried in one launcher whose pages are full. */

const folder = mkdtempSync(join(tmpdir(), "Both games "));
const pageErrors: string[] = [];
let world: World;
let launcher: Launcher;
let page: Page;
/**
 * The tests' own record of what is chosen. It has to agree with the game the launcher opens with,
 * since patterns and save files are picked by it.
 */
let game: GameId = "colosseum";

beforeAll(async () => {
  // As an AppImage it can be added to Steam.
  world = await asAppImage(await livedInWorld(folder, { settings: { randomizer: true } }));
  const replays = join(world.data, "replays");
  // The world must hold a replay whose name begins with a digit. Without one `join` gets undefined
  // and throws, and the whole setup fails.
  const onlyInColosseum = join(replays, readdirSync(replays).find((name) => /^\d.*\.replay$/.test(name))!);
  // A string pattern replaces the first match alone, and a replay without `"cross":true` would be
  // written back unchanged.
  writeFileSync(
    onlyInColosseum,
    readFileSync(onlyInColosseum, "utf8").replace('"cross":true', '"cross":false'),
  );
  allowLateAnswers(world);
  launcher = await openLauncher(world);
  page = launcher.page;
  page.on("pageerror", ({ message }) => pageErrors.push(message));
  await page.emulateMedia({ reducedMotion: "reduce" });
  // Drawn without a graphics card, it would take most of the time here.
  await page.evaluate((key) => localStorage.setItem(key, "off"), VISUALIZER_KEY);
});
afterEach(async () => {
  // A test may end with its dialog still open, as the one that edits a Pokémon can, and an open
  // modal dialog would block the next test's clicks.
  await page.locator("dialog[open]").evaluateAll((all: HTMLDialogElement[]) => all.map((one) => one.close()));
  // `splice(0)` hands over the errors and empties the list in one go, so an error fails the test
  // it came from and not the next as well.
  expect(pageErrors.splice(0)).toEqual([]);
  expect(await page.locator("#message.error:visible").allInnerTexts()).toEqual([]);
});
afterAll(async () => {
  await launcher.close();
  await world.close();
  rmSync(folder, { recursive: true, force: true });
});

const other = (one: GameId): GameId => (one === "xd" ? "colosseum" : "xd");
const button = (name: string | RegExp) =>
  page.getByRole("button", { name, exact: true }).filter({ visible: true }).first();
/**
 * Gives a reader and not a value, so that `expect.poll` reads the file afresh at each try and a
 * test can compare before with after.
 */
const stored = (file: string) => () =>
  attempt(() => JSON.parse(readFileSync(join(world.data, file), "utf8")));
/**
 * Line breaks become spaces because `.` in the patterns of `PLACES` stops at a line break.
 * `/Juniper(?!.*Switch to)/` would otherwise look no further than Juniper's own line.
 */
const words = async () => (await page.locator("main").innerText()).replace(/\s+/g, " ");

async function open(...buttons: string[]): Promise<void> {
  for (const one of buttons) await page.locator(one).click();
  await allAnswered(page);
}

/** The picker's own way, which an update of both games takes whatever is open. `pressed` is in the same instant. */
async function askToSwitch(pressed?: Locator): Promise<void> {
  // Flipped before the click, so `game` names the new game from here on. From colosseum, the
  // button pressed below is `choose-xd`.
  game = other(game);
  await (pressed ?? page.locator("html")).evaluate((first: HTMLElement, id) => {
    // The root element stands for "nothing pressed". A real control is clicked in the same script
    // as the game's button, so no timer or answer can come between the two.
    if (first !== document.documentElement) first.click();
    document.getElementById(`choose-${id}`)?.click();
  }, game);
}

/**
 * Waits for the answers too. Tests that hold back `select-game` itself use `askToSwitch`, which
 * returns once the clicks are made.
 */
async function switchGame(pressed?: Locator): Promise<void> {
  await askToSwitch(pressed);
  await allAnswered(page);
}

/**
 * Each pattern has to match under its own game and fail under the other, since both are checked.
 * For the Pokédex, " 105 can be had" fits ` 1\d\d can` but not ` \d\d can`, as the space before
 * the digits leaves room for just two.
 */
type Place = { name: string; way: string[]; reads: Channel[] } & Record<GameId, RegExp>;
// biome-ignore format: a table
const PLACES: Place[] = [
  { name: "Play", way: ["#nav-play"], reads: ["steam-status"], colosseum: /Colosseum Ready/, xd: /Darkness Ready/ },
  { name: "Saves", way: ["#nav-saves"], reads: [], colosseum: /WES|Colosseum/, xd: /MICHAEL|XD/ },
  { name: "Pokédex", way: ["#nav-pokedex"], reads: ["pokedex", "pokedex-model"], colosseum: / \d\d can be had/, xd: / 1\d\d can be had/ },
  { name: "Pokémon", way: ["#nav-pokemon"], reads: ["pokemon-page", "pokedex"], colosseum: /Umbreon|e-Reader|with your XD/, xd: /Ursaring|with your Colosseum/ },
  { name: "Customize", way: ["#nav-customize"], reads: ["hero-looks", "hero-model"], colosseum: /Rui|yours: Wes/, xd: /Michael/ },
  { name: "Story editor", way: ["#nav-story"], reads: ["story-editor"], colosseum: /The Under/, xd: /Gateon Port/ },
  { name: "Jukebox", way: ["#nav-jukebox"], reads: ["jukebox-tracks"], colosseum: /Relic Forest/, xd: /Citadark Isle/ },
  { name: "Co-op Story", way: ["#nav-online"], reads: ["together-state"], colosseum: /Juniper(?!.*Switch to)/, xd: /Switch to Pokémon Colosseum/ },
  { name: "Battles", way: ["#nav-online", "#online-tab-battles"], reads: [], colosseum: /WES's team/, xd: /MICHAEL's team/ },
  { name: "Replays", way: ["#nav-online", "#online-tab-replays"], reads: ["replays-list"], colosseum: /^(?!.*choose it)/, xd: /choose it on the Play page/ },
  { name: "Settings", way: ["#settings-cog", "[data-tab=manage]"], reads: [], colosseum: /Colosseum\.iso/, xd: /XD\.iso/ },
];

describe("another game is chosen", () => {
  test.each(PLACES)("$name follows, at rest and while it reads", async (place) => {
    async function showsChosenGame(): Promise<void> {
      await expect.poll(words).toMatch(place[game]);
      // The other game's words may still stand there during loading, so they are ruled out only
      // after the page has stopped saying, for example, "Reading the disc…".
      await expect.poll(words, { timeout: 60_000 }).not.toMatch(/(Reading|Getting|Calling|Loading)[^.]*…/);
      expect(await words()).not.toMatch(place[other(game)]);
    }
    await open(...place.way);
    await showsChosenGame();
    // Two switches show the page under both games and end on the game it began with.
    for (const _thereAndBack of [1, 2]) {
      await switchGame();
      await showsChosenGame();
    }
    for (const channel of place.reads) {
      await answerLate(page, channel, switchGame, switchGame);
      await showsChosenGame();
    }
  });

  test("What's new is read to its end", async () => {
    await answerLate(page, "changelog", () => open("#open-changelog"), switchGame);
    await expect.poll(words).toContain("v0.1.0");
  });

  test.each([
    [
      "Shadowtrade",
      ["#nav-pokemon", '.sprite-tile[title*="Shadow Pokémon"] >> nth=0', "text=Send to Shadowtrade"],
    ],
    ["Import", ["#nav-pokemon", "#import-button"]],
    ["the randomizer", ["#settings-cog", "[data-tab=randomizer]", "#randomizer-apply"]],
    ["Steam", ["#nav-play", "#add-to-steam"]],
    ["deleting story edits", ["#nav-story", "#story-new", "#story-delete"]],
  ])("the question of %s is off, since it was about the first game", async (_, way) => {
    // Waiting for the question first matters: a count of 0 after the switch would also be true if
    // nothing had ever opened.
    const question = page.locator("dialog[open], [role=menu]:popover-open");
    await open(...way);
    await question.waitFor();
    await switchGame();
    await expect.poll(() => question.count()).toBe(0);
  });

  test("a level that is being typed stays with its story", async () => {
    // `mine` is taken before the switch, because `game` means the other one afterwards.
    const [mine, edits] = [game, stored("story-edits.json")];
    await open("#nav-story", ".se-tile >> nth=0");
    await page.getByLabel("Level", { exact: true }).selectText();
    // Neither Enter nor Tab follows, so the field still has the focus when the other game is
    // chosen.
    await page.keyboard.type("77");
    await switchGame();
    await expect.poll(() => JSON.stringify(edits()[mine])).toContain('"level":77');
    expect(JSON.stringify(edits()[game])).not.toContain('"level"');
  });

  test("trainers keep their faces, also those that are asked for before the page has heard of it", async () => {
    const search = () => page.locator("#story-search").fill("a");
    const portraits = page.locator("#story-list .se-portrait");
    async function faces(): Promise<Record<string, string>> {
      await search();
      await expect.poll(() => portraits.count()).toBeGreaterThan(20);
      // A frame gets its `img` later than itself, and reading `src` too early would leave holes in
      // the comparison.
      await expect
        .poll(() => portraits.locator("img").count(), { timeout: 60_000 })
        .toBe(await portraits.count());
      const all = await portraits.evaluateAll((frames: HTMLElement[]) =>
        frames.map((frame) => [frame.dataset.portrait, frame.querySelector("img")?.src]),
      );
      return Object.fromEntries(all);
    }
    await open("#nav-story");
    await answerLate(page, "select-game", askToSwitch, search);
    const there = await faces();
    await switchGame();
    const here = await faces();
    // A model that both games have must show a different picture in each. One that only this game
    // has is compared with undefined and passes.
    expect(Object.keys(here).filter((model) => here[model] === there[model])).toEqual([]);
  });

  test("a star that is pressed before the page has heard of it stays with its songs", async () => {
    const [mine, playlists] = [game, stored("jukebox-playlists.json")];
    const before = playlists();
    await open("#nav-jukebox");
    // Picking a star with `aria-pressed=false` makes the click add a song, which the count of one
    // more relies on.
    await answerLate(page, "select-game", askToSwitch, () =>
      page.locator(".song-star[aria-pressed=false]").first().click(),
    );
    expect(playlists()[mine][0].songs).toHaveLength(before[mine][0].songs.length + 1);
    expect(playlists()[game]).toEqual(before[game]);
  });

  test("an edited Pokémon waits in its dialog until its game is back", async () => {
    const party = (of: GameId) => JSON.stringify(readCard(world.cards[of], of)?.party);
    await open("#nav-pokemon", "#pokemon-storage .sprite-tile >> nth=0", "text=Edit Pokémon");
    await page.getByLabel("Nickname").fill("Patience");
    await switchGame();
    await button("Save to save file").click();
    // The other game is chosen now, so saving is refused and the dialog keeps "Patience" for the
    // second try.
    await page.getByText(/^This Pokémon is in your \w+ save/).waitFor();
    await switchGame();
    await button("Save to save file").click();
    await page.getByText("Saved changes to Patience").waitFor();
    expect(party(game)).toContain("Patience");
    expect(party(other(game))).not.toContain("Patience");
  });

  test.each([
    ["Customize", ["#nav-customize"], "button:has-text('Crimson')", "hero-looks.json"],
    [
      "Online",
      ["#nav-online", "#online-tab-battles"],
      "[role=radio]:has-text('Desert runners')",
      "preferences.json",
    ],
    ["Settings", ["#settings-cog", "[data-tab=gameplay]"], "#skipMovies", "preferences.json"],
  ])("a change on %s that isn't saved yet is kept for both games", async (_, way, control, file) => {
    await open(...way);
    const before = stored(file)();
    // The control and the game are clicked in one instant, which leaves the change no time to be
    // saved before the switch.
    await switchGame(page.locator(control));
    await switchGame();
    await expect.poll(stored(file)).not.toEqual(before);
  });
});
