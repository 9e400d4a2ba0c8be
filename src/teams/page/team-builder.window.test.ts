/*
 * Drives the party builder in a real launcher window by keyboard, mouse, pasted text and
 * controller, and checks both what the page shows and what it hands over to be kept. The whole
 * suite runs once for each game: a hook opens a world and a launcher and puts the window in the
 * shared `page`, which the helpers read at the moment they are called. The tests of one run share
 * that window, so each opens the builder with a party of its own, and expectKept looks at the
 * latest hand-over alone.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, describe, expect, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";
import { plugInController } from "../../../world/page/controller.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { importTeam, lendDialogs, openBuilder, TEAM_TEXT } from "../../../world/page/team-dialogs.ts";
import { defaultSet, type TeamSet } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";

let page: Page;

/**
 * Vitest runs the function that a beforeAll hook returns once the block's tests are over. The
 * launcher is closed before the world it was opened from, and the folder goes last, when both are
 * done with it.
 */
const inWorld = (game: GameId) => async () => {
  const folder = mkdtempSync(join(tmpdir(), "team-builder-"));
  const world = await livedInWorld(folder, { game });
  const launcher = await openLauncher(world);
  page = launcher.page;
  await lendDialogs(page);
  return async () => {
    await launcher.close();
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  };
};

const field = (label: string) => page.getByLabel(label, { exact: true });
/**
 * Looks in the last open dialog of the document alone, so that a question asked over the builder
 * gets the press. The exact name keeps "Delete" from also matching "Delete party".
 */
const button = (name: string) =>
  page.locator("dialog[open]").last().getByRole("button", { name, exact: true });
const status = () => page.locator("#team-builder footer p").innerText();
const slots = () => page.locator(".team-slot strong").allInnerTexts();
/**
 * Gives the aria-label and nothing else: a button named by its own text has none, which is why the
 * controller test reads "Add Pokémon" with innerText.
 */
const focused = () => page.evaluate(() => document.activeElement?.ariaLabel);
/** What was handed over last. */
const expectKept = (party: unknown) =>
  expect.poll(() => page.evaluate(() => [dialogs.kept.at(-1)])).toMatchObject([party]);

const party = (generation: number, ...sets: TeamSet[]) => ({
  id: "mine",
  name: "Mine",
  generation,
  sets,
  members: sets.map(({ species }) => species),
});

/**
 * An empty text presses Enter alone, which leaves a field as it is and goes on to the next.
 */
async function enter(...texts: string[]): Promise<void> {
  for (const text of texts) {
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  }
}

