/*
 * Drives the Settings page in a browser window and plays the main process behind it. All cases but
 * the last share one window: openSettings puts a case's options and settings into main, has the
 * page draw them and returns helpers for that page. Saves arrive in saveSettings, which can refuse
 * them or hold back their answers, so a case can check what the page shows as well as what
 * main.saved ends up with.
 */
import axe from "axe-core";
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { stateRecord } from "../../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page/page-window.ts";
import type { GameId } from "../../settings/games.ts";
import { normalizeSettings } from "../../settings/settings.ts";

/**
 * What a case asks of the main process. hold keeps the answers to saves waiting until the test
 * lets them go, and refuse makes every save fail with the given words.
 */
type Options = {
  settings?: Record<string, unknown>;
  chosen?: GameId;
  binaryReady?: boolean;
  hold?: boolean;
  refuse?: string;
};

/** A main process that saves as the real one does, and answers when it is told to. */
const main = {
  saved: {} as Record<string, unknown>,
  held: [] as (() => void)[],
  turn: 0,
  options: {} as Options,
};
/**
 * Built anew from main at each call. The launcher version carries the turn, so the page itself
 * shows which drawing has reached it.
 */
const record = () =>
  stateRecord({
    settings: main.saved,
    chosen: main.options.chosen,
    binaryReady: main.options.binaryReady ?? true,
    game: { launcherVersion: String(main.turn) },
  });

async function saveSettings(payload: unknown) {
  // Thrown before main.saved changes, so the old settings are still there to be drawn again.
  if (main.options.refuse) throw new Error(main.options.refuse);
  main.saved = normalizeSettings(payload as Record<string, unknown>, "linux", "x64");
  // Made before the wait, so a held answer carries the settings of its own save, even if later
  // saves have come in since. That is what makes a late answer stale.
  const answer = record();
  if (main.options.hold) await new Promise<void>((resolve) => main.held.push(resolve));
  return answer;
}

let windows: Awaited<ReturnType<typeof pageWindows>>;
let open: PageWindow;
beforeAll(async () => {
  windows = await pageWindows();
  // Both answers are functions that read main when they are asked, so a case can change its
  // options while the window stays open.
  open = await windows.open({ answers: { state: record, "save-settings": saveSettings } });
});
afterEach(() => {
  // splice empties the list as it hands the answers over, so a save held by one case is let go
  // here and can't be mistaken for one of the next.
  for (const answer of main.held.splice(0)) answer();
  expect(open.faults).toEqual([]);
});
afterAll(() => windows.close());

/** Has the page draw the state again, and waits until it has. */
async function redraw() {
  // The raised number can't be on the page yet, so the poll below won't pass on an older drawing:
  // turn 3 waits for "v3".
  main.turn += 1;
  await open.push("settings-changed", undefined);
  await expect.poll(() => open.page.textContent("#version-launcher")).toBe(`v${main.turn}`);
}

async function openSettings(options: Options = {}) {
  const { page } = open;
  main.options = options;
  main.saved = options.settings ?? {};
  // The window is shared, so a focused field or an open message may be left from the case before.
  // Focus matters because a field in the player's hands isn't overwritten by a drawing.
  await page.evaluate(() => {
    (document.activeElement as HTMLElement | null)?.blur();
    document.getElementById("message-close")?.click();
  });
  await redraw();
  await page.click("#settings-cog");
  // The page remembers its last tab from case to case. This click gives each the same start, and
  // ends a search left behind.
  await page.click('[data-tab="gameplay"]');
  return {
    page,
    tab: (name: string) => page.click(`[data-tab="${name}"]`),
    isOn: (id: string) => page.isChecked(`#${id}`),
    noteOf: (id: string) => page.textContent(`:is(.switch, .field):has(#${id}) .words > small`),
    async search(query: string) {
      // fill sends an input event, which runs the search before the titles are read.
      await page.fill("#settings-search", query);
      // Gives the titles in page order, leaving out those that aren't displayed, whether their row
      // or their whole pane is gone.
      return page.evaluate(() =>
        [...document.querySelectorAll<HTMLElement>("#settings-panes .words > :first-child")]
          .filter((title) => title.checkVisibility())
          .map((title) => title.textContent),
      );
    },
  };
}

