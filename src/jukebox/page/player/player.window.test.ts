/*
 * Drives the Jukebox in a real page whose requests are answered by the tests, and checks what the
 * bar shows and which songs were asked for. `open` gives each test a window with default answers,
 * which the test may replace, and helpers to pick, press and read. Answers from `held` wait until
 * the test settles them, which lets a test choose the order in which slow songs, saves and
 * failures arrive. Playback runs in real time, so most expectations poll. The windows come from
 * one shared setup that is closed at the end.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { atRest } from "../../../../world/launcher.ts";
import { plugInController, unreachedControls } from "../../../../world/page/controller.ts";
import { barriers } from "../../../../world/page/page-checks.ts";
import { stateRecord } from "../../../../world/page/page-state.ts";
import { pageWindows } from "../../../../world/page/page-window.ts";
import type { GameId } from "../../../settings/games.ts";
import type { Track } from "../../tracks.ts";

/**
 * Some expectations wait for real playback: the next song is only asked for three seconds after
 * one starts, and some songs have to play to their end.
 */
const PATIENCE = { timeout: 20_000 };

let windows: Awaited<ReturnType<typeof pageWindows>>;
beforeAll(async () => {
  windows = await pageWindows();
});
afterAll(() => windows.close());

/**
 * The lengths lie around the 45 seconds from which a song starts with its head: "Long" just
 * reaches them, "Second" just doesn't. Only "Second" has a file that own music can replace. The
 * third name is markup, which has to show up as plain text.
 */
const TRACKS: Track[] = [
  { id: "1", sound: 1, name: "Long", seconds: 45 },
  { id: "2", sound: 2, name: "Second", seconds: 44, file: "second" },
  { id: "3", sound: 3, name: "<img src=x onerror=alert(1)>", seconds: 30 },
];
/**
 * A low rate keeps the songs small: 45 seconds are 135,000 samples.
 */
const RATE = 3000;

function rendered(id: unknown, most: unknown) {
  // A `most` of 0 or none gives the song's full length. The id counts from 1 and has to be one of
  // `TRACKS`, so tests with longer lists borrow the sound of song 2.
  const left = new Float32Array((Number(most) || TRACKS[Number(id) - 1]!.seconds) * RATE).map(
    (_, i) => 0.1 * Math.sin(i),
  );
  return { left, right: left, rate: RATE, loop: { start: 10, end: 20 }, beats: null };
}

/** A request that is answered when the test says so. */
function held<Answer>() {
  const waiting: { resolve(answer: Answer): void; reject(error: Error): void }[] = [];
  // Requests are kept in the order in which they were made. Answering one doesn't take it off the
  // list; a test that counts them has to shift it out.
  return { waiting, ask: () => new Promise<Answer>((resolve, reject) => waiting.push({ resolve, reject })) };
}

/**
 * The test's answers are spread last and so win over the defaults. The default favorites hold song
 * 99, which isn't among the tracks.
 */
async function open(answers: NonNullable<Parameters<typeof windows.open>[0]>["answers"] = {}) {
  const window = await windows.open({
    answers: {
      "jukebox-tracks": () => TRACKS,
      "jukebox-playlists": () => [{ id: "favorites", name: "Favorites", songs: ["99"] }],
      "jukebox-render": (id, _lane, most) => rendered(id, most),
      ...answers,
    },
  });
  await window.page.evaluate("localStorage.setItem('teko.jukebox.chamber', 'off')");
  // Runs after a failed test too. A fault in the page fails the test even if its own expectations
  // were met.
  onTestFinished(() => {
    expect(window.faults).toEqual([]);
    window.release();
  });
  const { page } = window;
  await page.locator("#nav-jukebox").click();
  return {
    ...window,
    pick: (name: string) => page.getByTitle(name, { exact: true }).click(),
    // Several buttons may share a name, and the last one in the page is pressed.
    press: (name: string) => page.getByRole("button", { name, exact: true }).last().click(),
    reads: (id: string, text: RegExp) =>
      expect.poll(() => page.locator(`#jukebox-${id}`).textContent(), PATIENCE).toMatch(text),
    // Each request as one line of id, lane and most seconds, such as "1 head 15"; a whole song has
    // 0 there.
    renders: () =>
      window.requests.filter(({ channel }) => channel === "jukebox-render").map(({ args }) => args.join(" ")),
  };
}

