/*
 * Tests how a launcher takes over a game that an earlier one left running, from the note on the
 * drive to the backup once the game has ended. leftRunning spawns an installed game as a real
 * process and makes its note look like another launcher's. openAdoptLink then listens, and the
 * outcome is read from the shared running state, the log, the broadcast events and the note. That
 * state lives in modules, so it is put back around each test, and what happens in the game's
 * process or in the background is awaited with eventually.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { standAlone, withAdditions } from "../../world/alone.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { xdSave } from "../../world/saves/saves.ts";
import { eventually } from "../../world/test-time.ts";
import { sendEventsTo } from "../main/events.ts";
import { activityLog } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { slots } from "../main/tasks/task-slots.ts";
import { GameLink } from "../port/running/game-link.ts";
import {
  forgetGameRunning,
  forgetHeldAnswer,
  type GameNote,
  gameProcessAlive,
  heldGame,
  linkFile,
  noteGameRunning,
  stopNotedGame,
} from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { presenceOf, refuseBesideGameFromBefore } from "../saves/presence.ts";
import { binaryPath } from "../settings/game-paths.ts";
import type { GameId } from "../settings/games.ts";
import { backUpAfterPlay, closeAdoptLink, gameLeftRunning, openAdoptLink } from "./adoption.ts";
import { gameSettingsFile } from "./game-settings.ts";
import { closeStoryLink, wireStoryLive } from "./story-link.ts";

let place: ReturnType<typeof installedGames>;
/**
 * Each broadcast as a pair of name and payload; the payload is undefined where none was given.
 */
let events: unknown[][];
let games: ChildProcess[];

beforeEach(() => {
  place = installedGames();
  place.open();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  events = [];
  games = [];
  sendEventsTo((event, payload) => void events.push([event, payload]));
  forgetHeldAnswer();
});
afterEach(() => {
  slots.active = null;
  // Ahead of the kills: once the link is given up, the end of a game no longer leads to a log
  // line, a new listener or a backup that would reach into the next test.
  closeAdoptLink();
  standAlone();
  for (const game of games) game.kill("SIGKILL");
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  place.remove();
});

const noteFile = () => join(place.data, "game-running.json");
const logged = () => activityLog.snapshot().map(({ text }) => text);

/** A game that a launcher started before it closed. */
async function leftRunning(game: GameId, own = {}): Promise<ChildProcess> {
  const program = binaryPath(place.checkouts[game], "linux", game);
  // What a test passes as own comes last and so replaces the entries before it, TEKO_LINK_FILE
  // among them.
  const env = { ...process.env, ...place.env, TEKO_LINK_FILE: linkFile(), ...own };
  const child = spawn(program, ["disc.iso"], { env, stdio: "ignore", detached: true });
  games.push(child);
  // This rejects if the child emits an error, so a program that can't start fails here and not
  // later as a note without a process id.
  await once(child, "spawn");
  noteGameRunning(game, child.pid as number, program);
  const note = JSON.parse(readFileSync(noteFile(), "utf8"));
  // The note has to name another launcher than this process, since one with this process's own id
  // doesn't count as a game from before.
  writeFileSync(noteFile(), JSON.stringify({ ...note, launcher: 1 }));
  return child;
}

