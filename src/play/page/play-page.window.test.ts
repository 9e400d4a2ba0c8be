/*
 * Runs the Play page in a browser window, with a state record and answers by channel name that
 * each test supplies. A test shows the page, presses something or changes the record, then checks
 * what can be read on it and which channels were asked. Changing launcher's record doesn't redraw
 * by itself: a renew, a push or the window's focus event has to follow. expect.poll stands where
 * the page catches up later, a plain expect where the state must hold already.
 */
import type { Page } from "playwright-core";
import { describe, expect, it } from "vitest";
import { NO_DISC, NO_ROM, stateRecord } from "../../../world/page/page-state.ts";
import { building, held, newcomer, playPage } from "../../../world/page/play-page.ts";
import type { GameId } from "../../settings/games.ts";

const launcher = playPage();
const { show, asked, text, button } = launcher;

// Two cases share one body: a disc file that is gone and a game folder that is gone. For the disc,
// the headline leaves out the error's "under Settings → Manage game → Your disc file"; for the
// folder, it repeats the error word for word.
it.each([
  {
    away: {
      romReady: false,
      romError:
        "Your Pokémon Colosseum disc file isn't at /media/a.iso any more. If you moved or renamed it, choose it again under Settings → Manage game → Your disc file.",
    },
    line: "Your Pokémon Colosseum disc file isn't at /media/a.iso any more. If you moved or renamed it, choose it again.",
    status: "Choose your disc to play",
    words: "Choose disc image",
    asks: "choose-rom" as const,
  },
  {
    away: {
      repoReady: false,
      binaryReady: false,
      hdVisualsReady: false,
      repoError:
        "Pokémon Colosseum isn't at /media/game any more. Connect its drive, or choose where it is now.",
    },
    line: "Pokémon Colosseum isn't at /media/game any more. Connect its drive, or choose where it is now.",
    status: "Choose your game's folder to play",
    words: "Choose game folder",
    asks: "choose-repo" as const,
  },
])("a finished game waits for its drive, and plays once that is back: $words", async (missing) => {
  const { away, line, status, words, asks } = missing;
  // Fails with the very text of the record's error, so the message would repeat the headline and
  // dropRepeated has to clear it.
  const refuse = () => {
    throw new Error(away.romError ?? away.repoError);
  };
  const page = await show(away, { answers: { [asks]: refuse } });
  expect(await text("headline-line")).toBe(line);
  expect(await text("status-text")).toBe(status);
  // Each case has either romReady or repoReady false, and the menu needs both.
  expect(await page.isVisible("#play-more")).toBe(false);
  await page.click("#play-button");
  await expect.poll(asked).toContain(asks);
  await expect.poll(launcher.buttonWords).toBe(words);
  // The headline has said it.
  await expect.poll(() => page.isVisible("#message")).toBe(false);
  // Deleted, the game has nowhere to be found.
  expect(await page.isVisible("#play-anew")).toBe(asks === "choose-repo");
  // Gives back the flags of both cases, so one set serves either.
  const back = { repoReady: true, binaryReady: true, hdVisualsReady: true, romReady: true };
  launcher.change({ ...back, romError: "", repoError: "" });
  // Nothing else tells the page of the change: on focus it has to fetch the record by itself.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await expect.poll(launcher.buttonWords).toBe("Play");
});

it("reads the logos again once the HD textures are there, and says that a save wasn't backed up", async () => {
  const read = () => asked().filter((channel) => channel === "game-logos").length;
  // Without a logo they are asked for at each drawing.
  await show({ texturesInstalled: false }, { answers: { "game-logos": () => ({ colosseum: "", xd: "" }) } });
  await expect.poll(read).toBe(1);
  // The changed texturesInstalled is what calls for a second reading.
  launcher.change({ texturesInstalled: true });
  await launcher.renew();
  await expect.poll(read).toBe(2);
  // Arrives without any press on the page, and has to show in the message bar all the same.
  await launcher.push("backup-failed", "Your save couldn't be backed up after playing.");
  expect(await text("message-text")).toBe("Your save couldn't be backed up after playing.");
});

it("a game whose build was removed to free up space is no update", async () => {
  // needsUpdate alone would read as an update. With no installed version and no build there is
  // nothing to update, so Play has to offer preparing the game.
  const game = { ...stateRecord().game, needsUpdate: true, installedVersion: null };
  await show({ binaryReady: false, config: { completedSetup: true }, game });
  expect(await launcher.buttonWords()).toBe("Prepare & play");
  expect(await text("status-text")).toBe("Finish setup to play");
});

