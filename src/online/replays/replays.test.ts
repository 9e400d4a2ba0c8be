/*
 * Tries the recorder, the reader, the folder and the session together on small made-up battles.
 * `fileText` writes a file with chosen changes and `replayIn` reads it, throwing the sentence of a
 * refusal, while `recorded` gives a recorder with one turn in it. The folder tests work in real
 * temporary folders, and the last test plays the game's part at the session's port.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { browse } from "../../../world/desktop/stray.ts";
import { connectGame } from "../../../world/port/battle-game.ts";
import { Recorder } from "./recorder.ts";
import { MAX_BYTES, parse, type Replay } from "./replay-file.ts";
import { importing, list, read, remove, save, setKept } from "./replay-folder.ts";
import { ReplaySession } from "./replay-session.ts";

const ORIGIN = { game: "xd", cross: false, build: "b", version: "v", launcher: "l", role: "host" } as const;
const ANN = { name: "Ann", party: [1, 4], look: { hero: "wes", colors: { nothing: "red" } } };
/**
 * A slash is allowed in a player's name, but not in the file name made from it. The unknown hero
 * costs the look, and the odd member is read as null.
 */
const BOB = { name: "B/ob", party: [7], members: [[8]], look: { hero: "nobody" } };
/**
 * Three acts of side 0 make 3 turns. Side 1 has acted once before its `irekae`, so its faint falls
 * in turn 1.
 */
const LINES = [
  [0, "act 1"],
  [1, "act 2 d=0123abcd"],
  [1, "irekae 1"],
  [0, "act 3"],
  [1, "act 0"],
  [0, "act 1"],
] as const;

/**
 * `start` and `game` change the single game; the rest goes on top, where a given `games` replaces
 * the whole list.
 */
function fileText({
  start = {},
  game = {},
  ...top
}: Record<string, unknown> & { start?: object; game?: object } = {}) {
  const games = [{ start: { seed: 5, players: [ANN, BOB], ...start }, lines: LINES, ...game }];
  return JSON.stringify({ format: 1, kind: "quarn-replay", games, ...top });
}

function replayIn(text: string): Replay {
  const replay = parse(text);
  if ("error" in replay) throw new Error(replay.error);
  return replay;
}

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "replays-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

function recorded(seed = 1): Recorder {
  const recorder = new Recorder(ORIGIN);
  recorder.start({ type: "start", key: "secret", side: 0, seed, players: [ANN, BOB] });
  recorder.line(1, 0, "act 1");
  return recorder;
}

test("only what is checked of a file goes on", () => {
  const [game] = replayIn(fileText({ start: { rules: { stage: 9 }, code: "KQ7M2D" } })).games;
  expect(game).toMatchObject({
    game: 1,
    turns: 3,
    faints: [{ turn: 1, side: 1 }],
    start: { rules: { stage: 0 } },
  });
  expect(game.start.players).toEqual([
    { name: "Ann", party: [1, 4], look: { hero: "wes", colors: {} } },
    { name: "B/ob", party: [7], members: [null] },
  ]);
});

// Some cases sit just past a limit: 10 games for 9, and a seed one above 0xffffffff. The long line
// has the right shape, so only its 3 + 239 × 2 = 481 characters can refuse it.
test.each([
  [{ kind: "other" }, "isn't a replay"],
  [{ format: 2 }, "newer launcher"],
  [{ games: Array(10).fill({}) }, "no battle in it"],
  [{ start: { seed: 2 ** 32 } }, "damaged"],
  [{ start: { players: [ANN, { name: "B\nleft", party: [1] }] } }, "damaged"],
  [{ start: { players: [ANN, { name: "B", party: [1, 2, 3, 4, 5, 6, 7] }] } }, "damaged"],
  [{ game: { lines: [[0, `act${" 1".repeat(239)}`]] } }, "damaged"],
  [{ game: { lines: [[0, "act 1\nquit"]] } }, "damaged"],
  [{ game: { lines: [[2, "act 1"]] } }, "damaged"],
])("%#: a wrong file gets its sentence", (changes, words) => {
  expect(() => replayIn(fileText(changes))).toThrow(words);
});

