import { afterEach, expect, test, vi } from "vitest";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { config } from "../../main/preferences.ts";
import { normalize } from "../../rules/formats.ts";
import { beginBattle, current } from "./battle-record.ts";
import { watchSession } from "./follow-session.ts";
import { leaveRoom, playBattle } from "./play-battle.ts";
import { PlayerSession } from "./player-session.ts";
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

test("whoever leaves a set between its games is promised no next one", () => {
  const features = { rules: true, picks: false, crossplay: false };
  const session = new PlayerSession({ rules: normalize({}), features });
  watchSession(beginBattle({ role: "host", code: null, session, bestOf: 3, game: 1, side: 0 }), session);
  session.emit("end", { reason: "over", winner: 0 });
  expect(current.result?.message).toContain("The next game starts");
  leaveRoom();
  expect(current).toEqual({ battle: null, result: null });
});
