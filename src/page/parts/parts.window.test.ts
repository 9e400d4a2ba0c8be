/*
 * Draws the page's parts in real browser windows and checks them as a player meets them: by
 * visible size, accessible name and button press. One set of windows serves the whole run, and
 * each test opens its own page from it. A test draws through `kit` inside the page, then reads the
 * result from outside with locators or from what the window recorded in `requests` and `faults`.
 * Callbacks given to `evaluate` run in the page, so they see nothing of the test's own variables
 * except what is passed as an argument.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { TYPES } from "../../../world/creatures/facts/facts.ts";
import { barriers, faintWords } from "../../../world/page/page-checks.ts";
import type { Kit } from "../../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../../world/page/turntable-window.ts";

declare const kit: Kit;

let windows: Awaited<ReturnType<typeof turntableWindows>>;
beforeAll(async () => {
  windows = await turntableWindows();
});
afterAll(() => windows.close());

test("every type's name reads on its pill, and every part on both themes", async () => {
  const { page } = await windows.open();
  await page.evaluate(
    (types) => {
      const tile = { src: null, name: "Espeon", caption: "Lv. 25", picked: true, marks: { shiny: true } };
      const tiles = (["row", "card", "slot"] as const).map((layout) => kit.spriteTile({ ...tile, layout }));
      const pills = [kit.typePills(types), kit.typePills(types, { small: true })];
      kit.render([pills, tiles, kit.statBars([5])], kit.emptyPage());
    },
    [...TYPES, "Fairy", "Shadow", "Unheard of"],
  );
  expect(await faintWords(page, ".type-pill")).toEqual([]);
  for (const theme of ["dark", "light"]) {
    await page.locator("html").evaluate((root, value) => root.setAttribute("data-theme", value), theme);
    expect(await barriers(page, "#viewport")).toEqual([]);
  }
  // One tile for each layout. The name is put together from the mark's label, the caption and the
  // name, so a slot must keep its words for a screen reader too.
  await expect(page.getByRole("button", { name: "Shiny Lv. 25 Espeon" }).count()).resolves.toBe(3);
});

test("a bar is as long as its stat under the page's security policy, and a broken picture gives way to the next", async () => {
  const { page, faults } = await windows.open();
  const root = await page.evaluateHandle(() => kit.emptyPage());
  const draw = (src: string) =>
    root.evaluate(
      (into, given) => void kit.render([kit.statBars([45, 999]), kit.sprite({ src: given })], into),
      src,
    );
  await draw("data:image/png;base64,AAAA");
  const percents = await page
    .locator(".stat-fill")
    .evaluateAll((bars) =>
      bars.map((bar) => Math.round((100 * bar.clientWidth) / bar.parentElement!.clientWidth)),
    );
  // Two stats are given and six bars measured: 999 stops at the full track, and the four left out
  // have no length.
  expect(percents).toEqual([18, 100, 0, 0, 0, 0]);
  // A hidden image never counts as visible, which is what this waits for by default.
  await page.waitForSelector(".sprite img[hidden]", { state: "attached" });
  await draw("assets/mark.svg");
  await page.waitForSelector(".sprite img");
  // The last picture never stands in for one that is still on its way.
  const late = join(windows.assets, "late.svg");
  // A named pipe yields nothing until something writes to it, which holds the picture in the
  // middle of loading.
  execFileSync("mkfifo", [late]);
  await draw("assets/late.svg");
  expect(await page.locator(".sprite img").isVisible()).toBe(false);
  writeFileSync(late, readFileSync(join(windows.assets, "mark.svg")));
  await page.waitForSelector(".sprite img");
  expect(faults).toEqual([]);
});

test("a failure offers what helps: another try, and for a disc that was moved its file", async () => {
  const { page, requests } = await windows.open();
  const root = await page.evaluateHandle(() => kit.emptyPage());
  const buttonsAfter = async (text: string) => {
    await root.evaluate((into, words) => {
      const retry = () => void kit.render(kit.pageWaiting("Trying"), into);
      kit.render(kit.pageFailed(words, retry), into);
    }, text);
    return page.locator(".page-state button").allInnerTexts();
  };
  expect(await buttonsAfter("The page could not be read.")).toEqual(["Try again"]);
  // `waysOn` takes "Pokémon Colosseum" out of this sentence, and offers the disc button only if
  // that is the chosen game's name.
  const moved =
    "Your Pokémon Colosseum disc file isn't at /a.iso any more. If you moved or renamed it, choose it again under Settings → Manage game → Your disc file.";
  expect(await buttonsAfter(moved)).toEqual(["Choose disc image", "Try again"]);
  await page.locator(".page-state button").first().click();
  // The retry runs only once the choice has gone through, so the request is already recorded by
  // the next line.
  await page.getByText("Trying").waitFor();
  expect(requests.map(({ channel }) => channel)).toContain("choose-rom");
});

test("a page without its disc leads to choosing one", async () => {
  const { page, requests } = await windows.open();
  await page.evaluate(() => {
    const root = document.body.appendChild(document.createElement("dialog"));
    kit.render(kit.needsDisc({ text: "It is read from your disc." }), root);
    root.showModal();
  });
  await page.getByRole("dialog").getByRole("button", { name: "Choose disc image" }).click();
  await expect.poll(() => requests.map(({ channel }) => channel)).toContain("choose-rom");
});