test("playlists that can't be read are told, and the songs are there", async () => {
  const { page } = await open({
    "jukebox-playlists": () => {
      throw new Error("They are kept in the file.");
    },
  });
  await page.getByRole("alert").getByText("They are kept in the file.").waitFor();
  // The songs come by a request of their own, so the failed playlists must not keep them away.
  await page.getByTitle("Second", { exact: true }).waitFor();
});

test("a long song starts from its head, the whole takes over, and the next is made ahead and crossed into", async () => {
  const whole = held<unknown>();
  // Only the whole song that is wanted now is held back. Heads and songs made ahead are answered
  // at once.
  const { page, pick, reads, renders } = await open({
    "jukebox-render": (id, lane, most) => (lane === "now" ? whole.ask() : rendered(id, most)),
  });
  await pick("Long");
  await reads("status", /^Playing$/);
  // Only 15 seconds have been made so far; the length comes from the track list.
  await reads("length", /0:45/);
  whole.waiting[0]!.resolve(rendered("1", 0));
  // The order matters: the whole song is asked for after its head has come, and the next song only
  // once this one has been playing for a while.
  await expect.poll(renders, PATIENCE).toEqual(["1 head 15", "1 now 0", "2 ahead 0"]);
  // 930 thousandths of 45 s is 41.85 s, shortly before the last 2.5 seconds in which the next song
  // is crossed into.
  await page.locator("#jukebox-seek").fill("930");
  await reads("name", /Second/);
  await reads("status", /^Playing$/);
  // The song made ahead is the one that plays; crossing into it doesn't ask for it again.
  expect(renders().filter((one) => one.startsWith("2"))).toHaveLength(1);
});

test("with Loop on a seek past the repeating part lands on its start, and the last song ends the music", async () => {
  const { page, pick, press, reads } = await open();
  await pick(TRACKS[2]!.name);
  // Paused, so the place stands still and can be read exactly.
  await press("Pause");
  await press("Loop");
  // 900 thousandths of 30 s is 27 s, past the loop's end at 20 s, so with Loop on it becomes the
  // loop's start at 10 s.
  await page.locator("#jukebox-seek").fill("900");
  await reads("place", /0:10/);
  await press("Loop");
  await page.locator("#jukebox-seek").fill("900");
  await reads("place", /0:27/);
  // Turning Loop on while the place is already past the repeating part has to move it back as
  // well.
  await press("Loop");
  await reads("place", /0:10/);
  await press("Loop");
  // Leaves 0.3 s to play after Resume. This is the last song, so nothing follows it, but Next goes
  // round to the first.
  await page.locator("#jukebox-seek").fill("990");
  await reads("status", /Paused/);
  await press("Resume");
  await reads("status", /Ready/);
  await press("Next song");
  await reads("name", /Long/);
});

test("a song that comes after another was picked is dropped, and one that fails leaves the music playing", async () => {
  const slow = held<unknown>();
  const { page, pick, reads } = await open({
    "jukebox-render": (id, _lane, most) => (id === "2" ? rendered(id, most) : slow.ask()),
  });
  await pick(TRACKS[2]!.name);
  await reads("status", /Preparing the song…/);
  await pick("Second");
  // "Second" is asked for only now, since one lane makes one song at a time. The late answer must
  // not start the song that was passed over.
  slow.waiting.shift()!.resolve(rendered("3", 0));
  await reads("status", /Playing/);
  await reads("length", /0:44/);
  await pick("Long");
  // A head that fails isn't told yet: the whole song is tried next, and only its failure becomes
  // the notice.
  for (const _ of ["its first seconds", "the whole song"]) {
    await expect.poll(() => slow.waiting.length).toBe(1);
    slow.waiting.shift()!.reject(new Error("That song is not on the disc."));
  }
  await reads("status", /^That song is not on the disc.$/);
  // Still the length of "Second", which goes on sounding under the notice.
  await reads("length", /0:44/);
  await page.getByRole("button", { name: "Pause" }).waitFor();
});

test("a double click starts a song once", async () => {
  const { page, renders } = await open();
  await page.getByTitle("Long", { exact: true }).dblclick();
  // Two starts would show as two requests for the head. Later requests are left out, as the next
  // song may be made ahead by then.
  await expect.poll(() => renders().slice(0, 2), PATIENCE).toEqual(["1 head 15", "1 now 0"]);
});

