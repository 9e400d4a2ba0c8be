/*
 * Runs co-op plays from request to exit against a room server that each test starts. The test's
 * player goes through playTogether, the other player is a bare CoopRelay, and place.tell scripts
 * what the game says and how it exits. Outcomes are read from the activity log, the server's rooms
 * and togetherSnapshot. story-coop.ts keeps its room, play and linked story in module variables,
 * so a test has to let its game exit and its link close before the next begins.
 */
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { standAlone, withAdditions } from "../../../world/alone.ts";
import { writeFiles } from "../../../world/files.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { startRoomServer } from "../../../world/servers/room-server.ts";
import { eventually } from "../../../world/test-time.ts";
import { activityLog } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { packAdditions } from "../../packs/play-additions.ts";
import { newRun, storyEditsFile } from "../../play/run.ts";
import { GameLink } from "../../port/running/game-link.ts";
import type { GameId } from "../../settings/games.ts";
import { normalizeSettings } from "../../settings/settings.ts";
import { pokemonRules } from "../../settings/together.ts";
import { LOCAL_TRADE, reachSave, SHADOWTRADE, saveNow, TRADE } from "../../trades/trade-access.ts";
import { CoopRelay } from "./relay.ts";
import { coopAdditions, playTogether, stopTogether, togetherSnapshot } from "./story-coop.ts";

/** A player of the game, and a room server. */
async function playerOf(game: GameId) {
  const server = await startRoomServer();
  const place = installedGames();
  // The server's address is spread last, so it wins over an address that place.env may hold.
  for (const [name, value] of Object.entries({ ...place.env, TEKO_TELEMETRY_URL: server.url }))
    vi.stubEnv(name, value);
  place.open(game);
  withAdditions(coopAdditions);
  // The story of the test before has ended, but its link may not have closed yet.
  await eventually(() => expect(togetherSnapshot().liveGame).toBeNull());
  // Registered only after the wait above, so the clean-up belongs to a player who is fully set up.
  onTestFinished(async () => {
    standAlone();
    place.remove();
    await server.close();
  });
  return { server, place };
}

/** Another player's room, and the request that joins it. */
async function hostFor(game: GameId) {
  const host = new CoopRelay();
  onTestFinished(() => host.close());
  // The host takes the build from the player's own snapshot, so host and guest can't differ in it.
  const { build } = togetherSnapshot();
  const hello = { name: "Ann", game, build, version: "1", launcher: "1" };
  const { code } = await host.host({ ...hello, listed: false, pokemon: pokemonRules({}) });
  return { host, request: { mode: "join", code, name: "Bob" } };
}

const logged = () => activityLog.snapshot().map(({ text }) => text);

test.each(GAMES)(
  "%s's story is opened to co-op as it was started, also by an earlier launcher, and with edits not at all",
  async (game) => {
    const { server, place } = await playerOf(game);
    const link = new GameLink();
    onTestFinished(() => link.close());
    const built = (gameVersion: string) => ({
      "build/launcher-build.json": JSON.stringify({ commit: `c${gameVersion}`, gameVersion }),
    });
    // Two builds tell the sources apart: the story was started from version 1 in "previous", while
    // the game's checkout now holds version 2. A room that names c1 can only have it from the file
    // that coop() wrote at the start.
    const previous = writeFiles(join(place.home, "previous"), built("1"));
    writeFiles(place.checkouts[game], built("2"));
    await packAdditions.expansion(newRun({}));
    coopAdditions.coop(newRun({ installation: { repo: previous } }));
    // Changed only after the story's start, so the room must still announce an empty
    // generationPokemon, not the setting of now.
    place.open(game, { settings: { generation4Pokemon: true } });
    // Must come before the hello: hostLive's listener is then the first one, and the story is
    // already noted when the wait below ends.
    coopAdditions.hostLive(link, game);
    const socket = connect(await link.listen(), "127.0.0.1");
    socket.write(`hello link=1 token=${link.token} game=${game} caps=coop-host.1\n`);
    await once(link, "hello");

    // A game that outlived its launcher plays on while the other one is chosen.
    place.open(game === "xd" ? "colosseum" : "xd");
    const request = { mode: "host", name: "Ann" };
    // Settles while the story still runs, because a linked story that can host only needs its room
    // opened.
    await playTogether(request);
    const told = () => [...server.coop.rooms.values()].map(({ hello }) => hello);
    const started = { build: `${game}-c1`, version: "1", pokemon: { generationPokemon: [] } };
    await expect.poll(told).toMatchObject([started]);
    stopTogether();
    // getHello looks for this file at each hosting, so edits that turn up after the first room
    // still refuse the second.
    writeFileSync(storyEditsFile(game), "edits");
    await expect(playTogether(request)).rejects.toThrow("This story plays with your Story editor edits");
  },
  60_000,
);

