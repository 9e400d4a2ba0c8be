/*
 * Checks the reasons that `whyAway` gives, with a faked Pokédex behind the bridge. The steps build
 * on each other: a game is chosen, its list is read, then species are asked about.
 */
import { expect, test, vi } from "vitest";
import type { StateRecord } from "../../main/state-record.ts";
import { readDex } from "../../page/dex.ts";
import { setCurrent } from "../../page/record.ts";
import { GAMES, type GameId } from "../../settings/games.ts";
import { whyAway } from "./names.ts";

/**
 * `vi.mock` is moved above the imports, so the fake must be hoisted too or it wouldn't exist yet.
 */
const teko = vi.hoisted(() => ({ pokedex: vi.fn() }));
vi.mock("../../page/bridge.ts", () => ({ teko }));

const choose = (game: GameId, teamDiscReady: boolean) =>
  setCurrent({ currentGame: GAMES[game], teamDiscReady } as unknown as StateRecord);

test("a Pokémon that the game lacks says what brings it, once the game's list is read", async () => {
  choose("colosseum", true);
  // Before the list is read, nothing counts as lacking.
  expect(whyAway({ species: 471 })).toBeNull();
  teko.pokedex.mockResolvedValue({
    packs: [{ speciesId: 252, name: "Duneflare" }],
    species: [{ id: 25, name: "Pikachu" }],
  });
  await readDex("colosseum");
  expect([25, 252].map((species) => whyAway({ species }))).toEqual([null, null]);
  expect(whyAway({ species: 471 })).toContain("turn on Generation 4 Pokémon under");
  expect(whyAway({ species: 520 })).toContain("turn on Generation 5 and 6 Pokémon under");
  expect(whyAway({ species: 253 })).toContain("without its pack");
  expect(whyAway({ species: 412, egg: true })).toBeNull();

  choose("xd", true);
  await readDex("xd");
  // The number is XD's own here, so it must be converted before its generation is known.
  expect(whyAway({ species: 521 })).toContain("turn on Generation 4 Pokémon under");
  choose("xd", false);
  expect(whyAway({ species: 521 })).toContain("without your Pokémon Colosseum disc");
});
