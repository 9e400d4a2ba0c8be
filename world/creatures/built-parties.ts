/*
 * Builds the two saved parties as plain data. Each set starts from the species' defaults and takes
 * on an item, moves and one of three shared spreads, and the party then lists its members from its
 * sets. Both parties are put together anew on each call.
 */
import { defaultSet, type TeamSet } from "../../src/rules/team-sets.ts";
import type { Party } from "../../src/settings/online-setup.ts";

/** The parties that the lived-in world's player has built: one finished, one begun. By the game's numbers. */

const PHYSICAL = { nature: 3, evs: [4, 252, 0, 0, 0, 252] };
const SPECIAL = { nature: 10, evs: [4, 0, 0, 252, 0, 252] };
const STURDY = { nature: 20, evs: [252, 0, 4, 0, 252, 0] };

/**
 * What is given in `more` comes last, so it wins over the defaults and even over `item` and
 * `moves`. The copy is shallow: sets with the same spread hold the same `evs` array, so it must
 * not be changed in place.
 */
const set = (species: number, item: number, moves: number[], more: Partial<TeamSet>): TeamSet => ({
  ...defaultSet(species),
  item,
  moves,
  ...more,
});

/**
 * `members` is derived from the sets, so the two cannot differ in order or length.
 */
const party = (id: string, name: string, generation: number, sets: TeamSet[]): Party => ({
  id,
  name,
  generation,
  sets,
  members: sets.map(({ species }) => species),
});

/**
 * The last set has item 0 and no moves, which leaves the second party begun but not finished.
 */
export const builtParties = (): Party[] => [
  party("party-desert", "Desert runners", 3, [
    set(157, 215, [53, 9, 237, 241], { ...SPECIAL, nickname: "Ember" }),
    set(196, 141, [94, 347, 226, 234], { ...SPECIAL, shiny: true }),
    set(197, 200, [185, 92, 236, 109], STURDY),
    set(334, 203, [89, 157, 337, 126], PHYSICAL),
    set(400, 186, [309, 89, 157, 153], PHYSICAL),
    set(329, 209, [57, 58, 105, 92], STURDY),
  ]),
  party("party-north", "From the north", 4, [
    set(471, 200, [89, 200, 14, 157], PHYSICAL),
    set(474, 141, [399, 94, 247, 347], SPECIAL),
    set(418, 0, [], {}),
  ]),
];
