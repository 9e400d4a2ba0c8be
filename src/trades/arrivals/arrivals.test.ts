/*
 * Sets up a player whose XD save is chosen by the test and whose journal holds one waiting
 * Kadabra, then has the game show arrivals and compares three things: the species left in the
 * save, the number still waiting and the log. The arrival is added before the game starts, so
 * showArrivals finds it in the journal. Whether the save holds the Kadabra, and which fields of
 * the arrival are overridden, decides which way Arrivals goes: show, evolve, put back, keep or
 * drop.
 */
import { expect, test } from "vitest";
import { putSave } from "../../../world/saves/cards.ts";
import { fullSave } from "../../../world/saves/played.ts";
import { type SavedPokemon, savedPokemon, TRAINERS } from "../../../world/saves/pokemon.ts";
import type { SaveContent } from "../../../world/saves/saves.ts";
import { inBox, playerWith, told } from "../../../world/trading/trade-tests.ts";
import { failed } from "../../saves/access/save-access.ts";
import { identityOf } from "../../saves/pokemon/identity.ts";
import { toBase64 } from "../journal.ts";
import type { Arrival } from "./arrivals.ts";

const KADABRA: SavedPokemon = { species: 64, level: 30, rnd: 7 };
/**
 * One day past the 30 that an arrival stays worth showing. Age alone drops it just when it has no
 * evolution due and was not put back before.
 */
const MONTH_AGO = Date.now() - 31 * 86_400_000;

/** Kadabra was traded in; the save is as given. */
async function arriving(save: SaveContent, more: Partial<Arrival> = {}, env = {}) {
  const player = playerWith({ xd: save });
  const bytes = savedPokemon("xd", KADABRA);
  const given = {
    from: "MAY",
    data: toBase64(bytes),
    identity: identityOf("xd", bytes),
    place: inBox(0),
    saveTrainer: TRAINERS.xd.id,
    tradeId: "1",
  };
  const arrival = (await player.desk.arrivals.add({ game: "xd", kind: "trade", ...given, ...more }))!;
  // The same trade id is waiting already, so a second add gives null and the journal keeps one
  // entry.
  expect(await player.desk.arrivals.add(arrival)).toBeNull();
  await player.play("xd", env);
  // Personality 7 marks the Kadabra through a change of species, and a second copy would show as a
  // second number. One in the day care isn't listed.
  const species = () => player.pokemon("xd").flatMap((one) => (one.rnd === 7 ? [one.species] : []));
  return { player, arrival, species, waiting: () => player.desk.arrivals.pending().length };
}

type Case = [string, SaveContent, Partial<Arrival>, inSave: number[], waiting: number, said: string];

// The last two rows differ just in the save. Both arrivals are 31 days old, but the first is found
// there and dropped unshown, while the second is missing and so goes on to be put back.
test.each<Case>([
  [
    "is shown and evolves",
    { boxes: { 0: [KADABRA] } },
    { evolvesInto: 65, at: MONTH_AGO },
    [65],
    0,
    "from MAY, which evolved.",
  ],
  ["is put back when it was saved over", {}, { evolvesInto: 65 }, [65], 0, "so the launcher put it back."],
  [
    "isn't put back when it is another species by now",
    { boxes: { 3: [{ ...KADABRA, species: 65 }] } },
    { evolvesInto: 65 },
    [65],
    0,
    "which evolved.",
  ],
  ["waits while it is in the day care", { dayCare: KADABRA }, {}, [], 1, ""],
  ["waits for its own save", {}, { saveTrainer: TRAINERS.xd.id + 1 }, [], 1, ""],
  [
    "is kept when its save isn't known",
    {},
    { saveTrainer: null },
    [],
    1,
    "which save it went to isn't known",
  ],
  [
    "is kept after three times",
    {},
    { restored: 3, at: MONTH_AGO },
    [],
    1,
    "it was put back 3 times and went again. It's kept",
  ],
  [
    "is kept when it is an XD Shadow",
    {},
    { kind: "shadowtrade" },
    [],
    1,
    "an XD Shadow Pokémon can't be put back by itself.",
  ],
  ["waits for room", fullSave("xd"), {}, [], 1, "(full: the party and PC boxes are full)."],
  ["expires as a mere notice", { boxes: { 0: [KADABRA] } }, { at: MONTH_AGO }, [64], 0, ""],
  ["is put back however old it is", {}, { at: MONTH_AGO }, [64], 0, "so the launcher put it back."],
])("an arrival %s", async (_name, save, more, inSave, left, said) => {
  const { player, species, waiting } = await arriving(save, more);
  await player.showArrivals();
  expect([species(), waiting()]).toEqual([inSave, left]);
  // An empty text stands for a silent wait and needs its own check, since every string contains
  // the empty one.
  if (said) expect(player.log.join("\n")).toContain(said);
  else expect(player.log).toEqual([]);
});