describe("saving", () => {
  // Three saves go out before any answer. After the first answer the controls are still ahead, so
  // the drawing with empty settings must not touch them. The third answer then overtakes the
  // second, which saveSettings must drop when it comes.
  it("loses no change made while another is on its way, whichever answer comes first", async () => {
    const { page, isOn } = await openSettings({ hold: true });
    await page.click("#skipMovies");
    await page.click("#fastForwardSounds");
    await page.selectOption("#textSpeed", "fast");
    await expect.poll(() => main.held.length).toBe(3);
    const shown = async () => [
      await isOn("skipMovies"),
      await isOn("fastForwardSounds"),
      await page.inputValue("#textSpeed"),
    ];
    const [first, second, third] = main.held;
    first?.();
    // A drawing for another reason, with settings older than the controls, comes in between.
    const { saved } = main;
    // Empty settings give a record from before the three changes, so a drawing that wrote it to
    // the controls would show.
    main.saved = {};
    await redraw();
    main.saved = saved;
    expect(await shown()).toEqual([true, true, "fast"]);
    third?.();
    second?.();
    await redraw();
    expect(await shown()).toEqual([true, true, "fast"]);
    await expect
      .poll(() => main.saved)
      .toMatchObject({ skipMovies: true, fastForwardSounds: true, textSpeed: "fast" });
  });

  // The click changes the theme at once, ahead of the save. The refusal has to bring back both the
  // switch and the theme from the record.
  it("puts every control back when a save is refused, the theme too", async () => {
    const words = "Finish the current task before changing settings.";
    const { page, tab, isOn } = await openSettings({ refuse: words, settings: { darkMode: true } });
    await tab("launcher");
    await page.click("#darkMode");
    // saveSettings draws the old record before it shows the error, so once the words are there the
    // controls can be checked without polling.
    await expect.poll(() => page.textContent("#message-text")).toBe(words);
    expect(await isOn("darkMode")).toBe(true);
    expect(await page.getAttribute("html", "data-theme")).toBe("dark");
  });

  // The player changes something else, yet a save sends every percentage as its control holds it.
  // If a slider rounded 103 or 63 to its own steps, this save would spread the rounded value.
  it("keeps a percentage set in the game that lies between a slider's steps", async () => {
    const { page } = await openSettings({ settings: { brightness: 103, volumeMusic: 63 } });
    await page.click("#skipMovies");
    await expect.poll(() => main.saved).toMatchObject({ skipMovies: true, brightness: 103, volumeMusic: 63 });
    expect(await page.textContent('output[for="volumeMusic"]')).toBe("63%");
  });

  it("never writes over what the player has in hand, and keeps it when the launcher closes", async () => {
    const { page, tab } = await openSettings({ settings: { randomizer: true, randomizerSeed: "0000BEEF" } });
    await tab("randomizer");
    await page.fill("#randomizerSeed", "C0FFEE");
    // Which moves the caret.
    await page.click("#randomizerSeed");
    // The record drawn here still says 0000BEEF, since the typed seed hasn't been committed yet.
    await redraw();
    expect(await page.inputValue("#randomizerSeed")).toBe("C0FFEE");
    // Closing is played by a pagehide event. It has to save the seed in hand, filled up to eight
    // digits: C0FFEE becomes 00C0FFEE.
    await page.evaluate("dispatchEvent(new Event('pagehide'))");
    await expect.poll(() => main.saved.randomizerSeed).toBe("00C0FFEE");
  });

  it("finds a friend's seed in what is pasted, and says where there is none until there is one", async () => {
    const { page, tab } = await openSettings({ settings: { randomizer: true, randomizerSeed: "0000BEEF" } });
    await tab("randomizer");
    const paste = async (text: string) => {
      await page.fill("#randomizerSeed", text);
      await page.press("#randomizerSeed", "Enter");
    };
    // The first has eight characters, but its second is the letter O and no hexadecimal digit. The
    // second has nine digits, and must not be cut down to a seed of eight.
    for (const wrong of ["0OC0FFEE", "00A3F29C1"]) {
      await paste(wrong);
      await expect.poll(() => page.textContent("#message-text")).toContain(`${wrong} is no seed`);
    }
    // The words and the full stop around the seed are left out, and its letters become capitals:
    // 00a3f29c is saved as 00A3F29C. The earlier complaint has to go as well.
    await paste(" My seed: 00a3f29c.");
    await expect.poll(() => main.saved.randomizerSeed).toBe("00A3F29C");
    expect(await page.isVisible("#message")).toBe(false);
  });

  // New rules bring their preset's mechanics and an empty mechanicChanges. A single switch is then
  // kept as a difference from that preset, and choosing other rules drops it again.
  it("starts new battle rules from their preset, and keeps single changes on top", async () => {
    const { page, tab } = await openSettings();
    await tab("generations");
    const list = page.locator("#mechanics-list .switch:visible");
    expect(await list.count()).toBe(4);
    await page.selectOption("#battleRules", "6");
    await expect.poll(() => list.count()).toBe(27);
    await expect
      .poll(() => main.saved)
      .toMatchObject({ battleRules: 6, mechanicChanges: {}, fairyType: true });
    await page.click('[data-mechanic="sleep"]');
    await expect.poll(() => page.textContent("#mechanics-count")).toBe("· 1 changed");
    await expect.poll(() => main.saved).toMatchObject({ mechanicChanges: { sleep: false } });
    await page.selectOption("#battleRules", "4");
    await expect.poll(() => page.textContent("#mechanics-count")).toBe("");
    await expect
      .poll(() => main.saved)
      .toMatchObject({ battleRules: 4, mechanicChanges: {}, fairyType: false });
  });

  // The answer to the new rules is held while sleep is switched, so no record with rules 6 has
  // been drawn yet. The second save must still carry both.
  it("keeps a mechanic that is switched while new rules are being saved", async () => {
    const { page, tab } = await openSettings({ hold: true });
    await tab("generations");
    await page.selectOption("#battleRules", "6");
    await page.click('[data-mechanic="sleep"]');
    await expect.poll(() => main.saved.mechanicChanges).toEqual({ sleep: false });
    await expect.poll(() => main.saved).toMatchObject({ battleRules: 6, fairyType: true });
  });
});

