/*
 * Walks the launcher with a simulated controller, once for each game, and collects the controls
 * that the directions don't lead to. `open` prepares a temporary world and a launcher window; the
 * test then goes round the pages in `ROUND`, looks around each at one or two window sizes, tries
 * what else the entry names, and returns to the play page before the next entry. Findings gather
 * in a single list that is compared with an empty one at the end, so a failure shows the gaps of
 * the whole round and not just the first.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, type TestContext, test } from "vitest";
import { asAppImage } from "../../world/desktop/app-image.ts";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { plugInController, unreachedControls } from "../../world/page/controller.ts";
import { allAnswered, allowLateAnswers } from "../../world/page/late-answers.ts";
import { VISUALIZER_KEY } from "../jukebox/page/visualizer.ts";
import type { Input } from "../page/gamepad/gamepad-input.ts";
import type { GameId } from "../settings/games.ts";

/** Every page, full, with nothing but a controller. */

const BUTTONS: Partial<Record<string, string>> = { changelog: "#open-changelog", settings: "#settings-cog" };
/**
 * Pressed in this order to bring up the page's dialog. A page without an entry skips that step.
 */
const DIALOGS: Partial<Record<string, string[]>> = {
  online: [".party-edit"],
  pokemon: ["text=Edit Pokémon"],
};

/** The pages, and what A is pressed on to see more of each. */
const ROUND: [page: string, ...more: string[]][] = [
  ["play"],
  ["saves"],
  ["online", "#online-tab-coop", "#online-tab-replays", "#online-tab-battles"],
  ["pokedex"],
  ["pokemon", "#pokemon-storage .sprite-tile", "#pokemon-storage button:has-text('Boxes')"],
  ["jukebox", "#jukebox-tab-favorites", "#jukebox-tab-sfx", "#jukebox-tab-music", ".song-button"],
  ["customize", "#customize-heroes button", "#customize-heroes button >> nth=-1"],
  [
    "story",
    "#story-views button >> nth=1",
    "#story-views button >> nth=2",
    "#story-views button",
    ".se-tile",
  ],
  ["changelog"],
  ["settings"],
];

async function open(
  game: GameId,
  size: { width: number; height: number },
  onTestFinished: TestContext["onTestFinished"],
) {
  const folder = mkdtempSync(join(tmpdir(), "A controller's "));
  // Vitest runs these callbacks in reverse, so the launcher closes first, then the world, and the
  // folder goes last, when nothing uses it any more. Each is registered as soon as its resource
  // exists, so a failure halfway through still cleans up what was made.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // As an AppImage it can be added to Steam.
  const world = await asAppImage(await livedInWorld(folder, { game, settings: { randomizer: true } }));
  onTestFinished(world.close);
  allowLateAnswers(world);
  const { page, close } = await openLauncher({ ...world, size });
  onTestFinished(close);
  await page.emulateMedia({ reducedMotion: "reduce" });
  // Drawn without a graphics card, it would take most of the time here.
  await page.evaluate((key) => localStorage.setItem(key, "off"), VISUALIZER_KEY);
  return page;
}

// The two games run at the same time, so clean-up has to be registered through each test's own
// context, which is why `open` takes `onTestFinished` as an argument.
test.concurrent.for([
  {
    game: "colosseum",
    sizes: [
      { width: 1080, height: 760 },
      { width: 900, height: 600 },
    ],
  },
  {
    game: "xd",
    sizes: [
      { width: 1280, height: 800 },
      { width: 1920, height: 1080 },
    ],
  },
] as const)(
  "a controller alone reaches every control in $game, whatever the window's size",
  async ({ game, sizes }, { onTestFinished }) => {
    const page = await open(game, sizes[0], onTestFinished);
    const pad = await plugInController(page);
    const shown = () => page.locator("html").getAttribute("data-page");
    const unreached: string[] = [];
    /** For a control that the directions have been shown to lead to. */
    async function pressA(control: string): Promise<void> {
      // Focus is set directly, without steering there. A selector may match many elements, as
      // `.song-button` can, and the first is taken.
      await page.locator(control).first().focus();
      await pad("confirm");
    }
    const [usual, extreme] = sizes;
    async function lookAround(where: string, within = "body", at: (typeof sizes)[number][] = [extreme]) {
      for (const size of at) {
        await page.setViewportSize(size);
        await allAnswered(page);
        const missed = await unreachedControls(page, within);
        unreached.push(...missed.map((one) => `${where} at ${size.width} × ${size.height}: ${one}`));
      }
    }

    for (const [name, ...more] of ROUND) {
      // `settings` is opened by `#settings-cog`, while `saves` has no entry in `BUTTONS` and falls
      // back to `#nav-saves`.
      await pressA(BUTTONS[name] ?? `#nav-${name}`);
      expect(await shown()).toBe(name);
      // Until its module has come, a page has nothing to miss.
      await page.locator("main :is(button, input):visible").first().waitFor();
      // A page with more to press is seen here at the usual size only, and at the extreme one
      // after each press. In Colosseum, `saves` is checked at 1080 × 760 and 900 × 600, but
      // `online` at 1080 × 760 and then each of its tabs at 900 × 600.
      await lookAround(name, "body", more.length ? [usual] : [usual, extreme]);
      for (const control of more) {
        await pressA(control);
        await lookAround(`${name}, ${control}`);
      }
      if (DIALOGS[name]) {
        for (const control of DIALOGS[name]) await pressA(control);
        // The search below is confined to the dialog, so the focus must have moved inside it
        // first.
        await page.locator("dialog[open] :focus").waitFor();
        await lookAround(`${name}'s dialog`, "dialog[open]");
        await pad("back");
      }
      if (name === "settings") {
        const tabs = await page.locator("#settings-tabs [data-tab]:visible").allInnerTexts();
        // One press for each tab is enough to get back to the first from wherever the settings
        // opened; the loop relies on starting there.
        await pad(...tabs.map((): Input => "previous"));
        for (const tab of tabs) {
          expect(await page.locator("#settings-tabs [aria-current]").innerText()).toBe(tab);
          await lookAround(tab, "#page-settings");
          await pad("next");
        }
      }
      await pad("back");
      // What the page had open went first.
      if ((await shown()) !== "play") await pad("back");
      expect(await shown()).toBe("play");
    }
    expect(unreached).toEqual([]);
  },
);
