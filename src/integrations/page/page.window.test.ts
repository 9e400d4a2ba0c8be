/*
 * Opens the launcher's page with made-up answers and checks how it behaves around the changelog,
 * updates, the Steam offer, the adapter's note and the top bar. A test hands open a state record
 * and answers by channel, then presses and reads as a player would, and pushes events to play the
 * launcher's part. The helpers work on the window opened last, kept in a shared variable, so open
 * has to come first. Requests are recorded by channel, which lets a test prove that something was
 * asked once or not at all.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest";
import { worldNotes } from "../../../world/desktop/notes.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { BATTLE, ONLINE, stateRecord } from "../../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page/page-window.ts";
import type { Channel } from "../../app/channels.ts";
import type { TaskRecord } from "../../main/state-record.ts";
import type { OnlineTradesView, TradeRoomView } from "../../trades/online/online-view.ts";
import { windowsStatus } from "../adapter/gc-adapter.ts";
import { normalize } from "../changelog/changelog.ts";
import type { AppUpdate } from "../updates/app-update.ts";

let windows: Awaited<ReturnType<typeof pageWindows>>;
let shown: PageWindow;
beforeAll(async () => {
  windows = await pageWindows();
});
// Any fault the page reported fails the test, even when its own checks passed. The storage is
// cleared so that a note such as teko.updateContinue can't reach the next test, and this has to
// happen before the window is released.
afterEach(async () => {
  expect(shown.faults).toEqual([]);
  await shown.page.evaluate(() => localStorage.clear());
  shown.release();
});
afterAll(() => windows.close());

/**
 * Replaces the window that the other helpers use.
 */
async function open(options: Parameters<typeof windows.open>[0]) {
  shown = await windows.open(options);
  shown.page.setDefaultTimeout(15_000);
  return shown.page;
}
/**
 * Waits for the first visible match and fails at the timeout set in open, so it serves both as a
 * check and as a way to let the page catch up.
 */
const read = (words: string | RegExp) =>
  shown.page.getByText(words, { exact: true }).filter({ visible: true }).first().waitFor();
const press = (name: string | RegExp) => shown.page.getByRole("button", { name, exact: true }).click();
const play = () => shown.page.locator("#play-button").click();
/**
 * Counts at this moment, without waiting. A count of 0 therefore means something only after the
 * test has waited for a later sign from the page; asked is the one that polls.
 */
const count = (channel: Channel) => shown.requests.filter((request) => request.channel === channel).length;
const asked = (channel: Channel, times = 1) => expect.poll(() => count(channel)).toBe(times);

const GAME_RUNS: TaskRecord = {
  kind: "play",
  label: "Play Pokémon Colosseum",
  detail: "",
  percent: null,
  startedAt: 0,
};

const NO_TRADES: OnlineTradesView = { room: null, notice: null, journal: [], history: [] };

