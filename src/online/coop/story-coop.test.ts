import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { writeFiles } from "../../../world/files.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { startRoomServer } from "../../../world/servers/room-server.ts";
import { newRun, playFolder, storyEditsFile } from "../../play/run.ts";
import { GameLink } from "../../port/running/game-link.ts";
import type { GameId } from "../../settings/games.ts";
import { coopAdditions, playTogether } from "./story-coop.ts";

let place: ReturnType<typeof installedGames>;
beforeEach(() => {
  place = installedGames();
  place.open();
  mkdirSync(playFolder(), { recursive: true });
});
afterEach(() => {
  vi.unstubAllEnvs();
  place.remove();
});

/** Presses Host while a story is linked that this launcher may not have started. */
async function host(game: GameId) {
  const link = new GameLink();
  onTestFinished(() => link.close());
  coopAdditions.hostLive(link, game);
  const socket = connect(await link.listen(), "127.0.0.1");
  socket.write(`hello link=1 token=${link.token} game=${game} caps=coop-host.1\n`);
  await once(link, "hello");
  return playTogether({ mode: "host", name: "Ann" });
}

test("a story that an earlier launcher started with edits isn't opened to co-op", async () => {
  writeFileSync(storyEditsFile("colosseum"), "edits");
  await expect(host("colosseum")).rejects.toThrow("This story plays with your Story editor edits");
});

test.each(GAMES)(
  "%s's story is joined with the version and Pokémon that it was started with",
  async (game) => {
    const server = await startRoomServer();
    onTestFinished(() => server.close());
    vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
    const built = (gameVersion: string) => JSON.stringify({ commit: `c${gameVersion}`, gameVersion });
    const before = join(place.home, "before");
    writeFiles(before, { "build/launcher-build.json": built("1") });
    writeFiles(place.checkouts[game], { "build/launcher-build.json": built("2") });
    place.open(game);
    coopAdditions.storyPokemon(newRun({ installation: { repo: before } }));
    place.open(game, { settings: { generation4Pokemon: true } });
    await host(game);
    await expect
      .poll(() => [...server.coop.rooms.values()].map(({ hello }) => hello))
      .toMatchObject([{ build: `${game}-c1`, version: "1", pokemon: { generationPokemon: [] } }]);
  },
);
