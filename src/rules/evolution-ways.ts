/** How a Pokémon evolves, in the words the Pokédex shows. */
import { u8, u16 } from "../formats/bytes.ts";
import { load } from "../generations/data-files.ts";
import type { Evolution, Generation } from "../generations/data-types.ts";
import { moveNumber, TYPE_NAMES } from "../generations/numbering.ts";
import { CANON_WAYS, REGIONAL_ONLY } from "./canon-ways.ts";

export type Way = {
  /** Short enough to stand on the arrow between two Pokémon. */
  text: string;
  note?: string;
  /** The game can never make this evolution. */
  blocked?: true;
  level?: number;
  gender?: "male" | "female";
  /** The National number of the Pokémon that evolves, on ways that no species row holds. */
  from?: number;
};

type ByNumber<Entry> = Readonly<Record<number, Entry>>;

/** The game's evolution items. */
export const ITEMS: ByNumber<string> = {
  93: "Sun Stone",
  94: "Moon Stone",
  95: "Fire Stone",
  96: "Thunder Stone",
  97: "Water Stone",
  98: "Leaf Stone",
  187: "King's Rock",
  192: "Deep Sea Tooth",
  193: "Deep Sea Scale",
  199: "Metal Coat",
  201: "Dragon Scale",
  212: "NeverMeltIce",
  218: "Up-Grade",
  516: "Sun Shard",
  517: "Moon Shard",
  674: "Prism Scale",
  675: "Whipped Dream",
  676: "Sachet",
};

/** Those it has only under the fourth generation's battle rules; a Pokémon is traded holding them. */
export const LATER_ITEMS: ByNumber<string> = {
  567: "Dubious Disc",
  570: "Electirizer",
  597: "Magmarizer",
  617: "Protector",
  623: "Reaper Cloth",
};

