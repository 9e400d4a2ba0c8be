import { afterEach, expect, test, vi } from "vitest";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { config } from "../../main/preferences.ts";
import { beginBattle, current } from "./battle-record.ts";
import { playBattle } from "./play-battle.ts";
import type { Session } from "./session.ts";

afterEach(() => vi.unstubAllEnvs());

test.each(GAMES)(
  "%s battles in the version that its room was told of, also when another is built meanwhile",
  async (game) => {
    const place = installedGames();
    for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
    place.open(game);
    place.tell("exit 0");
    const again = vi.fn(async () => false).mockResolvedValueOnce(true);
    const session = { attachGame: async () => 1, again, looks: [], battleRules: {}, close() {} };
    const playing = playBattle(beginBattle({ role: "host", code: null }), session as unknown as Session);
    config.repo = place.home;
    await playing;
    expect(current.result).toBeNull();
    place.remove();
  },
);