describe("the two games", () => {
  // Answers "select-game" as a launcher that accepts the choice: the harness's record is replaced
  // too, so that later readings agree with the answer.
  const chooses = (parts: Parameters<typeof stateRecord>[0]) => (id: unknown) => {
    launcher.record = stateRecord({ ...parts, chosen: id as GameId });
    return launcher.record;
  };

  it("moves to the other game at once, and back when it is refused", async () => {
    // Keeps the request open until answer() is called, which leaves time to look at the page
    // before the refusal.
    const choice = held();
    const page = await show(
      {},
      {
        answers: {
          "select-game": async () => {
            await choice.request();
            throw new Error("Finish the current task before choosing another game.");
          },
        },
      },
    );
    const { width = 0, height = 0 } = page.viewportSize() ?? {};
    // Anywhere on the other game's side will do.
    await page.mouse.click(width - 20, height / 2);
    // The choice shows while the request is still held, so the page doesn't wait for the answer.
    expect(await page.getAttribute("#choose-xd", "aria-pressed")).toBe("true");
    // A second choice during the first must not send a request of its own; the count of one at the
    // end proves it.
    await page.click("#choose-colosseum");
    choice.answer();
    await expect.poll(() => text("message-text")).toMatch(/^Finish the current task/);
    expect(await page.getAttribute("#choose-xd", "aria-pressed")).toBe("false");
    await expect.poll(() => asked().filter((channel) => channel === "select-game")).toHaveLength(1);
  });

  it("starts with the step the other game needs, and locks the choice during a task", async () => {
    const page = await show({}, { answers: { "select-game": chooses(newcomer) } });
    await page.click("#choose-xd");
    await expect.poll(() => text("setup-count")).toBe("Step 1 of 3");
    // Besides the button, the stage itself takes clicks for a choice. Both must be locked, so the
    // click at the left side, where Colosseum stands, may not add a second request.
    await launcher.startTask(building);
    expect(await page.isDisabled("#choose-colosseum")).toBe(true);
    await page.mouse.click(20, 400);
    await expect.poll(() => asked().filter((channel) => channel === "select-game")).toHaveLength(1);
  });

  it("shows each logo in place of its game's name, until the disc it came from changes", async () => {
    const pixel = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
    // The value for XD is no image address, so its logo has to stay hidden.
    let logos: Record<string, unknown> = { colosseum: pixel, xd: "javascript:1" };
    const page = await show({}, { answers: { "game-logos": () => logos } });
    await page.waitForSelector("#colosseum-logo:visible");
    expect(await page.isVisible("#colosseum-name")).toBe(false);
    expect(await page.isVisible("#xd-logo")).toBe(false);
    // The answer is empty from here on, yet the first renew asks nothing, as the disc is the same.
    // Only the emptied rom path makes the page ask again, which brings the count to two and the
    // name back.
    logos = {};
    await launcher.renew();
    launcher.change({ config: { ...launcher.record.config, rom: "" } });
    await launcher.renew();
    await page.waitForSelector("#colosseum-name:visible");
    await expect.poll(() => asked().filter((channel) => channel === "game-logos")).toHaveLength(2);
  });

  it("asks again for the logo of a disc whose drive was missing, not of one that has none", async () => {
    const pixel = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
    const times = () => asked().filter((channel) => channel === "game-logos").length;
    // Null stands for a disc that couldn't be read and is asked for again at the next drawing; an
    // empty string stands for a disc without a logo, which is settled.
    let logos: Record<string, unknown> = { colosseum: null, xd: "" };
    const page = await show({}, { answers: { "game-logos": () => logos } });
    await expect.poll(times).toBe(1);
    logos = { colosseum: pixel, xd: "" };
    await launcher.renew();
    await page.waitForSelector("#colosseum-logo:visible");
    // Counted once Colosseum's logo is there. XD's empty answer must not cause a request at the
    // next renew, so the changed rom path accounts for the single one more.
    const before = times();
    await launcher.renew();
    logos = {};
    launcher.change({ config: { ...launcher.record.config, rom: "" } });
    await launcher.renew();
    await page.waitForSelector("#colosseum-name:visible");
    expect(times()).toBe(before + 1);
  });

  it("carries everything along with the line, and ends where it would stand without moving", async () => {
    // Motion is switched on for this page, since the test needs to catch the parts on their way.
    const page = await show({}, { answers: { "select-game": chooses({}) }, reducedMotion: false });
    const places = () =>
      page
        .locator("#colosseum-art, #xd-art, #play-headline, #play-panel")
        .evaluateAll((parts) => parts.map((part) => Object.values(part.getBoundingClientRect().toJSON())));
    const before = await places();
    await page.click("#choose-xd");
    // Measured right after the click, so the parts must have left their places but not yet
    // arrived.
    const moving = await places();
    expect(moving).not.toEqual(before);
    await page.waitForFunction(() => document.getAnimations().length === 0);
    const moved = await places();
    expect(moved).not.toEqual(moving);
    // A fresh page with XD already chosen gives the places to end at; a leftover offset from the
    // animation would show as a difference.
    await show({ chosen: "xd" });
    expect(await places()).toEqual(moved);
  });

  it("say what is due clear of every banner, also over the open log", async () => {
    const romError =
      "Your Pokémon disc file isn't at /run/media/rei/Games and more/Pokémon (USA).iso any more.";
    // Both sets of models are wanted but lack their disc or ROM, which brings up their banners.
    const models = { pbr: { ...NO_DISC, wanted: 107 }, usum: { ...NO_ROM, wanted: 400 } };
    // Lists the banners that share some height with the headline, whether or not they meet across.
    // Hidden ones have no height and are skipped. With the headline from 400 to 424, a banner from
    // 420 to 470 counts and one from 424 to 474 doesn't.
    const covered = (page: Page) =>
      page.evaluate(() => {
        const box = (id: string) => document.getElementById(id)!.getBoundingClientRect();
        const line = box("headline-line");
        return ["add-to-steam", "pbr-banner", "usum-banner"].filter((id) => {
          const { height, top, bottom } = box(id);
          return height > 0 && top < line.bottom && bottom > line.top;
        });
      });
    for (const chosen of ["colosseum", "xd"] as const) {
      const page = await show(
        { chosen, romReady: false, romError, ...models },
        { answers: { "steam-status": () => ({ available: true }) } },
      );
      // This banner appears only after its status is answered; measured sooner, the check would
      // pass without it.
      await page.locator("#add-to-steam").waitFor();
      expect(await covered(page)).toEqual([]);
      await page.click("#console-toggle");
      // Opening the log changes the room left, and the layout follows a moment later, hence the
      // poll.
      await expect.poll(() => covered(page)).toEqual([]);
      await page.setViewportSize({ width: 900, height: 600 });
      await expect.poll(() => covered(page)).toEqual([]);
    }
  });

  it("keep the chosen one's logo in the smallest window, with models missing, a task and the open log", async () => {
    const models = { pbr: { ...NO_DISC, wanted: 107 }, usum: { ...NO_ROM, wanted: 400 } };
    for (const chosen of ["colosseum", "xd"] as const) {
      const page = await show({ chosen, active: building, ...models });
      await page.setViewportSize({ width: 900, height: 600 });
      await page.click("#console-toggle");
      const height = async () => (await page.locator(`#${chosen}-art`).boundingBox())?.height;
      // The layout may shrink a logo to nothing when room runs out, so being on the page isn't
      // enough: it must keep a height that can be seen.
      await expect.poll(height).toBeGreaterThan(40);
    }
  });

  it("makes room for a task and takes it back, all of it together", async () => {
    const places = (page: Page) =>
      page
        .locator("#colosseum-art, #xd-art, #play-headline, #play-button")
        .evaluateAll((parts) => parts.map((part) => part.getBoundingClientRect().top));
    // Two still pages, without and with a task, give the places that the moving page has to reach.
    const resting = await places(await show());
    const working = await places(await show({ active: building }));
    expect(working).not.toEqual(resting);
    const page = await show({ active: building }, { reducedMotion: false });
    await expect.poll(() => places(page)).toEqual(working);
    // The record changes before the push, so a page that reads it on being told finds no task.
    launcher.change({ active: null });
    await launcher.push("activity", null);
    await expect.poll(() => places(page)).toEqual(resting);
  });
});

