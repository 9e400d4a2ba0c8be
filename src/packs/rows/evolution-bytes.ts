/** An evolution of a `pokemon.json` as the 6 bytes of a species row. */
import { looseName, TYPE_NAMES } from "../../generations/numbering.ts";
import { ITEMS, LATER_ITEMS } from "../../rules/evolution-ways.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import { bad, record, unknownName, whole } from "./fields.ts";
import type { Target } from "./target.ts";

/**
 * The first of the 6 bytes. male and female are spelled like the file's genders, so byLevel can
 * look them up by name. describeRow can turn only the first five kinds back into fields.
 */
export const KINDS = {
  friendship: 1,
  level: 4,
  trade: 5,
  tradeHolding: 6,
  item: 7,
  knowsMove: 16,
  withPokemon: 17,
  male: 18,
  female: 19,
  heldItem: 20,
  knowsType: 21,
  darkInParty: 22,
  tradeFor: 23,
} as const;

/** Each way with the fields that may stand beside it. A held item comes first: its level is no way of its own. */
const WAYS = {
  heldItem: ["level"],
  level: ["gender", "partyType"],
  item: [],
  friendship: ["knowsType"],
  knowsMove: [],
  withPokemon: [],
  trade: ["tradeFor"],
} as const;
const NAMES = Object.keys(WAYS) as (keyof typeof WAYS)[];
/**
 * Everything that some way allows; wayOf then checks again against the one way it found.
 */
const FIELDS = ["into", ...NAMES, ...Object.values(WAYS).flat()];

/** Null where the game can't make it under these settings. */
type Made = { kind: number; condition: number; from?: number } | null;

/**
 * 0 stands for something the settings don't bring, so it makes no evolution rather than one with
 * an empty condition.
 */
const when = (kind: number, condition: number): Made => (condition ? { kind, condition } : null);

const itemNumber = (items: Readonly<Record<number, string>>, name: string): number =>
  Number(Object.entries(items).find(([, own]) => looseName(own) === looseName(name))?.[0] ?? 0);

/**
 * Tries the game's own items, then later items, for trades alone and only if the target has them.
 * Any other known item turns into a plain level: a held item with an itemLevel of 25 and a level
 * of 30 gives level 30. An itemLevel of 0 gives null.
 */
function byItem(field: string, wanted: unknown, way: { kind: number; from?: number }, target: Target): Made {
  const name = textOf(wanted);
  const traded = way.kind === KINDS.tradeHolding ? itemNumber(LATER_ITEMS, name) : 0;
  const condition = itemNumber(ITEMS, name) || (traded && target.later().laterItems ? traded : 0);
  if (condition) return { ...way, condition };
  const level = target.later().itemLevel(name) ?? unknownName(field, wanted, "an item that evolves Pokémon");
  return when(KINDS.level, level && Math.max(level, way.from ?? 0));
}

function byLevel(field: string, { level, gender, partyType }: AnyRecord): Made {
  const condition = whole(`${field}.level`, level, 1, 100);
  if (partyType !== undefined) {
    // Dark is the only type with a kind for this, and that kind leaves no place for a gender
    // beside it.
    if (looseName(textOf(partyType)) !== "dark" || gender !== undefined)
      bad(`${field}.partyType`, 'must be "Dark", without a gender');
    return { kind: KINDS.darkInParty, condition };
  }
  if (gender === undefined) return { kind: KINDS.level, condition };
  if (gender !== "male" && gender !== "female") bad(`${field}.gender`, 'must be "male" or "female"');
  return { kind: KINDS[gender], condition };
}

const LOOSE_TYPES = TYPE_NAMES.map(looseName);

/** A type's index, Fairy's whether the game has it or not. */
export function typeIndex(field: string, wanted: unknown): number {
  const index = LOOSE_TYPES.indexOf(looseName(textOf(wanted)));
  return index < 0 ? unknownName(field, wanted, "a type") : index;
}

function wayOf(field: string, given: AnyRecord, target: Target): Made {
  // The first match in the order of WAYS decides, so heldItem beside level is a held item, and the
  // level is its minimum.
  const name =
    NAMES.find((one) => given[one] !== undefined) ?? bad(field, `needs one of ${NAMES.join(", ")}`);
  const way = record(field, given, ["into", name, ...WAYS[name]]);
  const [at, value] = [`${field}.${name}`, way[name]];
  switch (name) {
    case "level":
      return byLevel(field, way);
    case "item":
      return byItem(at, value, { kind: KINDS.item }, target);
    case "heldItem": {
      // 0 means no minimum level; evolutionBytes stores it in the second byte.
      const from = way.level === undefined ? 0 : whole(`${field}.level`, way.level, 1, 100);
      return byItem(at, value, { kind: KINDS.heldItem, from }, target);
    }
    case "friendship":
      if (value !== true) bad(at, "must be true");
      if (way.knowsType === undefined) return { kind: KINDS.friendship, condition: 0 };
      // Doesn't go through when, because type index 0 is a real type here and not a missing one.
      return { kind: KINDS.knowsType, condition: typeIndex(`${field}.knowsType`, way.knowsType) };
    case "knowsMove":
      return when(KINDS.knowsMove, target.move(at, value));
    case "withPokemon":
      return when(KINDS.withPokemon, target.species(at, value));
    case "trade":
      // Anything but true is read as the name of the item that is held.
      if (value !== true) return byItem(at, value, { kind: KINDS.tradeHolding }, target);
      if (way.tradeFor === undefined) return { kind: KINDS.trade, condition: 0 };
      return when(KINDS.tradeFor, target.species(`${field}.tradeFor`, way.tradeFor));
  }
}

/** Null for an evolution that needs a Pokémon, move or item which the settings don't bring. */
export function evolutionBytes(given: unknown, target: Target, field = "evolutions"): Uint8Array | null {
  const way = record(field, given, FIELDS);
  const into = target.species(`${field}.into`, way.into);
  // Worked out even if the target is missing, so that a bad field is still reported.
  const made = wayOf(field, way, target);
  if (!into || !made) return null;
  const { kind, from = 0, condition } = made;
  // High bytes go first, and the array keeps the low 8 bits of each number: a target of 300 is
  // stored as 1, 44.
  return Uint8Array.of(kind, from, condition >> 8, condition, into >> 8, into);
}
