/** The chunks of species rows, moves and rules. */
import { chunkEntries } from "../../rules/form-rows.ts";
import type { Built } from "../../rules/later/build.ts";
import type { More, PackPokemon } from "../pack-pokemon.ts";
import type { LoadedPacks } from "../pokemon-packs.ts";
import type { Chunk } from "./chunks.ts";

/**
 * Bits of the flags byte in a SPEC chunk, so they can be set together: a pack's own Pokémon that
 * is shown as a doll has 1 | 2 = 3.
 */
const DOLL = 1;
const PACKS_OWN = 2;
const TYPES_VERSION = 1;
const MOVE_TEXT = 120;

/** Bytes, in lists as deep as reads well. */
type Fields = readonly (number | Uint8Array | Fields)[];

/**
 * High byte first. Nothing is masked here: `chunk` keeps the low eight bits of each number, so
 * 0x1234 becomes 0x12, 0x34, and whatever lies above 16 bits is lost.
 */
const word = (value: number): Fields => [value >> 8, value];
const long = (value: number): Fields => [word(value >>> 16), word(value & 0xffff)];
/**
 * The length counts UTF-16 units, not bytes: "Mew" is 0, 3 and then six bytes. The swap puts each
 * unit's high byte first, as in `word`.
 */
const text = (value: string): Fields => [word(value.length), Buffer.from(value, "utf16le").swap16()];
const counted = <One>(all: readonly One[], fields: (one: One) => Fields): Fields => [
  long(all.length),
  all.map(fields),
];

/**
 * Goes through the nesting depth first and adds to the one `into`, so the bytes come out in the
 * order in which the fields are written.
 */
function bytesOf(fields: Fields, into: number[] = []): number[] {
  for (const field of fields) {
    if (typeof field === "number") into.push(field);
    else if (field instanceof Uint8Array) for (const byte of field) into.push(byte);
    else bytesOf(field, into);
  }
  return into;
}

const chunk = (tag: string, fields: Fields, species?: number): Chunk => ({
  tag,
  species,
  body: Uint8Array.from(bytesOf(fields)),
});

/** A list with nothing in it has no chunk. */
const listChunk = <One>(tag: string, all: readonly One[], fields: (one: One) => Fields): Chunk[] =>
  all.length ? [chunk(tag, counted(all, fields))] : [];

/**
 * Both counts come before both lists, so that a reader knows where the moves end. A move takes
 * four bytes: move 300 at level 7 is 7, 0, 1, 44.
 */
function moreChunk({ id, more: { moves, evolutions } }: { id: number; more: More }): Chunk[] {
  if (!moves.length && !evolutions.length) return [];
  const learnt = moves.map(([level, move]) => [level, 0, word(move)]);
  return [chunk("MORE", [word(moves.length), word(evolutions.length), learnt, evolutions], id)];
}

/**
 * The Pokémon's own id goes with the chunk, not into its body, where the first word is its base's.
 * A missing form is still written, as a text of length 0, which keeps the description third.
 */
export function speciesChunks(one: PackPokemon): Chunk[] {
  const { id, base, doll, generation, row, name, form, description } = one;
  const flags = (doll ? DOLL : 0) | (generation ? 0 : PACKS_OWN);
  const fields = [word(base.id), flags, generation ?? 0, row, [name, form ?? "", description].map(text)];
  return [chunk("SPEC", fields, id), ...moreChunk(one)];
}

/**
 * Rules or types that are null leave out their chunk altogether, rather than giving an empty one.
 */
function rulesChunks({ rules, types }: Built): Chunk[] {
  const mechanics = rules && [
    [rules.generation, 0, 0, 0, long(rules.features)],
    [word(rules.categories.length), word(rules.changed.length), rules.categories],
    rules.changed.map(({ id, row }) => [word(id), row]),
    counted(rules.species, ({ id, abilities }) => [word(id), abilities]),
  ];
  const retyped = types && [
    [TYPES_VERSION, types.count, 0, 0],
    counted(types.species, ({ id, types: both }) => [word(id), both]),
    counted(types.moves, ({ id, type }) => [word(id), type, 0]),
  ];
  return [...(mechanics ? [chunk("MECH", mechanics)] : []), ...(retyped ? [chunk("TYPE", retyped)] : [])];
}

export function tableChunks({ built, ownRows, generationPokemon }: LoadedPacks): Chunk[] {
  // One change can be in both lists, or in neither. Here a change of `hidden` alone is enough, and
  // its stats are then written as six zeros. An `exp` of 0 counts as no change.
  const restated = built.speciesChanges.filter(({ stats, hidden }) => stats || hidden);
  const experience = built.speciesChanges.filter(({ exp }) => exp);
  const forms = chunkEntries(generationPokemon.map(({ id }) => id));
  return [
    ...rulesChunks(built),
    ...listChunk("MOVE", built.moves, ({ id, name, description, ai, row }) => [
      [word(id), text(name), text(description.slice(0, MOVE_TEXT)), word(ai), row],
    ]),
    ...listChunk("ROWS", ownRows, ({ id, row }) => [word(id), 0, 0, row]),
    ...ownRows.flatMap(moreChunk),
    ...listChunk("SPCH", restated, ({ id, stats, hidden }) => [
      word(id),
      stats ?? [0, 0, 0, 0, 0, 0],
      word(hidden),
    ]),
    ...listChunk("SPEX", experience, ({ id, exp = 0 }) => [word(id), word(exp)]),
    ...listChunk("FROW", forms, ({ row, base, form }) => [word(row), word(base), form, 0, 0, 0]),
  ];
}