test("quick presses of Next each move on, and the songs passed over are never made", async () => {
  const slow = held<unknown>();
  const many = Array.from({ length: 8 }, (_, i) => ({
    ...TRACKS[1]!,
    id: `${i + 1}`,
    name: `Song ${i + 1}`,
  }));
  const { pick, press, reads, renders } = await open({
    "jukebox-tracks": () => many,
    "jukebox-render": slow.ask,
  });
  await pick("Song 1");
  for (let times = 0; times < 4; times++) await press("Next song");
  await reads("name", /^Song 5$/);
  slow.waiting[0]!.resolve(rendered("2", 0));
  // Songs 2 to 4 waited for the lane behind Song 1. When their turn came they were no longer
  // selected, so they were never asked for.
  await expect.poll(renders).toEqual(["1 now 0", "5 now 0"]);
  slow.waiting[1]!.resolve(rendered("2", 0));
  await reads("status", /^Playing$/);
  await reads("name", /^Song 5$/);
});

test("a song that was reached from another page is in sight on coming back", async () => {
  const many = Array.from({ length: 60 }, (_, i) => ({
    ...TRACKS[1]!,
    id: `${i + 1}`,
    name: `Song ${i + 1}`,
  }));
  const { page, pick, press } = await open({
    "jukebox-tracks": () => many,
    "jukebox-render": () => rendered("2", 0),
  });
  await pick("Song 1");
  await page.locator("#nav-play").click();
  // From the first song this goes round to the last, which is far down the list.
  await press("Previous song");
  await page.locator("#nav-jukebox").click();
  const seen = () =>
    page.getByTitle("Song 60").evaluate((song) => song.getBoundingClientRect().top < innerHeight);
  await expect.poll(seen, PATIENCE).toBe(true);
});

test("a jump made while only the first seconds are there is kept for the whole song", async () => {
  const whole = held<unknown>();
  const { page, pick, reads } = await open({
    "jukebox-render": (id, lane, most) => (lane === "now" ? whole.ask() : rendered(id, most)),
  });
  await pick("Long");
  await reads("status", /^Playing$/);
  // 667 thousandths of 45 s is 30 s, beyond the 15 seconds that are there. The bar shows the
  // wished place at once.
  await page.locator("#jukebox-seek").fill("667");
  await reads("place", /0:30/);
  whole.waiting[0]!.resolve(rendered("1", 0));
  // Later than 0:30, to show that the song plays on from the wished place and doesn't just keep
  // showing it.
  await reads("place", /0:3[1-4]/);
});

test("a jump past either end stays within the song, and outlives the first seconds", async () => {
  const whole = held<unknown>();
  // The head lasts only two seconds here, so it can run out before the whole song comes.
  const { page, pick, reads } = await open({
    "jukebox-render": (id, lane) => (lane === "now" ? whole.ask() : rendered(id, 2)),
  });
  await pick("Long");
  await reads("status", /^Playing$/);
  const bar = page.locator("#jukebox-seek");
  // Each press to the left stays at 0, so one to the right gives exactly 5 s. Without that limit
  // the presses would add up to less.
  for (const key of ["ArrowLeft", "ArrowLeft", "ArrowRight"]) await bar.press(key);
  await reads("place", /^0:05$/);
  await bar.fill("667");
  // The head is over and nothing sounds, yet the jump has to be remembered until the whole song
  // arrives.
  await reads("status", /^Ready$/);
  whole.waiting[0]!.resolve(rendered("1", 0));
  await reads("place", /0:3[0-4]/);
});

test("a sound effect starts at its own level while a song plays", async () => {
  const effect: Track = { id: "9", sound: 9, name: "Hit", seconds: 1, kind: "sfx", group: "Battle" };
  const { page, pick, press, reads } = await open({
    "jukebox-tracks": () => [...TRACKS, effect],
    "jukebox-render": (id) => (id === "9" ? { ...rendered("3", 1), loop: null } : rendered(id, 0)),
  });
  // Has to be in place before the first song starts. It notes how long each rise to full level
  // takes, counted from the last value that was set on any parameter, and still passes the calls
  // on.
  await page.evaluate(() => {
    const ramps: number[] = [];
    const { linearRampToValueAtTime: ramp, setValueAtTime: set } = AudioParam.prototype;
    let from = 0;
    AudioParam.prototype.setValueAtTime = function (value, time) {
      from = time;
      return set.call(this, value, time);
    };
    AudioParam.prototype.linearRampToValueAtTime = function (value, time) {
      if (value === 1) ramps.push(time - from);
      return ramp.call(this, value, time);
    };
    Object.assign(globalThis, { ramps });
  });
  await pick("Second");
  await reads("status", /^Playing$/);
  await page.getByRole("tab", { name: "Sound effects" }).click();
  await pick("Hit");
  await reads("name", /^Hit$/);
  // An effect comes in over 0.005 s. Crossed like a song of one second, it would take 0.2 s.
  await expect.poll(() => page.evaluate("ramps.at(-1)"), PATIENCE).toBeLessThan(0.01);
  await press("Stop");
});