describe.each(["colosseum", "xd"] as const)("with %s chosen", (game) => {
  beforeAll(inWorld(game));

  test("a whole set is typed, Enter after each word, and kept by Escape", async () => {
    await openBuilder(page, null, { name: "Party 1", generation: 4 });
    // Species, four moves, item and nature follow each other with no key but Enter between them.
    // The beginning of a name is enough, as with "softb".
    await enter("mew", "psychic", "aura s", "nasty", "softb", "life orb", "timid");
    // The six EV fields in order. Blank ones stay at 0 and 300 is held to 252, which gives the [4,
    // 0, 0, 252, 0, 252] expected below.
    await enter("4", "", "", "300", "", "252");
    await field("Move 1").focus();
    // This Escape leaves the builder open: "Add Pokémon" is still pressed in it afterwards.
    await page.keyboard.press("Escape");
    expect([await field("Move 1").getAttribute("aria-expanded"), await status()]).toEqual([
      "false",
      "5 more to battle with this party",
    ]);
    // At once, for the launcher may end before the dialog does.
    await expectKept({ name: "Party 1", members: [151], sets: [{ nature: 10 }] });
    await button("Add Pokémon").click();
    // The search takes the National Pokédex number, 387, while the party keeps the game's own
    // number for the same Pokémon, 413.
    await enter("#0387");
    await page.keyboard.press("Escape");
    await page.keyboard.press("Escape");
    const mew = {
      moves: [94, 399, 420, 135],
      nature: 10,
      evs: [4, 0, 0, 252, 0, 252],
      item: expect.toSatisfy(Boolean),
    };
    // The builder was opened with null for a party, so the id has to be made on the way. The
    // second Pokémon was left as it came, hence the plain defaultSet.
    await expectKept({
      id: expect.stringMatching(/^party-/),
      name: "Party 1",
      generation: 4,
      members: [151, 413],
      sets: [mew, defaultSet(413)],
    });
  });

  // Decided while the tests are collected, so in the other game's run this test doesn't exist at
  // all.
  if (game === "colosseum")
    test("a team comes in as text, is put in order and goes out again", async () => {
      await openBuilder(page, party(3, defaultSet(1)), { level: 100 });
      // A name that looks like markup has to come back as plain words in the problem list. With no
      // Pokémon read, the party stays as it was.
      await importTeam(page, "<img src=x>");
      await page.getByText("<img src=x>: not a Pokémon this game has.").waitFor();
      expect(await barriers(page, "#team-text")).toEqual([]);
      await page.keyboard.press("Escape");
      expect(await slots()).toEqual(["Bulbasaur"]);
      // One Pokémon can be read and one line can't, and the party isn't empty, so the import asks
      // before it replaces anything. Cancel must leave Bulbasaur in place.
      await importTeam(page, "Ivysaur\n- Tickle Fight");
      await button("Cancel").click();
      await page.keyboard.press("Escape");
      expect(await slots()).toEqual(["Bulbasaur"]);

      // Read without problems, this text takes the party's place with no question. A move that the
      // species can't learn is only warned about, and the party still counts as ready.
      await importTeam(page, TEAM_TEXT);
      expect(await status()).toBe("Ready to battle");
      await page
        .getByText("Typhlosion can't learn Surf in any Gen 3 game. It still battles with it.")
        .waitFor();
      // Moves can be ordered by dragging and by Alt with an arrow key. The export further down
      // shows the three that are left, in their final order.
      await page.locator(".move-grip").first().dragTo(page.locator(".grip-row").nth(2));
      await page.locator(".move-grip").nth(3).press("Alt+ArrowUp");
      await button("Clear move 2").click();
      // Held to 31, the highest IV. The export leaves out IVs of 31, so its line names Sp. Atk
      // alone.
      await field("HP IVs").fill("40");
      // The other EVs are 4 + 252 + 252 = 508 of the 510 allowed, so only 2 of these 100 are
      // taken.
      await field("Defense EVs").fill("100");
      // The two spaces become one, as the first line of the export shows.
      await field("Nickname").fill("Big  Fire");
      await field("Move 4").focus();
      expect(await barriers(page, "#team-builder")).toEqual([]);
      // The last slot goes to the front and then one step down, so Milotic ends up second, behind
      // Big Fire.
      await page.locator(".team-slot").last().dragTo(page.locator(".team-slot").first());
      await page.locator(".team-slot").first().press("Alt+ArrowDown");
      expect(await slots()).toEqual(["Big Fire", "Milotic", "Espeon", "Umbreon", "Flygon", "Metagross"]);

      await button("Export").click();
      expect((await field("Team text").inputValue()).split("\n\n")[0]?.split("\n")).toEqual([
        "Big Fire (Typhlosion) (M) @ Charcoal",
        "Ability: Blaze",
        "Level: 100",
        "EVs: 4 HP / 2 Def / 252 SpA / 252 Spe",
        "Timid Nature",
        "IVs: 30 SpA",
        "- Hidden Power [Electric]",
        "- Surf",
        "- Flamethrower",
      ]);
      // Makes both ways of copying in copyFrom fail, the clipboard by rejecting and the old
      // command by returning false, since either one alone would still report success.
      await page.evaluate(() => {
        navigator.clipboard.writeText = () => Promise.reject(new Error("Refused."));
        document.execCommand = () => false;
      });
      await button("Copy").click();
      await page.getByText("It couldn't be copied.").waitFor();
      await page.keyboard.press("Escape");
      // Refusing the question must leave all six members in the latest hand-over. Only after
      // "Delete" does the word "removed" come in the party's place.
      await button("Delete party").click();
      await button("Cancel").click();
      await expectKept({ members: { length: 6 } });
      await button("Delete party").click();
      await button("Delete").click();
      await expectKept("removed");
    });

  if (game === "colosseum")
    test("another species keeps what it can, and a generation what it holds", async () => {
      const lucario = {
        ...defaultSet(474),
        nickname: "Lu",
        item: 200,
        nature: 3,
        moves: [399, 89],
        ability: 2,
      };
      await openBuilder(page, party(6, lucario));
      // Lucario itself may be in a Generation 4 party. Its hidden ability is what
      // generationProblem refuses, and the field has to go back to 6.
      await field("Generation").selectOption("4");
      expect([await field("Generation").inputValue(), await status()]).toEqual([
        "6",
        expect.stringContaining("hidden abilities"),
      ]);
      await button("Change Pokémon").click();
      await page.keyboard.type("zzz");
      await page.getByText("No Pokémon match that.").waitFor();
      await field("Search by name, number or type").fill("ground");
      expect(await barriers(page, "#team-builder")).toEqual([]);
      await page.keyboard.press("ArrowDown");
      expect(
        await page.evaluate(() => {
          // The focus stays in the search field while the arrows move through the list, so the
          // marked row is found by the id in aria-activedescendant.
          const row = document.activeElement?.getAttribute("aria-activedescendant");
          return document.getElementById(row ?? "")?.textContent;
        }),
      ).toContain("Sandslash");
      await page.keyboard.press("Enter");
      // Possible now that Sandslash has replaced Lucario. Item 200, nature 3 and move 89 came
      // along, while move 399, the nickname and the hidden ability gave way to the defaults.
      await field("Generation").selectOption("3");
      await button("Done").click();
      await expectKept({
        id: "mine",
        generation: 3,
        sets: [{ ...defaultSet(28), item: 200, nature: 3, moves: [89] }],
      });
    });

  if (game === "xd")
    test("a controller picks, orders and trains", async () => {
      const press = await plugInController(page);
      await press("down");
      await openBuilder(page, null, {});
      // Twenty steps down end on Raticate, number 20 in the Pokédex, and confirming it moves the
      // focus on to the first move.
      await press(...Array(20).fill("down"), "confirm");
      expect([await slots(), await focused()]).toEqual([["Raticate"], "Move 1"]);
      await press("confirm", "down", "confirm", "down", "confirm", "confirm");
      const moves = () => Promise.all([field("Move 1").inputValue(), field("Move 2").inputValue()]);
      // Which moves get picked doesn't matter, only that both fields are filled: two empty ones
      // would pass the reversal check below without proving anything.
      const picked = await moves();
      expect(picked).not.toContain("");
      await press("left", "confirm", "up", "confirm");
      expect(await moves()).toEqual(picked.toReversed());
      // All slots that can be pressed stand higher up.
      await field("Item").focus();
      await press("left");
      expect(await page.locator(":focus").innerText()).toBe("Add Pokémon");
      await field("Speed EVs slider").focus();
      // Each press to the right adds 4 EVs, so two of them make the 8 expected for Speed.
      await press("right", "right");
      await field("Set IVs for Hidden Power…").focus();
      await press("confirm", "down", "confirm");
      await field("Friendship").focus();
      await press("previous", "back");
      await expectKept({
        sets: [{ friendship: 254, evs: [0, 0, 0, 0, 0, 8], ivs: [31, 31, 31, 30, 30, 30] }],
      });
    });
});
