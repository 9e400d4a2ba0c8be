/** The competitive formats' pools, clauses and bans. Everything is in the game's numbers. */
import type { FormatSettings } from "../formats.ts";
import type { Member, Naming } from "./members.ts";
import { DESCRIBE } from "./room-words.ts";

/** The box legendaries. */
const RESTRICTED: readonly number[] = [
  150, 249, 250, 404, 405, 406, 509, 510, 513, 669, 670, 672, 742, 743, 744, 758, 764, 765, 859, 860, 861,
  862, 870, 884, 885, 886,
];
/**
 * Both pools that refuse this list refuse the box legendaries too.
 */
const MYTHICAL: readonly number[] = [
  151, 251, 409, 410, 515, 516, 517, 518, 519, 520, 673, 674, 675, 745, 746, 747, 748, 749, 750, 759, 773,
  871, 872, 877,
];
/** The other legendaries, and the Ultra Beasts. */
const LEGENDARY: readonly number[] = [
  144, 145, 146, 243, 244, 245, 401, 402, 403, 407, 408, 506, 507, 508, 511, 512, 514, 664, 665, 666, 667,
  668, 671, 761, 762, 763, 842, 843, 855, 856, 857, 858, 863, 864, 865, 866, 867, 868, 869, 873, 874, 875,
  876,
];
/** Smogon's, of the third generation. */
const UBERS: readonly number[] = [150, 151, 249, 250, 404, 405, 406, 407, 408, 410, 202, 360, 748, 749, 750];

/**
 * A species in any one of its pool's lists is refused, so `any`, with no lists, refuses none. `ou`
 * goes by UBERS alone: 144 is in LEGENDARY but not in UBERS, so it may play there.
 */
const POOL_BANS: Record<FormatSettings["pool"], readonly (readonly number[])[]> = {
  any: [],
  restricted: [RESTRICTED, MYTHICAL],
  legends: [RESTRICTED, MYTHICAL, LEGENDARY],
  ou: [UBERS],
};

/** Fissure, Guillotine, Horn Drill, Sheer Cold. */
const OHKO_MOVES = [90, 12, 32, 329];
/** Double Team, Minimize. */
const EVASION_MOVES = [104, 107];
/** BrightPowder, Lax Incense. */
const EVASION_ITEMS = [179, 221];
/** Assist, Swagger. */
const SMOGON_MOVES = [274, 207];
const SOUL_DEW = 191;

/**
 * Gives every occurrence after the first: [5, 7, 5, 5] gives [5, 5]. A third copy therefore
 * repeats its sentence, and `problems` in party-problems.ts drops the repeat.
 */
const repeated = (ids: readonly number[]): number[] => ids.filter((id, index) => ids.indexOf(id) < index);

export function* banProblems(
  rules: FormatSettings,
  party: readonly Member[],
  name: Naming,
): Generator<string> {
  for (const { species } of party) {
    const banned = POOL_BANS[rules.pool].some((list) => list.includes(species));
    if (banned) yield `${name.species(species)} isn't allowed (${DESCRIBE.pool(rules)}).`;
  }
  for (const species of rules.speciesClause ? repeated(party.map((one) => one.species)) : []) {
    yield `Two ${name.species(species)}: species clause allows one of each.`;
  }
  // 0 is no item, and without the filter two empty-handed Pokémon would count as a pair. It drops
  // NaN as well, which `indexOf` never finds: its -1 would make even a single one look repeated.
  for (const item of rules.itemClause ? repeated(party.map((one) => one.item).filter(Boolean)) : []) {
    yield `Two Pokémon hold ${name.item(item)}: item clause allows one of each.`;
  }
  for (const { species, item } of party) {
    if (!rules.soulDew && item === SOUL_DEW)
      yield `${name.species(species)} holds Soul Dew, which isn't allowed.`;
  }

  // `ohko` and `evasion` forbid when true, whereas `soulDew` allows when true. The groups' order
  // is the order of telling: moves 207, 104, 90 are told as 90, 104, 207.
  const groups = [
    rules.ohko ? OHKO_MOVES : [],
    rules.evasion ? EVASION_MOVES : [],
    rules.smogonBans ? SMOGON_MOVES : [],
  ];
  for (const { species, item, moves } of party) {
    for (const move of groups.flatMap((group) => moves.filter((known) => group.includes(known)))) {
      yield `${name.species(species)} knows ${name.move(move)}, which isn't allowed.`;
    }
    if (rules.evasion && EVASION_ITEMS.includes(item)) {
      yield `${name.species(species)} holds ${name.item(item)}, which isn't allowed (no evasion items).`;
    }
  }
}
