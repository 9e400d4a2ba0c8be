/*
 * Drives a running launcher through Playwright and checks the Jukebox by what its pages show, from
 * a song's status line to its place. Each launcher gets a temporary folder and a world of its own
 * from openJukebox, whose close undoes all three. The first test opens one for each game. The
 * tests in the group share a single launcher and run in order: each leaves the Jukebox in the main
 * window for the next, and the last one closes the launcher, so it has to stay last.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { closeBy, openLauncher } from "../../../world/launcher.ts";
import type { GameId } from "../../settings/games.ts";

/**
 * An upper limit, not a delay: a poll ends as soon as its text matches, so only a failing one
 * takes the full twenty seconds.
 */
const PATIENCE = { timeout: 20_000 };
/**
 * Playwright emulates media for one page at a time, so the popped-out window has to be given this
 * again.
 */
const STILL = { reducedMotion: "reduce" } as const;

/**
 * The close returned here comes after the spread and so replaces the launcher's own, which alone
 * would leave the world and the folder behind.
 */
async function openJukebox(game: GameId) {
  const folder = mkdtempSync(join(tmpdir(), "jukebox-"));
  const world = await livedInWorld(folder, { game });
  const launcher = await openLauncher(world);
  // The chamber, which has tests of its own, and the turning discs would be drawn by the processor here.
  await launcher.page.evaluate("localStorage.setItem('teko.jukebox.chamber', 'off')");
  await launcher.page.emulateMedia(STILL);
  await launcher.page.locator("#nav-jukebox").click();
  // From the outside in: the launcher uses the world, and the world lives in the folder, so the
  // folder goes last.
  async function close(): Promise<void> {
    await launcher.close();
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  }
  return { ...launcher, world, close };
}

/**
 * An exact name keeps "Favorite" from matching the rows' stars, which are called "Favorite: " and
 * a song. If several buttons still match, the last in the document is pressed, since Playwright
 * refuses to click an ambiguous one.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();
const reads = (page: Page, id: string, text: RegExp) =>
  expect.poll(() => page.locator(`#jukebox-${id}`).textContent(), PATIENCE).toMatch(text);
/**
 * The titles in the order of the page, read at once and without waiting. A caller that expects a
 * change has to poll.
 */
const names = (page: Page) =>
  page.locator(".song .song-button").evaluateAll((all) => all.map((one) => one.getAttribute("title")));

async function popOut(page: Page): Promise<Page> {
  // Listening starts before the press and is awaited only afterwards. Begun later, it could miss a
  // window that opened quickly.
  const opened = page.context().waitForEvent("page");
  await press(page, "Pop out");
  await page.getByText("The Jukebox is open in its own window").waitFor();
  const own = await opened;
  await own.emulateMedia(STILL);
  return own;
}

// The number is how many favorites the game has once the test has added its star.
test.each([
  ["colosseum", 4],
  ["xd", 3],
] as const)(
  "%s's music is found, played, starred and replaced, and stops for the game",
  async (game, favorites) => {
    const { page, world, dialog, close } = await openJukebox(game);
    // Registered before the first check, so that a failing test closes its launcher too.
    onTestFinished(close);
    await page.getByRole("searchbox", { name: "Search" }).fill("pokemon cen");
    await expect.poll(() => names(page)).toEqual(["Pokémon Center"]);
    await page.getByTitle("Pokémon Center").click();
    await reads(page, "status", /^Playing$/);
    await reads(page, "place", /^(?!0:00)/);
    await press(page, "Favorite");
    await page.getByRole("searchbox", { name: "Search" }).fill("");

    await press(page, "Play your own music in the game for this song");
    await (await dialog()).press("Open", join(world.home, "Music", "Humming.wav"));
    await page.getByTitle("In the game, your pokecen.wav plays in place of this song").waitFor();
    await reads(page, "status", /^Playing · Yours in the game$/);

    await page.getByRole("tab", { name: "Favorites" }).click();
    // The new favorite stands last. Dropped on the first row it has index 0, and one move down
    // brings it to index 1, which the status counts as 2.
    await page.locator(".song").last().dragTo(page.locator(".song").first());
    await press(page, "Move down: Pokémon Center");
    expect((await names(page))[1]).toBe("Pokémon Center");
    await page.getByTitle("Pokémon Center").click();
    await reads(page, "status", new RegExp(`^Playing · Favorites, 2 of ${favorites}`));

    await page.locator("#nav-play").click();
    expect(await page.locator("#jukebox-bar").isVisible()).toBe(true);
    await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
    await page.locator("#jukebox-bar").waitFor({ state: "hidden" });
    await expect
      .poll(() => page.evaluate("teko.state().then(({ logs }) => JSON.stringify(logs))"), PATIENCE)
      .toContain("soundtrack: pokecen.wav");
    world.tell("exit 0");
    await page.getByText("Ready to play", { exact: true }).first().waitFor();
  },
);