describe("What's new", () => {
  // Adds a release whose text looks like markup to the world's notes. It must come out as the same
  // letters on the page, which the end of the first test reads.
  const notes = (unseen: string[]) => {
    const written = worldNotes("0.1.0");
    const hostile = { version: "0.0.1", launcher: ["<img src=x onerror=alert(1)>"] };
    const { releases } = normalize({ releases: [...written.releases, hostile] });
    return { releases, current: "0.2.0", unseen, beta: { ...written.beta, unseen: false } };
  };

  test("opens by itself on the newest unseen release, whose long lines open by keyboard", async () => {
    const page = await open({ answers: { changelog: () => notes(["0.2.0", "0.1.0"]) } });
    await read("Updated to v0.2.0");
    await read("Fixes · 2");
    await asked("changelog-seen");
    const long = page.getByRole("button", { name: /Rooms remember their rules/, expanded: false });
    await long.press("Enter");
    await page.getByRole("button", { name: /Rooms remember their rules/, expanded: true }).waitFor();
    // Just the one long change carries a role; changes with nothing to open stay plain text.
    expect(await page.locator(".change[role]").count()).toBe(1);
    expect(await barriers(page)).toEqual([]);

    await press(/^v0\.0\.9/);
    await read("Everything new in v0.0.8");
    await press("v0.0.1");
    await read("<img src=x onerror=alert(1)>");
  });

  test("that can't be loaded can be tried again", async () => {
    // Read at every request, so setting it to false lets "Try again" succeed in the same window.
    let fails = true;
    const changelog = () => (fails ? Promise.reject(new Error("No answer")) : notes([]));
    const page = await open({ answers: { changelog } });
    await page.locator("#open-changelog").click();
    await read(/^The changelog couldn't be loaded\./);
    fails = false;
    await press("Try again");
    await read("What's new");
    await press(/^v0\.2\.0/);
  });

  // With a game running, the notes wait for the player. Opening them by hand takes the dot away,
  // yet the release isn't marked as seen.
  test("only shows its dot while the game runs, and marks nothing", async () => {
    const record = stateRecord({ active: GAME_RUNS });
    const page = await open({ record, answers: { changelog: () => notes(["0.2.0"]) } });
    await page.locator("#changelog-new").waitFor();
    await page.locator("#open-changelog").click();
    await read(/^In this Beta build/);
    expect([await page.isVisible("#changelog-new"), count("changelog-seen")]).toEqual([false, 0]);
  });
});

describe("an update", () => {
  const status = (state: AppUpdate["state"], percent: number | null = null): AppUpdate => ({
    state,
    kind: "auto",
    version: "2.0.0",
    percent,
    message: state,
  });
  // Automatic updates are off, so the update from G1 to G2 waits for the player to decide.
  const outdated = () =>
    stateRecord({
      settings: { autoUpdate: false },
      game: { installedVersion: "G1", availableVersion: "G2", needsUpdate: true },
    });

  // The first Play asks, and "Play G1" launches the old version. The second Play goes straight
  // through, so launch-game reaches 2 without another answer to the question.
  test("is asked about before Play, once", async () => {
    const record = outdated();
    await open({ record, answers: { "launch-game": () => record } });
    await read("Game G2");
    await play();
    await read("A game update is ready");
    await press("Play G1");
    await asked("launch-game");
    await play();
    await asked("launch-game", 2);
  });

  test("takes its card off the navigation at the next press elsewhere, and stays in reach", async () => {
    const page = await open({ record: outdated() });
    await read("Game G2");
    await page.locator("#nav-saves").click();
    await page.locator("#update-card").waitFor({ state: "hidden" });
    // The hidden card comes back through this button, so putting it away doesn't lose the update.
    await press("Update ready");
    await read("Update now");
  });

  test("takes its card off the navigation when a key changes the page", async () => {
    const page = await open({ record: outdated() });
    await read("Game G2");
    await page.locator("#nav-saves").press("Enter");
    await page.locator("#update-card").waitFor({ state: "hidden" });
  });

  test("of the game goes on hidden, and ends with a word under Play", async () => {
    const record = outdated();
    let finish = () => {};
    // Holds the update open until finish is called, which gives time to hide the window and read
    // the progress text.
    const updating = new Promise<void>((done) => {
      finish = done;
    });
    const page = await open({ record, answers: { "update-port": () => updating } });
    await press("Update now");
    await press("Hide");
    await read("Updating game…");
    // Changed before finish, so that whatever the page reads once the update ends already says G2.
    Object.assign(record.game, { installedVersion: "G2", needsUpdate: false });
    finish();
    await read("Updated to game G2. Play whenever you're ready.");
    await page.locator("#update-chip").waitFor({ state: "hidden" });
  });

  // The update answers without an error while the record stays as it was, and the page must not
  // take that for a new version.
  test("that finds nothing newer doesn't claim one", async () => {
    const page = await open({ answers: { "update-port": () => undefined } });
    await page.locator("#settings-cog").click();
    await page.locator('[data-tab="manage"]').click();
    await press("Update game");
    await page.locator("#message").getByText("Your game is up to date.").waitFor();
  });

  test("that fails says why, keeps the tick for automatic updates, and begins once for a double click", async () => {
    const record = outdated();
    const fails = () => Promise.reject(new Error("The drive is full."));
    const page = await open({ record, answers: { "update-port": fails, "save-settings": () => record } });
    await press("Details");
    await page.getByLabel("Update automatically from now on").check();
    // A push arrives between the tick and the press. The saved settings checked below show that
    // the tick outlives it.
    await shown.push("app-update", record.appUpdate);
    await page.getByRole("button", { name: "Update now", exact: true }).dblclick();
    await page.locator("#update-modal").getByText("The drive is full.").waitFor();
    // Two clicks, one request; the update's failure must not let the second click start another.
    expect(count("update-port")).toBe(1);
    const saved = shown.requests.find(({ channel }) => channel === "save-settings");
    expect(saved?.args[0]).toMatchObject({ autoUpdate: true });
    expect(await barriers(page)).toEqual([]);
  });

  test("of both games goes on with the other after it failed there, and hidden leaves nothing behind", async () => {
    const record = outdated();
    const names = { colosseum: "Pokémon Colosseum", xd: "Pokémon XD" };
    const colosseum = record.currentGame;
    // XD gets its own copy of the game's state, so clearing needsUpdate for one game leaves the
    // other's as it is.
    const versions = { colosseum: record.game, xd: { ...record.game } };
    // Changes the one shared record in place and returns it, so the answer to select-game and
    // later reads of the state agree. The game that isn't chosen is described in otherGame.
    const choose = (id: "colosseum" | "xd") => {
      const other = id === "xd" ? "colosseum" : "xd";
      record.currentGame = { ...colosseum, id, name: names[id] };
      record.game = versions[id];
      record.otherGame = { id: other, name: names[other], needsUpdate: versions[other].needsUpdate };
      return record;
    };
    choose("colosseum");
    let fails = true;
    let finish = () => {};
    const later = new Promise<void>((done) => {
      finish = done;
    });
    // Works on whichever game is chosen at the time. Colosseum finishes at once; XD first fails,
    // then, once fails is false, waits for finish. That gives the three stages this test reads:
    // done, failed, under way.
    const update = async () => {
      if (record.currentGame.id === "xd") {
        if (fails) throw new Error("The drive is full.");
        await later;
      }
      record.game.needsUpdate = false;
    };
    const page = await open({
      record,
      answers: { "update-port": update, "select-game": (id) => choose(id as "xd") },
    });
    await press("Details");
    await page.getByLabel("Also update Pokémon XD").check();
    await press("Update now");
    await page.locator("#update-modal").getByText("The drive is full.").waitFor();
    fails = false;
    await press("Try again");
    await read("Updating Pokémon XD");
    await press("Hide");
    finish();
    await read("Updated Pokémon XD too. Play whenever you're ready.");
    await page.locator("#update-chip").waitFor({ state: "hidden" });
    // A launcher update arrives after both games are done. Reading "Update the launcher" shows
    // that nothing of the hidden game update is left in its place.
    record.appUpdate = status("available");
    await shown.push("app-update", record.appUpdate);
    await press("Update ready");
    await read("Update the launcher");
  });

  test("that is pressed twice while its tick is saved runs once", async () => {
    const record = outdated();
    let save = () => {};
    // Keeps save-settings unanswered, so both presses fall into the gap between the first press
    // and the start of the update.
    const saving = new Promise<typeof record>((done) => {
      save = () => done(record);
    });
    const never = () => new Promise<never>(() => {});
    const page = await open({ record, answers: { "update-port": never, "save-settings": () => saving } });
    await press("Details");
    await page.getByLabel("Update automatically from now on").check();
    await press("Update now");
    await press("Update now");
    save();
    await read("Updating game…");
    // A full trip to the launcher's side and back, which gives a second update-port request the
    // time to be counted.
    await page.evaluate("teko.state()");
    expect(count("update-port")).toBe(1);
  });

  // Puts one obstacle after another in the way of the restart: a running game, an online battle, a
  // trade room, an unsaved editor and a report being written. Each new one is there before the
  // last is taken away, so there is no moment at which the restart would be free to begin.
  test("waits with its restart until the game has closed, the rooms are left and nothing is unsaved", async () => {
    const record = stateRecord({ settings: { autoUpdate: false }, appUpdate: status("available") });
    // Sets the record and pushes the same value, so that the state and the event never disagree.
    const tell = (next: AppUpdate) =>
      shown.push("app-update", Object.assign(record, { appUpdate: next }).appUpdate);
    const answers = {
      "download-app-update": () => status("downloading"),
      "install-app-update": () => {},
      "check-app-update": () => status("error"),
      "dismiss-report": () => true,
    };
    const page = await open({ record, answers });
    await press("Update now");
    await read("Starting…");
    await tell(status("downloading", 40));
    await read("Updating 40%");
    record.active = GAME_RUNS;
    await shown.push("activity", GAME_RUNS);
    await tell(status("ready"));
    await read("Waiting for the game and any task to finish…");
    // Between a set's games none of them runs.
    record.online = { ...ONLINE, battle: BATTLE };
    await shown.push("online", record.online);
    record.active = null;
    await shown.push("activity", null);
    await shown.push("app-update", record.appUpdate);
    await read("Waiting for the game and any task to finish…");
    const room = { game: "colosseum" } as TradeRoomView;
    // The room is pushed before the battle is cleared in the next step; the other way round,
    // nothing would hold the restart back in between.
    await shown.push("online-trades", { ...NO_TRADES, room });
    await shown.push("online", ONLINE);
    await tell(status("ready"));
    await read("Waiting for the game and any task to finish…");
    // Nor does it close an editor over what the player has changed in it.
    await page.evaluate(() => {
      // Stands in for any editor: the page goes by an open dialog with data-unsaved, not by which
      // editor it is.
      const editor = document.body.appendChild(document.createElement("dialog"));
      editor.id = "editor";
      editor.toggleAttribute("data-unsaved", true);
      editor.show();
    });
    await shown.push("online-trades", NO_TRADES);
    await tell(status("ready"));
    expect(count("install-app-update")).toBe(0);
    const offer = { id: "r1", kind: "manual", label: "", message: "", game: "", logSize: 1 } as const;
    await shown.push("report-offer", { ...offer, crashReport: false });
    // A note typed into the report also counts as unsaved, so closing the editor in the next step
    // still doesn't free the restart.
    await page.locator("#report-note").fill("The music stops in Phenac.");
    await page.evaluate(() => document.querySelector<HTMLDialogElement>("#editor")?.close());
    await tell(status("ready"));
    expect(count("install-app-update")).toBe(0);
    // Puts the report away, the last obstacle. The restart then begins without another push of the
    // update's state.
    await press("Not now");
    await read("Restarting now…");
    await asked("install-app-update");

    // The install can still fail after it was asked for. "Try again" starts over with a check, and
    // that answers with an error too, yet the message about the missing space stays readable.
    await tell({ ...status("error"), message: "The launcher's update couldn't be installed: no space." });
    await read("The update didn't finish");
    await read("The update stopped here.");
    await press("Try again");
    await asked("check-app-update");
    await read("The launcher's update couldn't be installed: no space.");
    await press("Close");
  });

  // A portable launcher is replaced by the player, and no channels are offered to it. The wait for
  // the neighbouring setting makes sure that the tab is drawn before the channel is found hidden.
  test("that is installed by hand has no channel to choose", async () => {
    const record = stateRecord({ appUpdate: { ...status("available"), kind: "portable" } });
    const page = await open({ record, answers: { "update-channels": () => [] } });
    await page.locator("#settings-cog").click();
    await page.locator('[data-tab="launcher"]').click();
    await page.locator("#autoUpdate").waitFor();
    expect(await page.isVisible("#updateChannel")).toBe(false);
  });

  test("whose launcher didn't install says so after the restart, once", async () => {
    const page = await open({});
    // Written as if the launcher had restarted to go from 1.0.0 to 2.0.0. After the reload the
    // version is still 1.0.0, so the page reports the failure and removes the note, which keeps it
    // from being said again.
    await page.evaluate(() => localStorage.setItem("teko.updateContinue", '{"from":"1.0.0","to":"2.0.0"}'));
    await page.reload();
    await read(/^Launcher 2\.0\.0 didn't install, so this is still v1\.0\.0\./);
    expect(await page.evaluate(() => localStorage.getItem("teko.updateContinue"))).toBeNull();
  });
});

describe("Play's offer of Steam", () => {
  const record = stateRecord();
  // Makes Steam available with an offer to show. The argument answers add-to-steam, so a test
  // decides whether adding succeeds or fails.
  const offered = (add?: () => unknown) => ({
    record,
    answers: {
      "steam-status": () => ({ available: true, offer: true, name: "Colosseum" }),
      "steam-offered": () => {},
      "add-to-steam": add,
      "launch-game": () => record,
    },
  });
  const playOffered = async () => {
    await read("Add to Steam");
    // The second press must not play behind the question.
    await shown.page.locator("#play-button").dblclick();
    await read("Play from Steam?");
  };

  test("waits until there is a game to play", async () => {
    const unbuilt = stateRecord({ binaryReady: false });
    const page = await open({ ...offered(), record: unbuilt });
    // The push gives the page a reason to draw again, so the hidden button and the 0 aren't just
    // read too early.
    await shown.push("app-update", unbuilt.appUpdate);
    expect([await page.isVisible("#add-to-steam"), count("steam-status")]).toEqual([false, 0]);
  });

  test("plays when it is put away, and isn't made again", async () => {
    const page = await open(offered());
    await playOffered();
    await page.keyboard.press("Escape");
    await asked("launch-game");
    await play();
    await asked("launch-game", 2);
    // Escape counts as an answer: the game starts, the offer is marked once, and the second Play
    // launches without the question.
    expect(count("steam-offered")).toBe(1);
  });

  test("adds and plays, with its message in view", async () => {
    await open(offered(() => ({ added: true, name: "Colosseum", artwork: 3, total: 5, reopened: true })));
    await playOffered();
    await press("Add to Steam & play");
    await asked("launch-game");
    await read(/with 3 of 5 artwork images \(SteamGridDB didn't send the rest\)\. Steam is opening again\.$/);
  });

  test("doesn't play after a failure", async () => {
    await open(offered(() => Promise.reject(new Error("Steam didn't close."))));
    await playOffered();
    await press("Add to Steam & play");
    await read("Steam didn't close.");
    // Both second requests come after the failure. Waiting for them first makes the 0 launches
    // below a real result and not one read too soon.
    await asked("steam-status", 2);
    await asked("state", 2);
    expect(count("launch-game")).toBe(0);
  });
});

test("the adapter's note offers what helps on each system", async () => {
  const locked = { present: true, readable: false, fix: "udev" };
  // The answers read this variable at each request, so changing it and pressing "Check again" is
  // like plugging in or setting up the adapter.
  let status: unknown = locked;
  const page = await open({
    answers: {
      "gc-adapter-status": () => status,
      "gc-adapter-allow": () => ({ ok: false, reason: "the password prompt was closed", status }),
    },
  });
  const buttons = () => expect.poll(() => page.locator("#gc-adapter button:visible").allTextContents());
  await page.locator("#settings-cog").click();
  await page.locator('[data-tab="controls"]').click();
  await buttons().toEqual(["Allow access", "Copy terminal command", "Check again"]);
  await press("Allow access");
  await read(/^Not changed: the password prompt was closed\. Copy the terminal command/);
  expect(await barriers(page, "#gc-adapter")).toEqual([]);

  // With the HidUsb driver the note offers Zadig; with WinUSB, further down, the adapter is ready
  // and no buttons remain.
  status = windowsStatus("HidUsb|OK");
  await press("Check again");
  await buttons().toEqual(["Get Zadig", "Check again"]);
  status = windowsStatus("WinUSB|OK");
  await press("Check again");
  await read(/^Plugged in and ready\./);
  await buttons().toEqual([]);
});

test("the top bar counts the players, and says when there is no Discord server to open", async () => {
  const page = await open({
    answers: { "open-discord": () => ({ empty: true, message: "There is none." }) },
  });
  // The count stays hidden until a first number is known, so no empty or zero count appears at the
  // start.
  expect(await page.isVisible("#online-count")).toBe(false);
  await shown.push("usage", { online: 1234, playing: 0 });
  await read("1,234 online");
  await press("Discord");
  // Having no server isn't a failure, so the message must come without the error style.
  await page.locator("#message:not(.error)").getByText("There is none.").waitFor();
});