test("an older answer to a save doesn't undo a newer star, and a failure is told", async () => {
  const saves = held<unknown>();
  const { page, press, reads } = await open({ "jukebox-playlists-save": saves.ask });
  await press("Favorite: Long");
  await press("Favorite: Second");
  // Both saves have to be under way before either is answered, or the first answer wouldn't be an
  // older one.
  await expect.poll(() => saves.waiting.length).toBe(2);
  // This answer doesn't know of the star on "Second", which has to stay although its own save then
  // fails.
  saves.waiting[0]!.resolve([{ id: "favorites", name: "Favorites", songs: ["99", "1"] }]);
  saves.waiting[1]!.reject(new Error("The drive is full."));
  await page.getByText("The playlists could not be saved: The drive is full.").waitFor();
  await page.getByRole("tab", { name: "Favorites" }).click();
  // Song 99 counts among the three, though it isn't on this disc.
  await reads("favorites-count", /2 of 3 on this disc/);
  expect(await page.getByRole("button", { name: "A song this disc does not have" }).isDisabled()).toBe(true);
});

test("a star can be set though the saved ones can't be read", async () => {
  const saved: unknown[] = [];
  const { page, press } = await open({
    "jukebox-playlists": () => Promise.reject(new Error("Your playlists couldn't be read.")),
    "jukebox-playlists-save": (list) => {
      saved.push(list);
      return list;
    },
  });
  await page.getByText("Your playlists couldn't be read.").waitFor();
  await press("Favorite: Long");
  // The list begins empty, as the saved one couldn't be read, and so holds the new star alone.
  await expect.poll(() => saved).toEqual([[{ id: "favorites", name: "Favorites", songs: ["1"] }]]);
});

test("a star that couldn't be saved is saved later for its own game, though the other's stars changed meanwhile", async () => {
  let [fails, chosen] = [true, "colosseum" as GameId];
  const saved: unknown[] = [];
  const { page, press, push } = await open({
    // A function, so that each request for the state gets the game that is chosen at that moment.
    state: () => stateRecord({ chosen }),
    "jukebox-playlists-save": (list, game) => {
      if (fails) throw new Error("The drive is full.");
      saved.push([list, game]);
      return list;
    },
  });
  const choose = async (game: GameId) => {
    await page.locator("#nav-play").click();
    chosen = game;
    await push("settings-changed", undefined);
    // Without this wait the Jukebox could be opened while the page still holds the earlier game.
    await page.locator(`#choose-${game}[aria-pressed=true]`).waitFor();
    await page.locator("#nav-jukebox").click();
  };
  await press("Favorite: Long");
  await page.getByText("The playlists could not be saved: The drive is full.").waitFor();
  await choose("xd");
  await choose("colosseum");
  // Never saved, but the star is still shown when its game comes back.
  await page.locator("[aria-label='Favorite: Long'][aria-pressed=true]").first().waitFor();
  await choose("xd");
  fails = false;
  await press("Favorite: Second");
  const favorites = (song: string) => [{ id: "favorites", name: "Favorites", songs: ["99", song] }];
  // The one new star sends two saves: first the one that was left over, under its own game, then
  // the new one.
  await expect
    .poll(() => saved)
    .toEqual([
      [favorites("1"), "colosseum"],
      [favorites("2"), "xd"],
    ]);
});

test("a star that couldn't be saved doesn't undo what the Jukebox's own window saves", async () => {
  let fails = true;
  const saved: unknown[] = [];
  const { page, press, push } = await open({
    "jukebox-playlists-save": (list) => {
      if (fails) throw new Error("The drive is full.");
      saved.push(list);
      return list;
    },
  });
  await press("Favorite: Long");
  await page.getByText("The playlists could not be saved: The drive is full.").waitFor();
  await push("jukebox-window", { open: true, handoff: null });
  await page.getByText("The Jukebox is open in its own window").waitFor();
  fails = false;
  // The page going away is a last occasion to save what is left over; here nothing may be sent.
  await page.evaluate("dispatchEvent(new Event('pagehide'))");
  // A round trip after the event, so that a save sent by it would have been noted before the
  // check.
  await page.evaluate("teko.state()");
  expect(saved).toEqual([]);
});