test("a game left running is held, linked again, kept through a lost connection, and backed up at its end", async () => {
  const syncTrades = vi.fn();
  withAdditions({ syncTrades });
  const game = await leftRunning("xd");
  expect(heldGame()).toEqual({ game: "xd", pid: game.pid });
  // Nothing listens yet: the note and the living process are enough to hold XD's save, and
  // Colosseum's isn't touched by it.
  expect([presenceOf("xd"), presenceOf("colosseum")]).toEqual(["held", "closed"]);
  const refusal =
    "XD is still running from before (it was open when the launcher closed). Close it first, then play.";
  expect(refuseBesideGameFromBefore).toThrow(refusal);

  await openAdoptLink();
  // The text stops within the list of the game's capabilities, so it is matched as a part of the
  // log line.
  const adopted =
    "XD was already running (it was open when the launcher closed): it's linked to the launcher again, and trades go through the game (world.1";
  await eventually(() => expect(logged()).toContainEqual(expect.stringContaining(adopted)));
  // Once adopted, the game is the running story and no longer a held one. Playing beside it is
  // refused all the same.
  expect([running.storyGame, heldGame(), presenceOf("xd")]).toEqual(["xd", null, "unloaded"]);
  expect(events).toContainEqual(["pokemon-changed", "xd"]);
  expect(refuseBesideGameFromBefore).toThrow(refusal);

  // What is changed in it shows in the launcher at once, before the player changes it there.
  mkdirSync(dirname(gameSettingsFile()), { recursive: true });
  // The game's file has the volume as text, and the launcher's settings get it as a number.
  writeFileSync(gameSettingsFile(), '{"volumeMusic": "60"}');
  await eventually(() => expect(config.settings.volumeMusic).toBe(60));

  // The connection breaks, not the game: its card stays guarded, and it comes back.
  const links = () => logged().filter((line) => line.startsWith(adopted)).length;
  const link = running.adoptLink as GameLink;
  // Only the connection goes; the process lives on, so waitForEnd keeps looping and the same link
  // keeps listening.
  link.socket?.destroy();
  // The handler from adopt was added before this one and runs first. It clears the running story
  // before its first wait, so the next line can check without eventually.
  await once(link, "close");
  expect([running.storyGame, presenceOf("xd")]).toEqual([null, "held"]);
  // The second hello goes through adopt again and logs the same line, which makes two. waitForEnd
  // sees that the game is adopted and returns without touching the note.
  await eventually(() => expect(links()).toBe(2));
  expect([running.storyGame, existsSync(noteFile())]).toEqual(["xd", true]);

  // Colosseum is chosen, but it is XD's card that the game saved on. Backups wait for a build's end.
  slots.active = { kind: "build", label: "Build", detail: "", percent: null, startedAt: 0, child: null };
  const save = join(place.home, "new.dat");
  writeFileSync(save, xdSave({ trainer: "LATER" }));
  place.tell(`save ${save}`, "exit 0");
  await eventually(() => expect(logged()).toContain("XD closed (the game that was running from before)."));
  // A port above 0 shows that a new link is listening for the next game already, while the backup
  // is still to come.
  await eventually(() => expect(running.adoptLink?.port).toBeGreaterThan(0));
  expect([existsSync(noteFile()), running.storyGame, heldGame()]).toEqual([false, null, null]);
  // waitForEnd is held up in programEnded as long as the build has the slot. Freeing the slot lets
  // the backup begin.
  expect(listBackups()).toEqual([]);
  slots.active = null;
  await eventually(() => expect(listBackups()).toHaveLength(1));
  expect(listBackups()[0]).toMatchObject({ reason: "after-play", source: join(place.cards.xd, "card-a") });
  await eventually(() => expect(syncTrades).toHaveBeenCalledOnce());
});

test("a game that never links is stopped, no program that has its process id since, and its card is backed up", async () => {
  const game = await leftRunning("colosseum", { TEKO_LINK_FILE: "" });
  // The note already names a living game, so waitForEnd starts right away, without a hello or a
  // lost connection before it.
  await openAdoptLink();
  await eventually(() => expect(presenceOf("colosseum")).toBe("held"));
  // It can be stopped because the note names this game, which gives the process to end.
  expect(gameLeftRunning()).toMatchObject({ label: "Play Pokémon Colosseum", canStop: true });
  // The process list names another program under the id, so nothing is stopped and the answer is
  // false. The next call goes by the real process.
  expect(await stopNotedGame("win32", async () => '"node.exe","4242"\r\n')).toBe(false);
  expect(await stopNotedGame()).toBe(true);
  await once(game, "exit");
  await eventually(() => expect(listBackups()).toMatchObject([{ reason: "after-play" }]));
  // No task ends with an adopted game, so this event is what makes the page ask for the state
  // again.
  expect(events).toContainEqual(["settings-changed", undefined]);
  expect([gameLeftRunning(), presenceOf("colosseum")]).toEqual([null, "closed"]);
});