it("keeps a graphics preset's name only while its values hold", async () => {
  const { page, tab, noteOf } = await openSettings();
  await tab("graphics");
  await page.selectOption("#graphicsPreset", "steamdeck");
  expect(await noteOf("graphicsPreset")).toContain("Made for the Deck");
  expect([await page.inputValue("#resolution"), await page.inputValue("#widescreen")]).toEqual([
    "2",
    "16:10",
  ]);
  // One value that differs from the preset is enough to lose its name. The control is polled, as
  // the new name may come only with the save's answer.
  await page.selectOption("#msaa", "2");
  await expect.poll(() => page.inputValue("#graphicsPreset")).toBe("custom");
  expect(await noteOf("graphicsPreset")).toBe("Your own choices below.");
});

// With the answers held back, no record can dim these controls; what is checked here comes from
// the listeners on the controls themselves.
it("dims choices that mean nothing for now, ahead of the save", async () => {
  const { page, tab } = await openSettings({ hold: true, settings: { fullscreen: true } });
  await tab("display");
  expect(await page.isEnabled("#fullscreenMode")).toBe(true);
  expect(await page.isEnabled("#exclusiveResolution")).toBe(false);
  await page.selectOption("#fullscreenMode", "exclusive");
  expect(await page.isEnabled("#exclusiveResolution")).toBe(true);
  // fullscreenMode still says exclusive after this, but without fullscreen neither choice means
  // anything.
  await page.click("#fullscreen");
  expect([await page.isEnabled("#fullscreenMode"), await page.isEnabled("#exclusiveResolution")]).toEqual([
    false,
    false,
  ]);
});

