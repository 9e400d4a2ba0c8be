/*
 * Renumbers one Colosseum trade room for each of the two games through inNumbersOf, then compares
 * the offered Pokémon's summary with what summary itself gives for that game.
 */
import { expect, test } from "vitest";
import { savedPokemon } from "../../../../world/saves/pokemon.ts";
import { FIRST_PLACE } from "../../../saves/pokemon/identity.ts";
import type { OnlineTradesView } from "../../../trades/online/online-view.ts";
import { summary } from "../../../trades/summary.ts";
import { inNumbersOf } from "./room-numbers.ts";

test("a Pokémon offered from one game keeps its species while the other is chosen", () => {
  const bonsly = savedPokemon("colosseum", { species: 464 });
  const offer = { place: FIRST_PLACE, summary: summary("colosseum", bonsly) };
  const you = { name: "WES", offer, accepted: true, refusedBecause: null, ready: false };
  const room: OnlineTradesView["room"] = {
    game: "colosseum",
    role: "host",
    code: null,
    connection: "connected",
    you,
    peer: null,
    canReady: false,
    trade: null,
    last: null,
  };
  const shown = (game: "colosseum" | "xd") =>
    inNumbersOf(game, { room, notice: null, journal: [], history: [] }).room?.you?.offer?.summary;
  // The room's own game is the chosen one here, so the row must come back unchanged.
  expect(shown("colosseum")).toEqual(offer.summary);
  expect(shown("xd")?.species).toBe(summary("colosseum", bonsly, "xd").species);
  // Guards against both sides leaving the number alone: the comparison above would accept that.
  expect(shown("xd")?.species).not.toBe(464);
});
