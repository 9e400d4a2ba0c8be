/*
 * Checks that a room's rules come out the same in words, in the line for the game and in the
 * settings both games are built with. Each table feeds raw, partial rules to the functions, so the
 * defaults filled in by normalising are tested along with the wording. The last test covers the
 * choice of party slots.
 */
import { expect, test } from "vitest";
import { chosenMechanics, rulesLine, validPick, withoutTimers } from "../formats.ts";
import { roomSettings } from "./room-settings.ts";
import { describe, rulesText } from "./room-words.ts";

// The Quarn rows show the three outcomes for a format: unchanged, a named variant when level and
// pool both match, and custom when only the level does.
test.each([
  [null, "Casual", "Level 50, 6 Pokémon each"],
  [
    { battleRules: 6, turnTime: 30 },
    "Casual",
    "Level 50, 6 Pokémon each, 30-second turn timer · X and Y battle rules",
  ],
  [{ format: "quarn", fairy: true }, "Quarn Colosseum", "Quarn Colosseum · Gen 6 types"],
  [{ format: "quarn", level: 50, pool: "legends" }, "Quarn Limited", "Quarn Limited"],
  [{ format: "quarn", level: 50 }, "Quarn Colosseum*", "Quarn Colosseum* (custom): Level 50"],
  [
    { format: "hoenn", pool: "any", soulDew: true, freeze: false },
    "Hoenn Stadium*",
    "Hoenn Stadium* (custom): all Pokémon allowed, Soul Dew allowed, no freeze clause",
  ],
  [
    { format: "gen3ou", battleRules: 6, fairy: false, mechanics: { zMoves: true, criticalHits: false } },
    "Gen 3 OU",
    "Gen 3 OU · X and Y battle rules · no Gen 6 critical hits · Z-Moves · no Gen 6 types",
  ],
])("%j is called %s", (rules, name, summary) => {
  // The star at the end of the expected name doubles as the expected custom flag.
  expect(describe(rules)).toMatchObject({ name, summary, custom: name.endsWith("*") });
});

test.each([
  [
    { battleRules: 6, battleTime: 5 },
    "Level 50; 6 Pokémon each; no clauses; X and Y battle rules; Gen 6 types; 5-minute battle timer",
  ],
  [
    withoutTimers({ format: "quarn" }),
    "Level 100; double battles; bring 6, pick 4; no box legendaries or mythical Pokémon; no Soul Dew; species clause; item clause; sleep clause; freeze clause; self-KO clause; no Perish Song or Destiny Bond from a last Pokémon; only legal Pokémon",
  ],
  [
    { format: "gen3ou" },
    "Level 100; single battles; 6 each; 60-second turn timer; 30-minute battle timer; no team preview; no Ubers; species clause; sleep clause (Smogon's: Rest doesn't count); freeze clause; opponent's HP as a bar; no one-hit KO moves; no evasion moves or items; Smogon's OU bans; only legal Pokémon",
  ],
])("a room's rules are listed in their order (%#)", (rules, texts) => {
  // Joining the texts into one string makes a wrong order fail as well as a wrong text.
  expect(rulesText(rules).join("; ")).toBe(texts);
});

test("the game is told what it enforces itself", () => {
  // Empty rules need no line at all, but a single timer is enough to get a full one with every
  // other switch at 0.
  expect([{}, { turnTime: 30 }, { format: "quarn" }, { format: "gen3ou" }].map(rulesLine)).toEqual([
    null,
    "rules double=0 sleep=0 freeze=0 selfko=0 lastmon=0 hp=0 turn=30 battle=0",
    "rules double=1 sleep=1 freeze=1 selfko=1 lastmon=1 hp=0 turn=60 battle=20",
    "rules double=0 sleep=2 freeze=1 selfko=0 lastmon=0 hp=1 turn=60 battle=30",
  ]);
});

// The first and last rows set the Fairy type against what their battle rules bring: off under 7,
// on under 3.
test.each([
  [{ battleRules: 7, fairy: false, mechanics: { zMoves: false } }, false, [4, 6, 7]],
  [{ battleRules: 6 }, true, [4, 6]],
  [{ battleRules: 3, fairy: true }, true, []],
])("the game of the room %j plays what the room says", (rules, fairyType, generationPokemon) => {
  expect(roomSettings(rules)).toMatchObject({
    fairyType,
    generationPokemon,
    mechanics: chosenMechanics(rules),
  });
});

test("picks are different filled slots", () => {
  // Slot 3 is empty, so the pickable indexes are 0, 1, 2, 4 and 5.
  const party = [1, 2, 3, 0, 5, 6];
  expect(validPick([5, 2, 0], party, 3)).toEqual([5, 2, 0]);
  // In turn: a slot twice, the empty slot, an index past the end, a property name that would read
  // a truthy 6 from the array, too few, too many, and a string instead of a list.
  for (const order of [[0, 0, 1], [0, 1, 3], [0, 1, 6], [0, 1, "length"], [0, 1], [0, 1, 2, 2], "012"]) {
    expect(validPick(order, party, 3)).toBeNull();
  }
});