const letters = (name: string): string => name.toLowerCase().replace(/[^a-z']/g, "");

export const gameHasItem = (name: string): boolean =>
  Object.values(ITEMS).some((own) => letters(own) === letters(name));

const withArticle = (name: string): string => `${/^[aeiou]/i.test(name) ? "an" : "a"} ${name}`;

/** A missing data file costs the Pokédex a name or a note, no more. */
function dataOf(generation: number): Generation | undefined {
  try {
    return load(generation);
  } catch {
    return undefined;
  }
}

function moveName(id: number): string {
  const number = moveNumber(id);
  return (dataOf(4)?.moves[number] ?? dataOf(6)?.moves[number])?.name ?? "a move";
}

const NO_CLOCK = "The game keeps no time of day, so it can't evolve this way here.";

/** The last kind of the third generation. After it XD's disc has one of its own, and then the port's follow. */
const LAST_SHARED_KIND = 15;

export type WayOptions = {
  /** "xd" for a row of XD's own disc. */
  game?: string;
  speciesName?: (id: number) => string | null | undefined;
  /** The level from which a held item works. */
  from?: number;
};

const itemName = (id: number): string | undefined => ITEMS[id] ?? LATER_ITEMS[id];

function sharedWay(kind: number, condition: number): Way | undefined {
  const item = itemName(condition) ?? "an item";
  const level = `Level ${condition}`;
  switch (kind) {
    case 1:
      return { text: "High friendship" };
    case 2:
      return { text: "High friendship in the day", note: NO_CLOCK, blocked: true };
    case 3:
      return { text: "High friendship at night", note: NO_CLOCK, blocked: true };
    case 4:
      return { text: level, level: condition };
    case 5:
      return { text: "Trade" };
    case 6:
      return { text: `Trade holding ${item}` };
    case 7:
      return { text: item };
    case 8:
      return { text: `${level}, Attack above Defense` };
    case 9:
      return { text: `${level}, Attack equal to Defense` };
    case 10:
      return { text: `${level}, Defense above Attack` };
    case 11:
    case 12:
      return {
        text: `${level}, by personality`,
        note: "Which of the two it becomes is set by its personality, half and half.",
      };
    case 13:
      return { text: level };
    case 14:
      return {
        text: `${level}, with room in the party`,
        note: "It appears beside Ninjask when Nincada evolves, if there is a free place in the party.",
      };
    case 15:
      return {
        text: "High Beauty",
        note: "Beauty can't be raised in this game, so only one traded in with high Beauty evolves.",
        blocked: true,
      };
    default:
      return undefined;
  }
}

function portWay(kind: number, condition: number, { speciesName, from }: WayOptions): Way | undefined {
  const named = (name: string | null | undefined, otherwise: string) =>
    name ? withArticle(name) : otherwise;
  switch (kind) {
    case 16:
      return { text: `Level up knowing ${moveName(condition)}` };
    case 17:
      return { text: `Level up with ${speciesName?.(condition) || "another Pokémon"} in the party` };
    case 18:
      return { text: `Level ${condition}, male`, level: condition, gender: "male" };
    case 19:
      return { text: `Level ${condition}, female`, level: condition, gender: "female" };
    case 20:
      return from
        ? { text: `Level ${from} holding ${named(itemName(condition), "an item")}`, level: from }
        : { text: `Level up holding ${itemName(condition) ?? "an item"}` };
    case 21: {
      const type = TYPE_NAMES[condition];
      return {
        text: `High friendship, knowing ${named(type && `${type}-type move`, "a move of a certain type")}`,
      };
    }
    case 22:
      return { text: `Level ${condition}, a Dark type in the party`, level: condition };
    case 23:
      return { text: `Trade for ${named(speciesName?.(condition), "a certain Pokémon")}` };
    default:
      return undefined;
  }
}

export function describe(kind: number, condition: number, options: WayOptions = {}): Way {
  const xd = options.game === "xd";
  if (xd && kind === LAST_SHARED_KIND + 1)
    return { text: `High friendship, ${itemName(condition) ?? "an item"} in the bag` };
  return (
    sharedWay(kind, condition) ??
    portWay(xd ? kind - 1 : kind, condition, options) ?? { text: "A way of its own" }
  );
}

/** The way of the six bytes at `at` of a species row. */
export const describeBytes = (row: Uint8Array, at: number, options: WayOptions = {}): Way =>
  describe(u8(row, at), u16(row, at + 2), { ...options, from: u8(row, at + 1) });

/** One Pokémon's ways, with notes where two by level get in each other's way. `names` are what each evolves into. */
export function overlappingLevels<One extends Way>(ways: readonly One[], names: readonly string[]): One[] {
  return ways.map((way, own) => {
    const sentences = ways.flatMap(({ level, gender }, other) => {
      if (!way.level || !level || level === way.level || (gender && way.gender && gender !== way.gender))
        return [];
      const only = gender && !way.gender ? `${gender} one` : undefined;
      return level < way.level
        ? `${only ? `A ${only}` : "It"} evolves into ${names[other]} at level ${level} first: press B to stop that, and it evolves into ${names[own]} from level ${way.level}.`
        : `From level ${level}, ${only ? `a ${only}` : "it"} evolves into ${names[other]} instead.`;
    });
    return sentences.length ? { ...way, note: [way.note, ...sentences].filter(Boolean).join(" ") } : way;
  });
}

const PLACE_NOTES = new Map([
  ["magnetic field", "In Platinum, it evolves as it levels up at Mt. Coronet."],
  [
    "moss rock",
    "In Platinum, it evolves as it levels up near the Moss Rock in Eterna Forest. This game has no such place, so a Leaf Stone stands in, as from Sword and Shield on.",
  ],
  [
    "ice rock",
    "In Platinum, it evolves as it levels up near the Ice Rock on Route 217. This game has no such place, so levelling up holding NeverMeltIce stands in.",
  ],
]);

function platinumNote({ place, heldItem, time, trade, item }: Evolution): string | undefined {
  if (place)
    return PLACE_NOTES.get(place) ?? `In Platinum, it evolves as it levels up at ${withArticle(place)}.`;
  if (heldItem) {
    const when = time === "day" ? " in the day" : time ? " at night" : "";
    return `In Platinum, it evolves as it levels up holding ${withArticle(heldItem)}${when}.`;
  }
  if (typeof trade === "string" && !gameHasItem(trade))
    return `In Platinum, it evolves when traded holding ${withArticle(trade)}.`;
  return item && !gameHasItem(item) ? `In Platinum, it evolves with ${withArticle(item)}.` : undefined;
}

/** How the later games make an evolution, where this game does it another way. */
export function platinumWay(from: number, into: number): string | undefined {
  if (CANON_WAYS[into]) return CANON_WAYS[into];
  const evolution = dataOf(4)?.species[from]?.evolutions.find((one) => one.into === into);
  return evolution && platinumNote(evolution);
}

const cannot = (from: number, note: string): Way => ({
  from,
  text: "Can't evolve here",
  note,
  blocked: true,
});

/** Found once: the Pokédex asks for every later Pokémon. */
let placeless: (readonly [from: number, Evolution])[] | undefined;

/** Platinum's evolutions into a Pokémon at places that nothing in this game stands in for. */
export function platinumOnly(into: number): Way[] {
  const data = dataOf(4);
  if (!data) return [];
  const lacking = ({ place }: Evolution) =>
    place !== undefined && !Object.hasOwn(data.colosseum.evolutionPlaces, place);
  placeless ??= Object.entries(data.species).flatMap(([from, { evolutions }]) =>
    evolutions.filter(lacking).map((one) => [Number(from), one] as const),
  );
  return placeless
    .filter(([, one]) => one.into === into)
    .map(([from, one]) => cannot(from, `${platinumNote(one)} This game has no such place.`));
}

/** The 3DS games' evolution into a form that this game doesn't make. */
export function regionalOnly(into: number): Way[] {
  const only = REGIONAL_ONLY[into];
  return only ? [cannot(only.from, only.note)] : [];
}