test("an arrival that the running game can't have yet doesn't hold up the next", async () => {
  const next = savedPokemon("xd", { ...KADABRA, rnd: 8 });
  const { player, waiting } = await arriving({ boxes: { 0: [{ ...KADABRA, rnd: 8 }] } });
  const { arrivals } = player.desk;
  // It needs a trade id of its own, or add would turn it away as waiting already.
  await arrivals.add({ ...arrivals.pending()[0]!, id: "2", tradeId: "2", identity: identityOf("xd", next) });
  // With an empty code the refusal concerns this one Pokémon, so delivery goes on to the next. A
  // code such as "full" would end the round and leave both waiting.
  const tradeGive = async () => failed("", "Close the game, and it can come.");
  await arrivals.deliver("xd", { ...player.access("xd")!, tradeGive });
  expect(player.log.join("\n")).toContain("couldn't be put back yet: Close the game, and it can come.");
  expect(waiting()).toBe(1);
});

test("an arrival waits for its own save, though another slot has a copy of that", async () => {
  // The played save has the same trainer id, which alone would let the Kadabra be put in there.
  // The slot is what keeps the arrival out of pending("xd").
  const { player, species, waiting } = await arriving({}, { slot: 2 });
  putSave(player.card("xd", 2), "xd", { boxes: { 0: [KADABRA] } });
  await player.showArrivals();
  expect([species(), waiting()]).toEqual([[], 1]);
});

test("a game that can't show arrivals still evolves them, and one that can't save tries later", async () => {
  const env = { WORLD_GAME_CAPS: "trade.1,evolve.1" };
  const { player, species, waiting } = await arriving({ boxes: { 0: [KADABRA] } }, { evolvesInto: 65 }, env);
  // The next command fails with the code "save", which ends the round and leaves the arrival in
  // the journal for the second showing.
  await told(player, "next-command unsaved");
  await player.showArrivals();
  expect(player.log).toEqual(["Trades: the game will show the trade later (save)."]);
  await player.showArrivals();
  expect([species(), waiting()]).toEqual([[65], 0]);
  expect(player.log.at(-1)).toContain(", which evolved.");
});

test("a game that can trade but not evolve isn't asked to", async () => {
  // With neither way to show nor to evolve it, the arrival counts as done: it leaves the journal
  // and the Kadabra stays 64.
  const env = { WORLD_GAME_CAPS: "trade.1" };
  const { player, species, waiting } = await arriving({ boxes: { 0: [KADABRA] } }, { evolvesInto: 65 }, env);
  await player.showArrivals();
  expect([species(), waiting()]).toEqual([[64], 0]);
});

test("an arrival follows an edit that gave its Pokémon another personality, and lets go when it leaves", async () => {
  const edited = { ...KADABRA, rnd: 8 };
  const { player, arrival, waiting } = await arriving({ boxes: { 2: [edited] } });
  const now = { ...inBox(0), box: 2, bytes: savedPokemon("xd", edited) };
  const after = identityOf("xd", now.bytes);
  await player.desk.arrivals.changed("xd", arrival.identity, now);
  // Reads the journal anew, which proves that the new identity and place were written and not just
  // held in memory.
  player.restart();
  expect(player.desk.arrivals.pending()).toMatchObject([{ identity: after, place: { box: 2, slot: 0 } }]);
  // The species differs on purpose: a Pokémon that evolved since still has to match its arrival.
  expect([await player.desk.arrivals.left("xd", { ...after, species: 65 }), waiting()]).toEqual([1, 0]);
});

test("an arrival isn't put in again when a backup takes back the edit that it followed", async () => {
  const edited = { ...KADABRA, rnd: 8 };
  const { player, arrival, waiting } = await arriving({ boxes: { 0: [KADABRA] } });
  const now = { ...inBox(0), bytes: savedPokemon("xd", edited) };
  // The journal now expects personality 8 while the save still has 7, as after a restored backup.
  // The earlier identity kept in `was` finds it.
  await player.desk.arrivals.changed("xd", arrival.identity, now);
  await player.showArrivals();
  // The filter lets both 7 and 8 through, so a copy put in from the edited data would appear as a
  // second entry.
  expect([player.pokemon("xd").flatMap(({ rnd }) => (rnd < 9 ? [rnd] : [])), waiting()]).toEqual([[7], 0]);
});
