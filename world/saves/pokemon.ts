import type { GameId } from "../../src/settings/games.ts";
import { type Block, block, dice } from "../bytes.ts";
import { allMoves, allSpecies, capitals, type Species } from "../creatures/facts/facts.ts";

/** A Pokémon as the games keep it, with the noise that they leave in its unused bytes. */

export type SavedShadow = {
  /** The story's id. */
  id: number;
  /** "met" is XD's only: a record that doesn't say snagged. */
  state?: "snagged" | "purified" | "met";
  /** How much of its heart gauge is still closed, 0 to 1, and the gauge when full. */
  heart?: number;
  full?: number;
  /** It came by Shadowtrade, and has an entry beside the save. */
  received?: boolean;
};

/** In its game's own numbers. What isn't said follows from the species and level, the same at every run. */
export type SavedPokemon = {
  species?: number;
  level?: number;
  nickname?: string;
  rnd?: number;
  otName?: string;
  otId?: number;
  shiny?: boolean;
  item?: number;
  ball?: number;
  moves?: number[];
  ivs?: number[];
  evs?: number[];
  hp?: number;
  friendship?: number;
  /** 2 is the hidden one, which only the launcher gives: XD tells it from stray bits by `edited`. */
  ability?: 0 | 1 | 2;
  egg?: boolean;
  edited?: boolean;
  /** A forced look or form. */
  variant?: number;
  shadow?: SavedShadow;
};

export const POKEMON_SIZE = { colosseum: 0x138, xd: 0xc4 } as const;
export const TRAINERS = {
  colosseum: { name: "WES", id: 0x9c41_52e7 },
  xd: { name: "MICHAEL", id: 0x1f6b_a90c },
} as const;
export const FULL_HEART = 3000;

/** A text in the games' form: big-endian UTF-16 units, after whose end the console leaves what it had there. */
export function writeName(to: Block, at: number, name: string, room = 11): void {
  for (let i = 0; i < room; i++) to.u16(at + i * 2, i > name.length ? 0x41 : name.charCodeAt(i) || 0);
}

export function noise(size: number, seed: number): Uint8Array {
  const roll = dice(seed);
  return new Uint8Array(size).map(() => roll(256));
}

/** By the games' growth numbers. */
function experience(growth: number, n: number): number {
  const cube = n ** 3;
  const erratic = [
    [50, (100 - n) / 50],
    [68, (150 - n) / 100],
    [98, Math.floor((1911 - 10 * n) / 3) / 500],
    [100, (160 - n) / 100],
  ];
  const fluctuating = [
    [15, (Math.floor((n + 1) / 3) + 24) / 50],
    [36, (n + 14) / 50],
    [100, (Math.floor(n / 2) + 32) / 50],
  ];
  const stepped = (steps: number[][]) => cube * steps.find(([upTo]) => n <= upTo!)![1]!;
  const mediumSlow = (6 * cube) / 5 - 15 * n * n + 100 * n - 140;
  const all = [cube, stepped(erratic), stepped(fluctuating), mediumSlow, (4 * cube) / 5, (5 * cube) / 4];
  return n > 1 ? Math.floor(all[growth]! + 1e-6) : 0;
}

const SHEDINJA = 292;
/** Each stat's place in a nature's number. */
const NATURE_PLACE = [-1, 0, 1, 3, 4, 2];

function statsOf({ stats, national }: Species, level: number, rnd: number, ivs: number[], evs: number[]) {
  const nature = rnd % 25;
  return stats.map((base, stat) => {
    const core = Math.floor(((2 * base + ivs[stat]! + (evs[stat]! >> 2)) * level) / 100);
    if (!stat) return national === SHEDINJA ? 1 : core + level + 10;
    const place = NATURE_PLACE[stat];
    const tenths = 10 + Number(place === Math.floor(nature / 5)) - Number(place === nature % 5);
    return Math.floor(((core + 5) * tenths) / 10);
  });
}

/** Everything about a Pokémon. One of a later generation or a pack has Mew's figures. */
export function wholePokemon(game: GameId, given: SavedPokemon) {
  const { species = 1, level = 5, otId = TRAINERS[game].id, evs = [0, 0, 0, 0, 0, 0] } = given;
  const own = allSpecies().find(({ id }) => id === species);
  const facts = own ?? allSpecies()[150]!;
  const nickname = given.nickname ?? (own ? capitals(own.name) : `No.${species}`);
  const roll = dice(
    [...nickname].reduce((seed, letter) => seed * 31 + letter.charCodeAt(0), species * 101 + level) % 2 ** 32,
  );
  const low = roll(0x10000);
  const apart = given.shiny ? roll(8) : 8 + roll(0xfff8);
  const rnd = given.rnd ?? (((otId >>> 16) ^ otId ^ low ^ apart) & 0xffff) * 0x10000 + low;
  const ivs = given.ivs ?? evs.map(() => roll(32));
  const stats = statsOf(facts, level, rnd, ivs, evs);
  const learned = facts.levelUp.filter((entry) => entry.level <= level).map(({ move }) => move);
  return {
    otName: TRAINERS[game].name as string,
    item: 0,
    ball: 4,
    moves: [...new Set(learned)].slice(-4),
    hp: stats[0]!,
    friendship: facts.friendship,
    ability: facts.abilities[1] ? rnd & 1 : 0,
    ...given,
    ...{ species, level, nickname, otId, rnd, ivs, evs, stats },
    exp: experience(facts.growth, level),
  };
}
type WholePokemon = ReturnType<typeof wholePokemon>;

