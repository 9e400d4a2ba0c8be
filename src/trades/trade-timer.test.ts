/*
 * Checks by which way each kind of trade reaches a save, and how often the timer asks the
 * Shadowtrade pool. The tests share one set of installed games and run in order against it: the
 * first leaves XD with an older build, and the last builds up its own state from no offer to an
 * offer to a running game. A test that needs a running game starts one with playing(), which is
 * undone when that test ends.
 */
import { writeFileSync } from "node:fs";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { firstCard, runningStory } from "../../world/saves/running.ts";
import { eventually } from "../../world/test-time.ts";
import { boxed, withRoomServer } from "../../world/trading/trade-tests.ts";
import { attempt } from "../main/files/files.ts";
import { running } from "../port/running/running.ts";
import { CANCEL_WAIT_MS, COMMAND_TIMEOUT_MS } from "../saves/access/live-access.ts";
import { storySave } from "../saves/access/live-game.ts";
import { binaryPath } from "../settings/game-paths.ts";
import { LOCAL_TRADE, reachSave, SHADOWTRADE, TRADE, tradeReceiver } from "./trade-access.ts";
import { startShadowtrade } from "./trade-timer.ts";
import { desk } from "./trades.ts";

const server = withRoomServer();
let place: ReturnType<typeof installedGames>;

beforeAll(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  place.open("colosseum", { settings: { generationPokemon: ["6"], battleRules: 4 } });
  place.save(firstCard(place, "colosseum"), "colosseum", {
    boxes: { 0: [{ species: 153, shadow: { id: 2 } }] },
  });
});
afterAll(() => place.remove());
// Also after a test that failed while its timers were fake, which would leave the next one waiting
// for a clock that stands still.
afterEach(() => void vi.useRealTimers());

/**
 * Starts the story game and links it as the launcher's running one. Both links are cleared before
 * it stops, so that the next test finds the game closed.
 */
async function playing(env = {}) {
  const story = await runningStory(place, "colosseum", env);
  running.storyGame = "colosseum";
  storySave.live = story.live;
  onTestFinished(async () => {
    running.storyGame = null;
    storySave.live = null;
    await story.stop();
  });
  return story;
}

/**
 * The mode for Shadowtrade, online and local trades, in that order; undefined where the save can't
 * be reached.
 */
const ways = (game: "colosseum" | "xd") =>
  [SHADOWTRADE, TRADE, LOCAL_TRADE].map((purpose) => attempt(() => reachSave(game, purpose))?.mode);

test("a closed game is reached on its card, Shadowtrade only by a build that takes it", () => {
  expect([ways("colosseum"), ways("xd")]).toEqual([
    ["card", "card", "card"],
    ["card", "card", undefined],
  ]);
  expect(() => reachSave("xd", LOCAL_TRADE)).toThrow("There's no XD save yet");
  // Only Shadowtrade is lost by this: the online trade still reaches the card, and the local one
  // was already refused for want of a save.
  writeFileSync(binaryPath(place.checkouts.xd, "linux", "xd"), "an older build");
  expect(ways("xd")).toEqual([undefined, "card", undefined]);
  expect(tradeReceiver("xd")).toMatchObject({
    laterPokemon: false,
    laterMoves: true,
    laterItems: true,
    gen6Moves: true,
    gen6Items: false,
  });
});

test("a running game is reached through itself or not at all", async () => {
  await playing();
  const after = (line: string, wanted: unknown[]) => {
    place.tell(line);
    // The game's new picture comes some time after the line is told, so the modes are asked for
    // until they fit.
    return eventually(() => expect(ways("colosseum")).toEqual(wanted));
  };
  await after("entries 1", [undefined, "live", "live"]);
  await after("title", [undefined, undefined, undefined]);
  await expect(desk().online.open("colosseum", null)).rejects.toThrow("continue your save in it");
  await after("continue", [undefined, "live", "live"]);
  // Another trainer's game hasn't the Pokémon either, which doesn't mean that it left.
  place.tell("new-game");
  const nobody = { species: 1, rnd: 1, trainer: 1 };
  await eventually(() => expect(() => reachSave("colosseum").has(nobody)).toThrow("isn't saved yet"));
  await after("unlink", [undefined, undefined, undefined]);
});

test("the picture from before a command that was never answered settles nothing", async () => {
  const { live } = await playing();
  const access = reachSave("colosseum");
  const pokemon = access.read()!.model.party[1]!;
  // The command never gets to the game, so no answer can come.
  vi.spyOn(live.link, "send").mockImplementation(() => {});
  vi.useFakeTimers();
  const taking = access.tradeTake(pokemon, pokemon);
  // A second past both waits, the one for the answer and the one for the cancel, after which the
  // take gives up.
  await vi.advanceTimersByTimeAsync(COMMAND_TIMEOUT_MS + CANCEL_WAIT_MS + 1000);
  vi.useRealTimers();
  expect(await taking).toMatchObject({ code: "unknown" });
  // The last picture still shows the Pokémon, but it is older than the command, so the question
  // throws until the game saves again.
  expect(() => access.has(pokemon)).toThrow();
  place.tell("save");
  await eventually(() => expect(access.has(pokemon)).toBe(true));
});

test("the pool is asked at the start and every two minutes, and on every tick while the game runs", async () => {
  const asked = () => server().requests.filter((path) => path.endsWith("/status")).length;
  async function askedOverTicks(): Promise<number[]> {
    const [before, counts] = [asked(), [] as number[]];
    // Only the intervals are faked: the requests to the server still need real timers.
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    startShadowtrade();
    while (counts.length < 5) {
      // A sync that the start or the tick set off has to end before its requests are counted.
      await desk().shadowtrade.busy;
      counts.push(asked() - before);
      // Five counts take four ticks, since the first is of the start itself.
      if (counts.length < 5) vi.advanceTimersByTime(30_000);
    }
    vi.useRealTimers();
    return counts;
  }
  expect(await askedOverTicks()).toEqual([0, 0, 0, 0, 0]);
  const access = reachSave("colosseum", SHADOWTRADE);
  await desk().shadowtrade.offer(access, boxed(access));
  // One at the start, then none until the fourth tick, at 4 × 30 = 120 seconds.
  expect(await askedOverTicks()).toEqual([1, 1, 1, 1, 2]);
  await playing();
  // With the game running each tick syncs, so the count grows by one every 30 seconds.
  expect(await askedOverTicks()).toEqual([1, 2, 3, 4, 5]);
});