test("a save that can't be backed up after a play is told on the page, with the folder that is in the way", async () => {
  // A file stands where the backup folder belongs, so the backup fails. backUpAfterPlay must still
  // resolve, and tell of it by an event.
  writeFileSync(backupRoot(), "in the way");
  await backUpAfterPlay("colosseum");
  const why = expect.stringMatching(
    /^Your save couldn't be backed up after playing\. .*Teko Launcher Backups/,
  );
  expect(events.at(-1)).toEqual(["backup-failed", why]);
});

test("a game that the launcher doesn't know is let go, and the next one finds a fresh link", async () => {
  await openAdoptLink();
  const first = running.adoptLink;
  const { connect } = await import("node:net");
  const socket = connect(first?.port ?? 0, "127.0.0.1");
  // The launcher drops this connection, and a socket error without a listener would be thrown and
  // fail the test.
  socket.on("error", () => {});
  // The token is the right one, but the name is none of the known games. adopt then closes the
  // link and opens another.
  socket.write(`hello link=1 token=${first?.token} game=gale\n`);
  // Two waits, because adoptLink is null in between: it is cleared at once, and set again only
  // when the new link listens.
  await eventually(() => expect(running.adoptLink).not.toBe(first));
  await eventually(() => expect(running.adoptLink).toBeTruthy());
  expect(logged()).toContain("Launcher link: a game linked while another plays: let go.");
  // The file must name the new port and token, or the next game would try the link that is closed.
  expect(readFileSync(linkFile(), "utf8")).toBe(`${running.adoptLink?.port}:${running.adoptLink?.token}\n`);
  expect(running.storyGame).toBe(null);
});

test("settings changed in a game that outlived its launcher are the player's from the next start on", async () => {
  mkdirSync(dirname(gameSettingsFile()), { recursive: true });
  writeFileSync(gameSettingsFile(), '{"volumeMusic": "60"}');
  // No game runs here. The settings are taken over before listening starts, so they don't depend
  // on a hello.
  await openAdoptLink();
  expect(config.settings.volumeMusic).toBe(60);
});

test("nobody listens while a story starts, and one end of listening wins over its start", async () => {
  running.onCard = "xd";
  await openAdoptLink();
  expect(running.adoptLink).toBe(null);
  running.onCard = null;
  // Not awaited, so the link is still starting when closeAdoptLink runs. That finds no link to
  // close but raises the epoch, and the listener closes itself when it sees the change.
  const opening = openAdoptLink();
  closeAdoptLink();
  await opening;
  expect(running.adoptLink).toBe(null);
});

test("the page hears of the running game's save at most four times a second", () => {
  const link = new GameLink();
  wireStoryLive(link, "colosseum");
  const change = () =>
    link.emit("message:live", { verb: "live", fields: new Map(), line: "", data: Buffer.alloc(0) });
  vi.useFakeTimers();
  events.length = 0;
  change();
  vi.advanceTimersByTime(100);
  change();
  vi.advanceTimersByTime(149);
  // The changes came at 0 and 100 ms. At 249 ms nothing has been told, and by 749 ms both have
  // gone out as one event.
  expect(events).toEqual([]);
  vi.advanceTimersByTime(500);
  expect(events).toEqual([["pokemon-changed", "colosseum"]]);
  closeStoryLink(link);
});

test("a process is the game by its program, also one replaced on the drive since", async () => {
  const game = await leftRunning("colosseum");
  const note = JSON.parse(readFileSync(noteFile(), "utf8")) as GameNote;
  await eventually(() => expect(gameProcessAlive(note)).toBe(true));
  const program = binaryPath(place.checkouts.colosseum, "linux");
  writeFileSync(`${program}.new`, "");
  // The running process stays on the old file, which has lost its name to the new one. It must
  // still count as the game.
  renameSync(`${program}.new`, program);
  expect(gameProcessAlive(note)).toBe(true);
  // This process is alive, but it runs another program.
  expect(gameProcessAlive({ ...note, pid: process.pid })).toBe(false);
  // EPERM means that the process exists but may not be signalled by this user, so it isn't taken
  // for the game.
  const others = vi.spyOn(process, "kill").mockImplementation(() => {
    throw Object.assign(new Error("kill EPERM"), { code: "EPERM" });
  });
  expect(gameProcessAlive(note)).toBe(false);
  others.mockRestore();
  game.kill("SIGKILL");
  await once(game, "exit");
  expect(gameProcessAlive(note)).toBe(false);
});