it("locks what the randomizer decides or can't use yet, and says why", async () => {
  const { page, tab } = await openSettings({ settings: { randomizer: true } });
  expect(await page.isEnabled("#chooseStarters")).toBe(false);
  expect(await page.textContent("#starters-lock")).toBe(
    "Your randomizer chooses your starters. Turn off its Starters to pick them yourself.",
  );
  // Gen 3 belongs to the generations that need no other switch, while Gen 4 waits for
  // generation4Pokemon.
  expect([await page.isEnabled("#randomizerGen3"), await page.isEnabled("#randomizerGen4")]).toEqual([
    true,
    false,
  ]);
  await tab("generations");
  await page.click("#generation4Pokemon");
  await tab("randomizer");
  expect(await page.isEnabled("#randomizerGen4")).toBe(true);
  expect(await page.isVisible("#randomizer-gen4-note")).toBe(false);
  await page.click("#randomizerStarters");
  expect(await page.isVisible("#randomizer-no-part")).toBe(false);
  // The warning needs all four parts off. Randomized starters went off above, and shadow was the
  // last one still on, so this click brings it up.
  await page.click("#randomizerShadow");
  expect(await page.isVisible("#randomizer-no-part")).toBe(true);
  await tab("gameplay");
  // The randomizer is still on here; turning off its starters alone gives the choice back.
  expect(await page.isEnabled("#chooseStarters")).toBe(true);
});

it("finds settings over all tabs", async () => {
  const { page, search } = await openSettings();
  expect(await search("ultrawide")).toEqual(["Screen format"]);
  // The words may stand in any order, but each must be found in the row.
  expect(await search("sound speed up")).toEqual(["Speed up sound effects"]);
  const aboutPokemon = await search("Pokémon");
  expect(aboutPokemon).not.toEqual([]);
  // Accents are taken off both the query and the text, so both spellings must give the same list.
  expect(await search("pokemon")).toEqual(aboutPokemon);
  expect(await search("poké spot"), "Colosseum has none").toEqual([]);
  expect(await page.textContent("#settings-none")).toContain("No settings match.");
  // A word that only hidden options hold shows the switch that brings them.
  expect(await search("legendaries")).toEqual(["Randomize new games"]);
  expect(await search("mega")).toEqual(["Battle rules"]);
  expect((await search("customize rules")).slice(0, 2)).toEqual(["Customize rules", "Gen 6 types"]);
  expect(await search("graphics")).toContain("Anti-aliasing");
  // A search marks no tab as current, because its results can come from several.
  expect(await page.locator('[aria-current="true"]').count()).toBe(0);

  // The first Escape only clears the query and is kept from the page. The second finds the box
  // empty, passes through and leaves Settings.
  await page.press("#settings-search", "Escape");
  expect(await page.isVisible("#skipMovies")).toBe(true);
  expect(await page.locator(".miss").count()).toBe(0);
  await page.press("#settings-search", "Escape");
  expect(await page.isVisible("#page-settings"), "Escape in the empty box leaves").toBe(false);
});

it("speaks of the chosen game", async () => {
  // The game changes in a window that is already open, so texts written for the other one have to
  // be replaced, not just set the first time.
  const { page, tab, noteOf } = await openSettings({ chosen: "xd" });
  expect(await page.isVisible("text=Choose starter")).toBe(true);
  expect(await noteOf("partnerPass")).toContain("Michael walks straight through Jovi");
  expect(await page.isVisible("#moveRelearner")).toBe(false);
  await tab("generations");
  expect(await page.textContent('#battleRules option[value="3"]')).toBe("XD (Gen 3)");
  expect(await noteOf("generation7Pokemon")).toContain("The randomizer can choose them.");
});

