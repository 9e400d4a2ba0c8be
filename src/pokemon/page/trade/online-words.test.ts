/*
 * Checks which sentence a trade room shows for a given state. A helper builds a connected room in
 * which both players have made an offer and nothing is wrong, and each row changes just enough to
 * reach one sentence. The foot is matched by a part of its text, the words for a trade that didn't
 * happen in full.
 */
import { expect, test, vi } from "vitest";
import { savedPokemon } from "../../../../world/saves/pokemon.ts";
import { FIRST_PLACE } from "../../../saves/pokemon/identity.ts";
import type { TradeRoomView } from "../../../trades/online/online-view.ts";
import { summary } from "../../../trades/summary.ts";
import { didNotHappen, footStatus } from "./online-words.ts";

// Vitest lifts this above the imports, so whatever reaches for the bridge while loading gets an
// empty module.
vi.mock("../../../page/bridge.ts", () => ({}));

const named = (nickname: string) => summary("xd", savedPokemon("xd", { species: 25, nickname }));
const theirs = {
  hash: "",
  summary: named("Rocky"),
  later: null,
  fromGame: "xd" as const,
  problems: [],
  evolvesInto: 0,
};

/**
 * Overrides for you and peer are merged field by field, while the rest replace the room's own
 * values whole.
 */
function room({ you = {}, peer = {}, ...more }): TradeRoomView {
  const offer = { place: FIRST_PLACE, summary: named("Bolt") };
  return {
    game: "xd",
    role: "host",
    code: "ABC-DEF",
    connection: "connected",
    you: { name: "WES", offer, accepted: true, refusedBecause: null, ready: false, ...you },
    peer: { name: "MAY", game: "xd", present: true, here: true, ready: false, offer: theirs, ...peer },
    canReady: true,
    trade: null,
    last: null,
    ...more,
  };
}

// Several rows meet more than one condition, to pin the order: reconnecting beats a running trade,
// and a called-off trade beats a player who has left.
test.each([
  [{ connection: "reconnecting", trade: { mine: "taking" } }, "Reconnecting"],
  [{ trade: { mine: "giving" } }, "Going into your save… The game does it"],
  [{ trade: { stage: "aborted" }, peer: { here: false } }, "The trade was called off"],
  [{ peer: { here: false }, last: {} }, "The other player has left."],
  [{ peer: { present: false, name: "" } }, "The other player lost their connection."],
  [{ you: { offer: null } }, "MAY offered Rocky."],
  [
    { you: { refusedBecause: "It has no moves." }, peer: { offer: null } },
    "take Bolt: It has no moves. Pick another.",
  ],
  [
    { peer: { offer: { ...theirs, summary: null, problems: [{ text: "Bad." }] } } },
    "take their Pokémon: Bad.",
  ],
  [{ you: { accepted: null }, peer: { ready: true } }, "MAY's launcher to check"],
  [{ peer: { ready: true, name: "" } }, "They are ready!"],
])("the foot says the first thing that holds: %j", (state, words) => {
  // Every row runs as live, which is why the "giving" row expects the words about the game doing
  // it.
  expect(footStatus(room(state), true).text).toContain(words);
});

// Cancelled adds no reason, timeout is reworded, and other reasons are quoted as they come.
test.each([
  ["cancelled", ""],
  ["timeout", " (a game took too long)"],
  ["the room closed", " (the room closed)"],
])("a trade called off for %s", (reason, why) => {
  expect(didNotHappen({ tradeId: "1", outcome: "returned", reason })).toBe(
    `The trade didn't happen${why}. Your Pokémon stays yours.`,
  );
});
