import { readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { installedGames } from "../../../world/port/installed-game.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import { gameBuild } from "../party/game-build.ts";
import { beginBattle, current } from "./battle-record.ts";
import { playBattle } from "./play-battle.ts";
import type { Session } from "./session.ts";

test.each([false, true])(
  "a game that was updated while its room waited battles in it no more",
  async (cross) => {
    const place = installedGames();
    for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
    place.open();
    const battle = beginBattle({ role: "host", build: gameBuild(cross).build });
    const binary = binaryPath(place.checkouts.colosseum, process.platform, "colosseum");
    const program = readFileSync(binary, "latin1");
    writeFileSync(binary, program.replace(/(online: battle version \d*)\d;/, "$1x;"), "latin1");
    const session = { attachGame: async () => 1, again: async () => true, close() {}, looks: [] };
    await playBattle(battle, session as unknown as Session);
    expect(current).toMatchObject({
      battle: null,
      result: { message: expect.stringMatching(/^Your game has changed since you came into this room/) },
    });
    place.remove();
  },
  120_000,
);