describe("Play", () => {
  const waiting = { needsUpdate: true, availableVersion: "2026.12.1" };

  it("offers other ways to play while an update waits", async () => {
    const page = await show(
      { game: waiting },
      {
        answers: {
          "prepare-game": () => {
            // The answer has to change the record as a finished update would: prepareOnly reads it
            // afterwards, and with needsUpdate still true it would say nothing.
            const game = { ...launcher.record.game, needsUpdate: false, installedVersion: "2026.12.1" };
            launcher.change({ game });
          },
        },
      },
    );
    expect(await text("play-hint")).toBe("▾ for Update only or Play now");
    await page.click("#play-more");
    expect(await page.evaluate(() => document.activeElement?.id)).toBe("play-default");
    // Up from the first item wraps round to the last one shown.
    await page.keyboard.press("ArrowUp");
    expect(await page.evaluate(() => document.activeElement?.id)).toBe("play-now");
    await page.keyboard.press("Escape");
    expect(await page.isVisible("#play-menu")).toBe(false);
    // Left open behind another page, it would take that page's Back.
    await page.click("#play-more");
    // Moving focus out of the menu is enough to close it, without a click.
    await page.focus("#nav-saves");
    expect(await page.isVisible("#play-menu")).toBe(false);

    await page.click("#play-more");
    await page.click("#play-prepare");
    await expect
      .poll(() => text("message-text"))
      .toBe("Updated to game 2026.12.1. Play whenever you're ready.");
    // With the update done no other way to play is left, so the toggle goes.
    expect(await page.isVisible("#play-more")).toBe(false);
  });

  it("plays once, however often it is pressed", async () => {
    // The launch stays unanswered while the second press lands, so only the disabled button can
    // stop it.
    const game = held();
    await show({}, { answers: { "launch-game": game.request } });
    await button().dblclick();
    expect(await button().isDisabled()).toBe(true);
    game.answer();
    await expect.poll(() => button().isEnabled()).toBe(true);
    await expect.poll(() => asked().filter((channel) => channel === "launch-game")).toHaveLength(1);
  });
});
