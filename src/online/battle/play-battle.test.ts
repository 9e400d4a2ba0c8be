/*
 * Checks what the shared `current` record shows while battles are played, followed and left. The
 * first two tests run `playBattle` for each entry of `GAMES`, and the others emit a game's end on
 * a session straight away, with no room or game running. `current` belongs to the module, so a
 * battle has to be ended before the next test, either by `playBattle` finishing or by `leaveRoom`.
 */
import { afterEach, expect, test, vi } from "vitest";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { openFrame } from "../../../world/servers/rooms/frame.ts";
import { config } from "../../main/preferences.ts";
import { exclusive } from "../../main/tasks/tasks.ts";
import { normalize } from "../../rules/formats.ts";
import { beginBattle, current } from "./battle-record.ts";
import { watchSession } from "./follow-session.ts";
import { leaveRoom, playBattle } from "./play-battle.ts";
import { PlayerSession } from "./player-session.ts";
import type { Session } from "./session.ts";

afterEach(() => vi.unstubAllEnvs());

const features = { rules: true, picks: false, crossplay: false };

test.each(GAMES)(
  "%s battles in the version that its room was told of, also when another is built meanwhile",
  async (game) => {
    const place = installedGames();
    for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
    place.open(game);
    place.tell("exit 0");
    // True once and then false, so the loop in `playBattle` goes round a single time.
    const again = vi.fn(async () => false).mockResolvedValueOnce(true);
    // With a game still needed, a failed run is not passed over but ends up in `current.result`,
    // which the test expects to be null.
    const needsGame = async () => true;
    const session = { attachGame: async () => 1, again, needsGame, looks: [], battleRules: {}, close() {} };
    const playing = playBattle(beginBattle({ role: "host", code: null }), session as unknown as Session);
    // `playBattle` has read `config.repo` before its first wait, so this change comes too late to
    // move the battle to another place.
    config.repo = place.home;
    await playing;
    expect(current.result).toBeNull();
    place.remove();
  },
);

test.each(GAMES)(
  "a set of %s outlives a game that fails as it closes, and another task as the next game is due",
  async (game) => {
    const place = installedGames();
    const room = await openFrame();
    vi.stubEnv("TEKO_TELEMETRY_URL", room.url);
    for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
    place.open(game);
    const hello = { name: "Ann", build: "1", version: "1", launcher: "1", party: [1, 4, 7] };
    const start = { type: "start", game: 1, side: 1, key: "k", bestOf: 3, players: [hello, hello] };
    // Replaced once the session connects, so that the test can speak as the room later on.
    let say = (_message: object): void => {};
    room.socket(/./, (peer) => {
      say = peer.send;
      // `join` waits for a preview or a start, so the hello has to be answered.
      peer.onMessage = ({ type }) => type === "hello" && say(start);
    });
    const session = new PlayerSession({ rules: normalize({}), features });
    const battle = beginBattle({ role: "joiner", code: null, session });
    watchSession(battle, session);
    await session.join("KQ7M2D", hello);

    // The battle ends with side 1, this player, as winner, and only then does the game exit with a
    // failure. That must not end the set.
    const lastWords = ["battle end 1", "wait 100", "exit 3"];
    place.tell(...lastWords);
    const playing = playBattle(battle, session);
    // `playing` must be false too: the first run has to be over before another task can take its
    // turn.
    await expect.poll(() => [battle.status, battle.playing], { timeout: 10_000 }).toEqual(["between", false]);
    let close = (): void => {};
    // Stays under way until `close` is called, which keeps `mayPlay` waiting in its loop.
    const dialog = exclusive(
      "other",
      "Import Dolphin save",
      () => new Promise<void>((done) => (close = done)),
    );
    // The game number has to rise, or the session takes the message for a repeat and ignores it.
    say({ ...start, game: 2, wins: [0, 1] });
    await expect.poll(() => battle.taskFirst).toBe(true);
    place.tell(...lastWords);
    close();
    await dialog;
    // With [0, 1] before it, this win decides the set, so the status is "ended" before the room
    // has sent its word on the set.
    await expect.poll(() => battle.status, { timeout: 10_000 }).toBe("ended");
    expect([battle.taskFirst, current.result?.message]).toEqual([false, "You won game 2!"]);
    // The set's result replaces that of game 2, with this player's wins put first.
    say({ type: "set", wins: [0, 2] });
    await playing;
    expect(current.result?.message).toBe("You won the set 2–0!");
    await room.close();
    place.remove();
  },
);

test("the game that decides a set promises no next one", () => {
  const session = new PlayerSession({ rules: normalize({}), features });
  const battle = beginBattle({
    role: "joiner",
    code: null,
    session,
    bestOf: 3,
    game: 3,
    wins: [1, 1],
    side: 1,
  });
  watchSession(battle, session);
  // At 1–1 in a best of three either win decides. Winner 0 is the other side here, hence the loss
  // without a next game.
  session.emit("end", { reason: "over", winner: 0 });
  expect([battle.status, current.result?.message]).toEqual(["ended", "You lost game 3."]);
  leaveRoom();
});

test("whoever leaves a set between its games is promised no next one", () => {
  const session = new PlayerSession({ rules: normalize({}), features });
  watchSession(beginBattle({ role: "host", code: null, session, bestOf: 3, game: 1, side: 0 }), session);
  // One win of three leaves the set open, so the status becomes "between" and the message promises
  // a next game.
  session.emit("end", { reason: "over", winner: 0 });
  expect(current.result?.message).toContain("The next game starts");
  // Leaving in that state clears the result along with the battle, while a result from an ended
  // battle would stay.
  leaveRoom();
  expect(current).toEqual({ battle: null, result: null });
});
