import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { writeFiles } from "../../../world/files.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { startRoomServer } from "../../../world/servers/room-server.ts";
import { packAdditions } from "../../packs/play-additions.ts";
import { newRun, storyEditsFile } from "../../play/run.ts";
import { GameLink } from "../../port/running/game-link.ts";
import { noteGameRunning } from "../../port/running/game-note.ts";
import { coopAdditions, playTogether, stopTogether } from "./story-coop.ts";

test("a story that an earlier launcher started is opened to co-op as it was started, and with edits not at all", async () => {
  const server = await startRoomServer();
  vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
  const place = installedGames();
  const link = new GameLink();
  onTestFinished(async () => {
    link.close();
    place.remove();
    await server.close();
  });
  place.open();
  await packAdditions.expansion(newRun({}));
  place.open("colosseum", { settings: { generation4Pokemon: true } });
  // It plays on in the version that was updated since.
  const root = join(place.home, "older");
  const built = JSON.stringify({ commit: "c".repeat(40), gameVersion: "0.9" });
  writeFiles(root, { "build/launcher-build.json": built });
  noteGameRunning("colosseum", process.pid, "game", root);
  coopAdditions.hostLive(link, "colosseum");
  const game = connect(await link.listen(), "127.0.0.1");
  game.write(`hello link=1 token=${link.token} game=colosseum caps=coop-host.1\n`);
  await once(link, "hello");

  const request = { mode: "host", name: "Ann" };
  await playTogether(request);
  const told = () => [...server.coop.rooms.values()].map(({ hello }) => hello);
  const started = { pokemon: { generationPokemon: [] }, version: "0.9", build: "colosseum-cccccccccccccccc" };
  await expect.poll(told).toMatchObject([started]);
  stopTogether();
  writeFileSync(storyEditsFile("colosseum"), "edits");
  await expect(playTogether(request)).rejects.toThrow("This story plays with your Story editor edits");
}, 60_000);