const gaugeOf = ({ state, heart = 1, full = FULL_HEART }: SavedShadow): number =>
  state === "purified" ? 0 : Math.round(heart * full);

/** A Pokémon's bytes, zero but for the stretches, first byte to last, that the game never clears. */
function withStrayBytes(size: number, seed: number, stretches: number[][]): Block {
  const made = block(size);
  for (const [first = 0, last = 0] of stretches) made.put(first, noise(last - first + 1, seed + first));
  return made;
}

function writeMoves(to: Block, at: number, moves: number[]): void {
  for (const [i, move] of moves.entries())
    to.u16(at + i * 4, move).u8(at + i * 4 + 2, allMoves()[move - 1]?.pp ?? 10);
}

/** Met in the American game, in English. */
const ORIGIN = [11, 3, 2, 2];

function colosseumPokemon(p: WholePokemon, shadowId: number): Block {
  // biome-ignore format: pairs
  const stray = [[2, 3], [0x11, 0x13], [0x5a, 0x5b], [0x61, 0x63], [0x6b, 0x6b], [0x70, 0x73], [0xd1, 0xd1], [0xda, 0xdb], [0xe6, 0xf7], [0xfc, 0x137]];
  const made = withStrayBytes(0x138, p.rnd, stray);
  made
    .u16(0, p.species)
    .u32(4, p.rnd)
    .u8(8, ...ORIGIN)
    .u16(0x0c, 3)
    .u8(0x0e, p.level, p.ball, 0)
    .u32(0x14, p.otId);
  writeName(made, 0x18, p.otName);
  for (const at of [0x2e, 0x44]) writeName(made, at, p.nickname);
  writeMoves(made.u32(0x5c, p.exp).u8(0x60, p.level), 0x78, p.moves);
  made.u16(0x88, p.item, p.hp, ...p.stats, ...p.evs, ...p.ivs, p.friendship);
  made.u8(0xcb, p.egg ? 1 : 0, p.ability, 0, p.edited ? 0x80 : 0, 0, 0xff).u16(0xd8, shadowId);
  const purified = p.shadow?.state === "purified";
  return made.u8(0xc6, Number(purified)).u32(0xdc, p.shadow && !purified ? gaugeOf(p.shadow) : -100);
}

function xdPokemon(p: WholePokemon, shadowId: number): Block {
  // biome-ignore format: pairs
  const made = withStrayBytes(0xc4, p.rnd, [[0x1b, 0x1c], [0x1e, 0x1f], [0x30, 0x33], [0x7a, 0x7b], [0x7e, 0x7f], [0xbc, 0xc3]]);
  made.u16(0, p.species, p.item, p.hp, p.friendship, 3).u8(0x0e, p.level, p.ball, 0, p.level).u8(0x15, 0xff);
  const strayBits = p.edited ? 0 : [0x14, 0x14, 0x10, 0][p.rnd % 4]!;
  made.u8(0x1a, p.edited ? 0x80 : 0);
  made.u8(0x1d, (p.egg ? 0x80 : 0) | [strayBits, strayBits | 0x40, 0x10][p.ability]!);
  made.u32(0x20, p.exp, p.otId, p.rnd).u8(0x34, ...ORIGIN);
  writeName(made, 0x38, p.otName);
  for (const at of [0x4e, 0x64]) writeName(made, at, p.nickname);
  writeMoves(made.u16(0x7c, p.shadow?.state === "purified" ? 0x40 : 0), 0x80, p.moves);
  return made
    .u16(0x90, ...p.stats, ...p.evs)
    .u8(0xa8, ...p.ivs)
    .u16(0xba, shadowId);
}

/** A Pokémon's bytes, or an empty place's. `shadowId` is its entry's, where it has one. */
export function savedPokemon(
  game: GameId,
  given: SavedPokemon | null,
  shadowId = given?.shadow?.id ?? 0,
): Uint8Array {
  if (!given && game === "xd") return block(0xc4).u8(0x10, 2).u8(0x15, 0xff).bytes;
  if (!given) return block(0x138).u8(0x0f, 4).u8(0xd0, 0xff).u32(0xdc, -100).bytes;
  const made = (game === "xd" ? xdPokemon : colosseumPokemon)(wholePokemon(game, given), shadowId);
  if (given.variant !== undefined) made.u8(POKEMON_SIZE[game] - 3, 0x46, 0x56, given.variant);
  return made.bytes;
}

type RecordPlace = { box?: number | null; order?: number; id?: number };

/** XD's record of a Shadow Pokémon; no box means the party. */
export function xdShadowRecord(
  given: SavedPokemon,
  { box = null, order = 0, id }: RecordPlace = {},
): Uint8Array {
  const { shadow = { id: 0 }, species, rnd, ivs, ball } = wholePokemon("xd", given);
  const gauge = gaugeOf(shadow);
  const state = { met: 0x2020_0000, snagged: gauge ? 0x6020_0000 : 0x6078_0000, purified: 0x8038_0000 };
  const made = block(0x48).u32(0, state[shadow.state ?? "snagged"] + (box === null ? 0x8000 : 0x10000));
  made
    .u32(4, (ball << 8) | (gauge ? 0 : 0x80))
    .u8(0x0b, ...ivs, box ?? 0)
    .u16(0x12, order, 17, 3, 0, species);
  writeName(made.u32(0x1c, rnd, 4821, gauge), 0x28, "CIPHER");
  return made
    .u16(0x3e, id ?? shadow.id)
    .u8(0x40, 3)
    .u32(0x44, 112).bytes;
}