test.each(GAMES)(
  "no trade takes a Pokémon from the story that %s's guest plays, or puts one into it",
  async (game) => {
    const { place } = await playerOf(game);
    place.save(join(place.cards[game], "card-a"), game);
    const { request } = await hostFor(game);
    // Not awaited: a started game settles this only when it closes. The room is noted before the
    // first wait inside, so the second press finds a room of the same mode and gets its answer at
    // once.
    const playing = playTogether(request);
    // A second press before the first has got anywhere.
    expect(await playTogether(request)).toEqual({ ok: true });
    place.tell("wait 10", "say in the field");
    await eventually(() => expect(logged()).toContain("in the field"));
    for (const purpose of [SHADOWTRADE, TRADE, LOCAL_TRADE])
      expect(() => reachSave(game, purpose)).toThrow(
        "is playing a friend's story. Your Pokémon wait until it closes.",
      );
    // The player's own save can still be read from the card while the three trade purposes are
    // refused.
    expect(saveNow(game)?.source).toBe("card");
    expect(togetherSnapshot().liveGame).toBeNull();
    place.tell("exit 0");
    await playing;
  },
  60_000,
);

// The host's Pokémon are fixed in playing.pokemon when the room opens, here with generation 4 off.
// Starts one and two therefore get [] although the setting changes between them. The third start
// finds no room, so hostPokemon drops the play and the player's own [4] comes through, unshared.
test("a host's soft reset keeps the Pokémon that the guest has, until the room has closed", async () => {
  const { place } = await playerOf("colosseum");
  const starts: unknown[] = [];
  withAdditions({
    expansion: ({ settings, shared }) => void starts.push([settings.generationPokemon, shared]),
  });
  const playing = playTogether({ mode: "host", name: "Ann" });
  await eventually(() => expect(logged()).toContain("TEKO_MULTIPLAYER=host"));
  config.settings = normalizeSettings({ ...config.settings, generation4Pokemon: true });
  place.tell("exit 75");
  await eventually(() => expect(starts).toHaveLength(2));
  // Waits for the second start's variables too. Stopped any earlier, the room could be gone before
  // coop() hands them over, and the count would stay at 1.
  await eventually(() => expect(logged().filter((line) => line === "TEKO_MULTIPLAYER=host")).toHaveLength(2));
  stopTogether();
  // The first exit restarts the game without its room, the second ends that third run so that the
  // play settles.
  place.tell("exit 75", "exit 0");
  await playing;
  expect(starts).toEqual([
    [[], true],
    [[], true],
    [[4], false],
  ]);
  expect(logged().filter((line) => line === "TEKO_MULTIPLAYER=host")).toHaveLength(2);
}, 60_000);

test("a host who closes the room before the game has started plays alone", async () => {
  const { place } = await playerOf("colosseum");
  // Closes the room in the middle of the start: the play is still noted as hosted, but coop()
  // finds no room and returns before it sets any variables. A guest would be refused at the same
  // point.
  withAdditions({ expansion: stopTogether });
  place.tell("say in the field", "exit 0");
  await playTogether({ mode: "host", name: "Ann" });
  expect(logged()).toContain("in the field");
  expect(logged()).not.toContain("TEKO_MULTIPLAYER=host");
}, 60_000);

test("a guest's game doesn't start once the host has gone, and a soft reset then leads back to the own story", async () => {
  const { place } = await playerOf("colosseum");
  const gone = () => eventually(() => expect(togetherSnapshot().active).toBeNull());
  const first = await hostFor("colosseum");
  withAdditions({
    async expansion() {
      first.host.close();
      // Holds the start back until the closing has reached this side. Without the wait coop()
      // could still see the room and start the game.
      await gone();
    },
  });
  await expect(playTogether(first.request)).rejects.toThrow("The host has closed the room.");
  expect(logged()).not.toContain("TEKO_MULTIPLAYER=join");

  // The earlier step has to go: it would wait for a room to disappear that now stays open, and the
  // second join would fail.
  withAdditions({ expansion() {} });
  const { host, request } = await hostFor("colosseum");
  const playing = playTogether(request);
  await eventually(() => expect(logged()).toContain("TEKO_MULTIPLAYER=join"));
  host.close();
  await gone();
  // With the room gone, neither request counts as a second press. Both reach the check for a game
  // that still plays, which picks its words by the mode asked for.
  for (const [asked, then] of [
    [request, "join with the host's new code"],
    [{ mode: "host" }, "host"],
  ])
    await expect(playTogether(asked)).rejects.toThrow(`Close the game first, then ${then}.`);
  place.tell("exit 75", "exit 0");
  await playing;
  // One line from the first start of this game; the restart after exit 75 adds none, and the play
  // refused earlier never got that far.
  expect(logged().filter((line) => line === "TEKO_MULTIPLAYER=join")).toHaveLength(1);
}, 60_000);