test("damaged files are refused with a sentence", async () => {
  const trial = {
    bytes: Buffer.from(fileText()),
    read: (bytes: Uint8Array) => replayIn(Buffer.from(bytes).toString()),
  };
  await standsDamage(
    trial,
    /^That (file isn't a replay|replay (is damaged|has no battle in it|was saved by))/,
  );
});

test("whatever a room sends, the recorder's file can be read", () => {
  const recorder = new Recorder(ORIGIN);
  const players = [
    { name: "", party: [] },
    { name: "A very long\nname indeed", party: [1] },
  ];
  // Games 10 to 12 come after the limit of 9 and are dropped. The padding is far above the 16,384
  // characters below which unchecked fields come along, so only checked ones remain.
  for (let game = 1; game <= 12; game++) {
    recorder.start({ game, seed: -1, players, padding: "x".repeat(500_000) });
    recorder.line(game, 0, "act 1");
    recorder.line(game, 0, `act${" 1".repeat(300)}`);
  }
  // Side 1's lines add no turns. One that is taken counts for 463 + 7 = 470 bytes, so the
  // 3,211,264 left for lines would be used up after some 6,800 of them, and the file stays within
  // what `read` accepts.
  for (let line = 0; line < 50_000; line++) recorder.line(1 + (line % 9), 1, `act${" 1".repeat(230)}`);
  expect(read(save(newFolder(), recorder)!)).toMatchObject({
    players: ["Trainer", "A very long name"],
    games: Array(9).fill({ turns: 1 }),
  });
});

test("a session writes one file, without its key, and the newest and the kept ones stay", () => {
  // Given in local time, as `fileName` uses it, so the expected names hold in any time zone.
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 14, 25, 1) });
  onTestFinished(() => void vi.useRealTimers());
  const folder = newFolder();
  expect(save(folder, new Recorder(ORIGIN))).toBeNull();
  const first = recorded();
  expect(JSON.stringify(first.replay())).not.toMatch(/secret|"side"/);
  const files = [save(folder, first)!, save(folder, recorded())!];
  expect(files.map((file) => basename(file))).toEqual([
    "2026-03-05 142501 Ann vs Bob.replay",
    "2026-03-05 142501 Ann vs Bob (2).replay",
  ]);
  setKept(folder, files[0]!, true);
  writeFileSync(join(folder, "broken.replay"), "{");
  vi.advanceTimersByTime(1000);
  first.end(1, { reason: "left" });
  save(folder, first);
  // Saving over an unreadable file leaves it kept, as only a clear `false` in it would say
  // otherwise.
  writeFileSync(files[0]!, "{");
  save(folder, first);
  // With room for one, the other unkept replay goes. The kept one doesn't count, and the broken
  // one is left alone.
  const newest = save(folder, recorded(), 1);
  expect(list(folder).filter((row) => !("error" in row))).toMatchObject([
    { file: newest, kept: false },
    { file: files[0], kept: true, result: { reason: "left", winner: null } },
  ]);
  expect(readdirSync(folder)).toContain("broken.replay");
  // The clock was ahead until now.
  vi.setSystemTime(new Date(2026, 1, 5));
  // The replays from March now lie in the future, so pruning puts them last and the new one stays,
  // though its date is older.
  const next = save(folder, recorded(), 1);
  expect(list(folder).flatMap((row) => ("error" in row || row.kept ? [] : row.file))).toEqual([next]);
});

test("a file from elsewhere joins once, and nothing outside the folder is touched", () => {
  const [folder, sent] = [newFolder(), join(newFolder(), "sent.replay")];
  // Spaces after the JSON fill the file to exactly the limit, which still passes.
  writeFileSync(sent, fileText().padEnd(MAX_BYTES));
  const importFile = importing(folder);
  const { file } = importFile(sent);
  setKept(folder, file, false);
  expect(importFile(sent)).toEqual({ file, added: false });
  expect(importing(folder)(file)).toEqual({ file, added: false });
  browse(folder);
  expect(list(folder)).toMatchObject([{ kept: true }]);
  // Another battle that went alike.
  writeFileSync(sent, fileText({ start: { seed: 6 } }));
  // Its turns and faints are the same, so only the comparison of the whole games, seed included,
  // tells it apart.
  const other = importFile(sent);
  expect([other.added, importFile(sent)]).toEqual([true, { ...other, added: false }]);
  // The path starts in the folder but leads out to a file that exists; it is refused because it's
  // resolved before its folder is compared.
  expect(() => remove(folder, join(folder, "..", basename(join(sent, "..")), "sent.replay"))).toThrow(
    "isn't in the",
  );
  writeFileSync(sent, fileText().padEnd(MAX_BYTES + 1));
  expect(() => importFile(sent)).toThrow("That file is too large to be a replay.");
});

test("a seek back starts the game again, a later seek replaces it, and a partway battle ends with its lines", async () => {
  const session = new ReplaySession(replayIn(fileText()), {
    features: { rules: true, picks: false, crossplay: false },
  });
  onTestFinished(() => session.close());
  const port = await session.attachGame();
  await session.again();
  const first = await connectGame(port);
  first.say("turn 2", "speed 15");
  await expect.poll(() => session.progress()).toMatchObject({ turn: 2, speed: 15 });
  session.setSpeed(25);
  // Not a number means turn 0, so the game must start again. The next seek, to 99, becomes 3: that
  // is past turn 2, yet it can't go to the old game, which has been told to quit.
  session.seek(Number.NaN);
  session.seek(99);
  expect(session.progress()).toMatchObject({ restarting: true, seekTo: 3, speed: 15 });
  await expect.poll(() => first.heard().at(-1)).toBe("quit");
  await first.quit();

  expect(await session.again()).toBe(true);
  const second = await connectGame(port);
  second.say("turn 3");
  // The file has no result for this game, so reaching turn 3 of 3 is answered with `left`.
  await expect.poll(() => second.heard().at(-1)).toBe("left");
  expect(second.heard().slice(0, 6)).toMatchObject({
    0: "replay 3",
    3: "seek 3",
    4: "speed 15",
    5: "from 0 act 1",
  });
  await second.quit();
  expect(await session.again()).toBe(false);
});