// The button for more text sits inside the switch, where a click could flip the setting too.
// cstickMove must stay off throughout, also when the keyboard is used.
it("opens a long description without flipping its switch", async () => {
  const { page, tab, isOn } = await openSettings();
  await tab("controls");
  const more = page.locator(".switch:has(#cstickMove) .more");
  await more.click();
  expect([await more.textContent(), await isOn("cstickMove")]).toEqual(["Less", false]);
  await more.press("Enter");
  expect(await more.textContent()).toBe("More");
  expect(await page.locator(".switch:has(#backgroundInput) .more").isVisible()).toBe(false);
});

it.each([true, false])("names every control, in words with enough contrast (dark: %s)", async (darkMode) => {
  const { page } = await openSettings({ settings: { darkMode, randomizer: true } });
  // axe passes over hidden content, so without this only the open tab would be looked at.
  await page.evaluate(() => {
    for (const pane of document.querySelectorAll<HTMLElement>("[data-pane]")) pane.hidden = false;
  });
  // source is the library's own code as text; running it in the page defines window.axe there.
  await page.evaluate(axe.source);
  const faults = await page.evaluate(async () => {
    const { violations } = await (window as unknown as { axe: typeof axe }).axe.run("#page-settings");
    // Lesser impacts are let through. Each remaining node becomes one line with the rule's id and
    // the first 160 characters of its markup, so a failure names the spot.
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`));
  });
  expect(faults).toEqual([]);
});

it("lays the page out at most once while it draws a record", async () => {
  const { page } = await openSettings({ settings: { battleRules: 7, randomizer: true } });
  // The layout count comes over the DevTools protocol, which ties this case to Chromium.
  const metrics = await page.context().newCDPSession(page);
  await metrics.send("Performance.enable");
  const layouts = async () =>
    (await metrics.send("Performance.getMetrics")).metrics.find(({ name }) => name === "LayoutCount")
      ?.value ?? 0;
  const before = await layouts();
  await page.evaluate(() => {
    const { pushEvent } = window as unknown as { pushEvent(name: string, payload: unknown): void };
    // A task that begins or ends draws the whole page at once.
    for (let turn = 0; turn < 40; turn++) {
      // Even turns begin a task and odd ones end it, so each of the 40 pushes changes the state
      // and has the page drawn.
      pushEvent("activity", turn % 2 ? null : { kind: "build", detail: "", percent: 5, startedAt: 0 });
    }
  });
  // One layout for each of the 40 drawings, and five to spare: 45 at most. A step that read the
  // layout between two writes would add one per drawing and go well past that.
  expect((await layouts()) - before).toBeLessThanOrEqual(40 + 5);
});

it("finds the activity log's button", async () => {
  const { page } = await openSettings();
  await page.fill("#settings-search", "activity log");
  await page.locator("#settings-activity").waitFor();
  // Empties the box so that the search doesn't stay in the shared window.
  await page.fill("#settings-search", "");
});

it("offers to build a game again whose program a virus scanner took, as the failed start says", async () => {
  // With binaryReady false the record says that the game's program is gone, which is what should
  // bring the button.
  const { tab, page } = await openSettings({ binaryReady: false });
  await tab("manage");
  expect(await page.getByRole("button", { name: "Rebuild game" }).isVisible()).toBe(true);
});

it("a game source that couldn't be given up still stands in its fields", async () => {
  const gameSource = {
    override: { port: { repository: "", ref: "dev" }, decomp: null },
    version: "custom dev",
  };
  // This case needs a window of its own: the shared one was opened without an answer for
  // set-game-source.
  const { page, release } = await windows.open({
    record: stateRecord({ gameSource }),
    answers: { "set-game-source": () => Promise.reject(new Error("The drive is full.")) },
  });
  await page.click("#settings-cog");
  await page.click("[data-tab=manage]");
  // Sends null, which is refused. The fields are emptied only after an answer, so dev must still
  // be there once the error shows.
  await page.click("#source-release");
  await page.getByText("The drive is full.").waitFor();
  expect(await page.inputValue("#source-port-ref")).toBe("dev");
  release();
});