describe("in a window of its own", () => {
  let jukebox: Awaited<ReturnType<typeof openJukebox>>;
  // Vitest runs a function returned from beforeAll once the group's tests are over.
  beforeAll(async () => {
    jukebox = await openJukebox("colosseum");
    return jukebox.close;
  });

  /** Until the song has played there for long enough to have been reported. */
  async function playThere(page: Page): Promise<Page> {
    await page.getByTitle("Phenac City").click();
    await reads(page, "status", /^Playing$/);
    const own = await popOut(page);
    // Refuses 0:00 and 0:01, so the window is returned at 0:02 at the earliest.
    await reads(own, "place", /^(?!0:0[01])/);
    return own;
  }

  test("the music comes back with its place, and the window may ask for little", async () => {
    const { page } = jukebox;
    await page.getByTitle("Phenac City").click();
    await press(page, "Pause");
    // Only the whole song can be sought in, and its first seconds may have come alone.
    await expect
      .poll(async () => {
        await page.locator("#jukebox-seek").fill("500");
        return page.locator("#jukebox-place").textContent();
      }, PATIENCE)
      .toBe("0:37");

    const own = await popOut(page);
    // On a busy machine the launcher's page closes its player only when the window is waiting for its song.
    await reads(own, "status", /./);
    await page.evaluate("teko.jukeboxClose()");
    await reads(own, "status", /^Paused$/);
    await reads(own, "place", /0:37/);
    // isVisible doesn't wait, and says false for an element that isn't there. The reads above have
    // to settle the window first.
    expect(
      await Promise.all(
        [
          own.locator("#message"),
          own.locator("#navigation"),
          own.locator("dialog[open]"),
          page.locator("#jukebox-bar"),
        ].map((one) => one.isVisible()),
      ),
    ).toEqual([false, false, false, false]);
    await expect(own.evaluate("teko.play()")).rejects.toThrow(
      "Only the launcher's main window can ask this.",
    );
    await press(own, "Favorite");
    await press(own, "Resume");
    // Accepts 0:39 to 0:59 and anything past a minute. 0:37, where the song was paused, and 0:38
    // don't count as having moved on.
    const movedOn = /0:(39|[45]\d)|1:/;
    await reads(own, "place", movedOn);
    // Names another song from the launcher's own page. It must change nothing: the name read below
    // is still Phenac City.
    await page.evaluate("teko.jukeboxWindowReport({ id: '1' })");

    await closeBy(own, () => press(page, "Bring it back here"));
    await reads(page, "status", /^Playing$/);
    await reads(page, "name", /Phenac City/);
    expect(await page.locator("#jukebox-place").textContent()).toMatch(movedOn);
    expect(await page.locator("#jukebox-star").getAttribute("aria-pressed")).toBe("true");
  });

  test("music that is paused just before the window closes stays paused", async () => {
    const { page } = jukebox;
    const own = await playThere(page);
    // Both steps are in one script, so the window is asked to close straight after the pause, with
    // no round trip to the test between them.
    await closeBy(own, () =>
      own.evaluate('document.getElementById("jukebox-play").click(), teko.jukeboxWindowClose()'),
    );
    await reads(page, "status", /^Paused$/);
  });

  test("a game's start stops the music, and none comes back", async () => {
    const { page, world } = jukebox;
    const own = await playThere(page);
    await page.locator("#nav-play").click();
    await page.locator("main").getByRole("button", { name: "Play", exact: true }).click();
    await own.locator("#jukebox-bar").waitFor({ state: "hidden" });
    world.tell("exit 0");
    await page.getByText("Ready to play", { exact: true }).first().waitFor();
    await page.locator("#nav-jukebox").click();
    await closeBy(own, () => press(page, "Bring it back here"));
    // Waits for the list to be drawn, because the check below looks only once and a bar that came
    // later would escape it.
    await page.getByTitle("Phenac City").waitFor();
    expect(await page.locator("#jukebox-bar").isVisible()).toBe(false);
  });

  test("it closes when another game is chosen, and with the launcher's", async () => {
    const { page, process } = jukebox;
    const own = await playThere(page);
    await page.locator("#nav-play").click();
    await closeBy(own, () => page.locator("#choose-xd").click());
    await page.locator("#nav-jukebox").click();
    await page.getByTitle("Gateon Port").waitFor();
    expect(await page.locator("#jukebox-bar").isVisible()).toBe(false);

    await (await popOut(page)).getByTitle("Gateon Port").waitFor();
    await closeBy(page, () => press(page, "Close window"));
    await expect.poll(() => process.exitCode, PATIENCE).toBe(0);
  });
});