test("a list that can't be read says why, and is asked for again", async () => {
  let fails = true;
  const { page } = await open({
    "jukebox-tracks": () => (fails ? Promise.reject(new Error("The game disc has no song list.")) : TRACKS),
  });
  await page.getByText("The game disc has no song list.").waitFor();
  fails = false;
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByTitle("Long").waitFor();
  // No track is a sound effect, so there is no tab for them.
  expect(await page.getByRole("tab").allTextContents()).toEqual(["Music", "Favorites"]);
});

test("music that was put into the folder or taken out by hand is shown on coming back", async () => {
  let files: Record<string, string> = {};
  const { page, pick, reads } = await open({
    "soundtrack-state": () => ({ folder: "", files, playing: false }),
  });
  await pick("Second");
  await reads("status", /^Playing$/);
  // The key is the track's `file`, not its id.
  files = { second: "second.ogg" };
  // Stands for the player coming back to the window, upon which the folder's state is asked for
  // again.
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await reads("status", /^Playing · Yours in the game$/);
  files = {};
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await reads("status", /^Playing$/);
});

test("nothing in the cards, the rows or the favourites bars anybody", async () => {
  const { page, pick, press, reads } = await open({
    "soundtrack-state": () => ({ folder: "", files: { second: "second.wav" }, playing: false }),
  });
  await press("Favorite: Second");
  await pick("Second");
  await press("Pause");
  await reads("status", /^Paused · Yours in the game$/);
  for (const show of ["List", "Grid", "Favorites"]) {
    await page.locator(`#page-jukebox :is([aria-label="${show}"], [role="tab"]:text-is("${show}"))`).click();
    await atRest(page);
    // Checked once in each view, as each draws its songs differently.
    expect(await barriers(page)).toEqual([]);
  }
});

test("a controller plays, pauses and seeks a song, and goes in and out of the chamber", async () => {
  const many = Array.from({ length: 12 }, (_, i) => ({ ...TRACKS[1]!, id: `${i + 1}`, name: `Song ${i}` }));
  const { page, reads } = await open({
    "jukebox-tracks": () => many,
    "jukebox-render": () => rendered("2", 0),
    "jukebox-ludicolo-model": () => new Promise(() => {}),
  });
  await page.evaluate("localStorage.setItem('teko.jukebox.chamber.quality', '0')");
  await page.getByTitle("Song 0").focus();
  const pad = await plugInController(page);
  const focused = (selector: string) => page.locator(`${selector}:focus`).count();
  await pad("confirm");
  await reads("status", /^Playing$/);
  await page.locator("#jukebox-play").focus();
  await pad("confirm");
  await reads("status", /^Paused$/);
  // The song is paused, so only the two presses that follow move the place.
  await page.locator("#jukebox-seek").fill("0");
  await pad("right", "right");
  await reads("place", /0:03/);
  expect(await unreachedControls(page, "body")).toEqual([]);

  for (const [from, direction] of [
    [".song:nth-child(n + 7) .song-star", "down"],
    ["#status button:visible", "up"],
  ] as const) {
    // Every control in these places has to lead into the bar with a single press, not just the one
    // nearest to it.
    for (const control of await page.locator(from).all()) {
      await control.focus();
      await pad(direction);
      expect(await focused("#jukebox-bar *")).toBe(1);
    }
  }

  await page.locator("#jukebox-chamber-switch").focus();
  await pad("confirm", "right", "confirm");
  expect(await focused("#jukebox-show-overlay")).toBe(1);
  // Escape closes what is in front first, as B does.
  await page.locator("#report-dialog").evaluate((dialog: HTMLDialogElement) => dialog.showModal());
  // The dialog lies over the open overlay, and one press may close only the dialog.
  await page.keyboard.press("Escape");
  expect(await page.locator("#report-dialog").isVisible()).toBe(false);
  expect(await page.locator("#jukebox-show-overlay").isVisible()).toBe(true);
  // The first press only moves to the button that hides the overlay; it takes a second one to
  // leave the page.
  await pad("back");
  expect(await focused("#jukebox-hide-overlay")).toBe(1);
  await pad("back");
  expect(await page.locator("#page-jukebox").isVisible()).toBe(false);
});