test("Windows names the program only after a while", async () => {
  // The id is this process's own, so the process exists throughout and only the listed name
  // decides.
  const note: GameNote = { game: "xd", pid: process.pid, exe: "xd.exe", launcher: 1, at: Date.now() };
  const windows = (answer: string | Error) => ({
    platform: "win32",
    list: async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  const settled = () => new Promise((done) => setTimeout(done));
  // Puts the clock 11 seconds ahead and holds it there, which is long enough for a kept answer to
  // be asked for anew.
  const later = () => vi.spyOn(performance, "now").mockReturnValue(performance.now() + 11_000);
  const other = windows('"node.exe","4242","Console","1","35,124 K"\r\n');
  // The call can't wait for the list, so it says yes until the list has come. When that names
  // another program the answer turns, and the page is told.
  expect(gameProcessAlive(note, other)).toBe(true);
  await settled();
  expect(gameProcessAlive(note, other)).toBe(false);
  expect(events).toEqual([["pokemon-changed", "xd"]]);
  // Upper and lower case don't matter in the name, and a list that fails leaves the game standing:
  // only another program's name lets it go.
  for (const [exe, answer] of [
    ["XD2.exe", '\r\n"xd2.exe","4242"\r\n'],
    ["xd3.exe", new Error("timed out")],
  ] as const) {
    const same = { ...note, exe };
    gameProcessAlive(same, windows(answer));
    await settled();
    expect(gameProcessAlive(same, windows(answer))).toBe(true);
    // The game has ended, and its process id is another program's.
    const clock = later();
    // This call asks again but still gives the old answer; the new one counts from the next call
    // on.
    expect(gameProcessAlive(same, other)).toBe(true);
    await settled();
    expect(gameProcessAlive(same, other)).toBe(false);
    clock.mockRestore();
  }
});

test("a Mac names it too, by its path, whatever the clock was set to since", async () => {
  // The note's time lies a minute ahead, as when the clock was set back after the game began.
  const note = { game: "xd", pid: process.pid, exe: "xd4", launcher: 1, at: Date.now() + 60_000 } as const;
  // The path has spaces and an accented letter, and the program is told by its last part: xd4
  // matches, xd5 doesn't.
  const mac = { platform: "darwin", list: async () => "/Users/Ren\u00e9/My Games/xd/build/xd4\n" };
  for (const [exe, isGame] of [
    ["xd4", true],
    ["xd5", false],
  ] as const) {
    expect(gameProcessAlive({ ...note, exe }, mac)).toBe(true);
    await new Promise((done) => setTimeout(done));
    expect(gameProcessAlive({ ...note, exe }, mac)).toBe(isGame);
  }
});

test("a note that no longer tells anything is removed, one that can't be read is left", async () => {
  const game = await leftRunning("colosseum");
  const note = JSON.parse(readFileSync(noteFile(), "utf8"));
  const ask = (text: string) => {
    writeFileSync(noteFile(), text);
    // heldGame may keep its answer, so it has to be dropped before the new note can count.
    forgetHeldAnswer();
    return [heldGame()?.pid ?? null, existsSync(noteFile())];
  };
  await eventually(() => expect(ask(JSON.stringify(note))).toEqual([game.pid, true]));
  const day = 24 * 60 * 60 * 1000;
  // Each of these spoils a good note in one way: this launcher's own id, an age of 3.1 days, an id
  // that is text, and the id 0, which for a signal means the sender's own process group.
  for (const stale of [{ launcher: process.pid }, { at: Date.now() - 3.1 * day }, { pid: "7" }, { pid: 0 }]) {
    expect(ask(JSON.stringify({ ...note, ...stale }))).toEqual([null, false]);
  }
  expect(ask('{"game": "xd"')).toEqual([null, true]);
  writeFileSync(noteFile(), JSON.stringify(note));
  // Given a process id, this removes the note only if it is about that process. Here it is about
  // the game, and so it stays.
  forgetGameRunning(process.pid);
  expect(existsSync(noteFile())).toBe(true);
});
