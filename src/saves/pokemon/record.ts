import { dataView, s32, u8, u16, u32 } from "../../formats/bytes.ts";
import {
  FIRST_LATER_ITEM,
  itemFromColosseum,
  itemToColosseum,
  moveFromColosseum,
  moveToColosseum,
  speciesFromColosseum,
  speciesToColosseum,
} from "../../generations/numbering.ts";
import { LAST_BALL } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { COLOSSEUM, layoutOf, MOVE_SLOTS, NAME_UNITS, PURIFIED_GAUGE, SIZE, XD } from "../layouts.ts";
import { readName, textOfUnits, unitsOf, writeName } from "./names.ts";

/** The common record: one Pokémon apart from any game's layout, in Colosseum's numbering. */

type PokemonMove = { id: number; pp: number; ppUps: number; shadow: boolean };

export type PokemonFields = {
  /** Where it was read: a game's id, or a kind of handheld save. */
  game: string;
  species: number;
  /** Its personality. */
  rnd: number;
  /** Origin game, 3, region, language. */
  attest: number[];
  metLocation: number;
  metLevel: number;
  ball: number;
  otGender: number;
  otId: number;
  /** Names are 16-bit units, up to a zero or the list's end; `read` gives eleven. */
  otName: number[];
  nickname: number[];
  nicknameOrg: number[];
  nicknameText: string;
  exp: number;
  level: number;
  /** The `…amari` fields are what is left over of a GBA Pokémon's bytes, carried along unchanged. */
  conditionAmari: number;
  /** Up to four; empty slots are left out. */
  moves: PokemonMove[];
  /** Negative for a key item, which only its own game has. */
  item: number;
  hp: number;
  /** HP, Attack, Defense, Sp. Atk, Sp. Def, Speed. */
  stats: number[];
  evs: number[];
  ivs: number[];
  friendship: number;
  /** Cool, Beauty, Cute, Smart, Tough. */
  contest: number[];
  ranks: number[];
  sheen: number;
  /** Twelve. */
  ribbons: boolean[];
  ribbonSpare: number;
  pokerus: number;
  egg: boolean;
  /** 0 or 1; a hidden ability counts as 0. */
  abilitySlot: number;
  invalid: boolean;
  /** Bit 7 is `EDITED_FLAG`. */
  flagAmari: number;
  markings: number;
  para1Amari: number;
  amari: number;
  event: boolean;
  shadowId: number;
  /** Colosseum's bytes say whether it still is a Shadow; in XD only its save does. */
  shadowNow: boolean;
};

const STATS = 6;
const CONTESTS = 5;
const RIBBONS = 12;
const POKE_BALL = 4;
const FIRST_SHADOW_MOVE = 355;
const FIRST_LATER_MOVE = 358;
const FIRST_KEY_ITEM = 500;

const isGame = (game: string): game is GameId => Object.hasOwn(SIZE, game);

const listOf = <T>(length: number, item: (index: number) => T): T[] =>
  Array.from({ length }, (_, index) => item(index));

function readMoves(game: GameId, bytes: Uint8Array): PokemonMove[] {
  const firstLater = moveFromColosseum(game, FIRST_LATER_MOVE);
  return listOf(MOVE_SLOTS, (slot): PokemonMove => {
    const at = layoutOf(game).at.moves + slot * 4;
    const own = u16(bytes, at);
    const shadow = own >= FIRST_SHADOW_MOVE && own < firstLater;
    // XD has more Shadow moves than Colosseum has numbers for.
    const id = shadow ? Math.min(own, FIRST_LATER_MOVE - 1) : moveToColosseum(game, own);
    return { id, pp: u8(bytes, at + 2), ppUps: u8(bytes, at + 3), shadow };
  }).filter(({ id }) => id);
}

function commonItem(game: GameId, own: number): number {
  const isKeyItem = own >= FIRST_KEY_ITEM && own < itemFromColosseum(game, FIRST_LATER_ITEM);
  return isKeyItem ? -own : itemToColosseum(game, own);
}

function readColosseum(bytes: Uint8Array) {
  const { at } = COLOSSEUM;
  return {
    ivs: listOf(STATS, (i) => u16(bytes, at.ivs + i * 2)),
    ribbons: listOf(RIBBONS, (i) => u8(bytes, at.ribbons + i) !== 0),
    ribbonSpare: u8(bytes, at.ribbonSpare) & 15,
    egg: u8(bytes, at.egg) !== 0,
    abilitySlot: Number(u8(bytes, at.ability) === 1),
    invalid: u8(bytes, at.invalid) !== 0,
    shadowNow: u16(bytes, at.shadowId) !== 0 && s32(bytes, at.heartGauge) >= 0,
  };
}

function readXd(bytes: Uint8Array) {
  const { at, flag } = XD;
  const flags = u8(bytes, at.flags);
  const ribbons = u16(bytes, at.ribbons);
  return {
    ivs: listOf(STATS, (i) => u8(bytes, at.ivs + i)),
    ribbons: listOf(RIBBONS, (i) => (ribbons & (0x8000 >> i)) !== 0),
    ribbonSpare: ribbons & 15,
    egg: (flags & flag.egg) !== 0,
    abilitySlot: Number((flags & flag.secondAbility) !== 0),
    invalid: (flags & flag.invalid) !== 0,
    shadowNow: false,
  };
}

export function read(game: string, bytes: Uint8Array): PokemonFields {
  if (!isGame(game) || bytes.length !== SIZE[game]) throw new Error("That isn't a Pokémon of this game.");
  const { at } = layoutOf(game);
  // One that fills its room has no zero to end it.
  const nicknameText = readName(bytes, at.nickname, NAME_UNITS + 1);
  return {
    game,
    species: speciesToColosseum(game, u16(bytes, at.species)),
    rnd: u32(bytes, at.rnd),
    attest: listOf(4, (i) => u8(bytes, at.attest + i)),
    metLocation: u16(bytes, at.metLocation),
    metLevel: u8(bytes, at.metLevel),
    ball: u8(bytes, at.ball),
    otGender: u8(bytes, at.otGender),
    otId: u32(bytes, at.trainer),
    otName: unitsOf(readName(bytes, at.otName)),
    nickname: unitsOf(nicknameText),
    nicknameOrg: unitsOf(readName(bytes, at.nicknameOrg)),
    nicknameText,
    exp: u32(bytes, at.exp),
    level: u8(bytes, at.level),
    conditionAmari: u32(bytes, at.conditionAmari),
    moves: readMoves(game, bytes),
    item: commonItem(game, u16(bytes, at.item)),
    hp: u16(bytes, at.hp),
    stats: listOf(STATS, (i) => u16(bytes, at.stats + i * 2)),
    evs: listOf(STATS, (i) => u16(bytes, at.evs + i * 2)),
    friendship: u16(bytes, at.friendship),
    contest: listOf(CONTESTS, (i) => u8(bytes, at.contest + i)),
    ranks: listOf(CONTESTS, (i) => u8(bytes, at.ranks + i)),
    sheen: u8(bytes, at.sheen),
    pokerus: u8(bytes, at.pokerus),
    flagAmari: u8(bytes, at.flagAmari),
    markings: u8(bytes, at.markings),
    para1Amari: u16(bytes, at.para1Amari),
    amari: u16(bytes, at.amari),
    event: u32(bytes, at.event) !== 0,
    shadowId: u16(bytes, at.shadowId),
    ...(game === "xd" ? readXd(bytes) : readColosseum(bytes)),
  };
}

function writeColosseum(bytes: Uint8Array, pokemon: PokemonFields): void {
  const { at } = COLOSSEUM;
  const data = dataView(bytes);
  for (let i = 0; i < STATS; i++) data.setUint16(at.ivs + i * 2, pokemon.ivs[i]!);
  for (let i = 0; i < RIBBONS; i++) bytes[at.ribbons + i] = pokemon.ribbons[i] ? 1 : 0;
  bytes[at.ribbonSpare] = pokemon.ribbonSpare & 15;
  bytes[at.egg] = Number(pokemon.egg);
  bytes[at.ability] = Number(pokemon.abilitySlot === 1);
  bytes[at.invalid] = Number(pokemon.invalid);
  data.setInt32(at.heartGauge, PURIFIED_GAUGE);
}

function writeXd(bytes: Uint8Array, pokemon: PokemonFields): void {
  const { at, flag } = XD;
  bytes.set(pokemon.ivs, at.ivs);
  let ribbons = pokemon.ribbonSpare & 15;
  for (let i = 0; i < RIBBONS; i++) if (pokemon.ribbons[i]) ribbons |= 0x8000 >> i;
  dataView(bytes).setUint16(at.ribbons, ribbons);
  bytes[at.flags] =
    (pokemon.egg ? flag.egg : 0) |
    (pokemon.abilitySlot === 1 ? flag.secondAbility : 0) |
    (pokemon.invalid ? flag.invalid : 0);
}

function isWhole({ attest, stats, evs, ivs, contest, ranks, ...rest }: Partial<PokemonFields>): boolean {
  return (
    attest?.length === 4 &&
    [stats, evs, ivs].every((list) => list?.length === STATS) &&
    [contest, ranks].every((list) => list?.length === CONTESTS) &&
    [rest.otName, rest.nickname, rest.nicknameOrg, rest.moves, rest.ribbons].every(Array.isArray) &&
    [rest.species, rest.rnd, rest.otId, rest.exp, rest.level].every(Number.isInteger)
  );
}

/** A Pokémon laid out afresh: no Shadow, no status, no Shadow moves and no key item. */
export function write(game: string, pokemon: PokemonFields): Uint8Array {
  if (!isGame(game)) throw new Error("No such game.");
  if (!isWhole(pokemon)) throw new Error("This Pokémon's data is damaged.");
  const { at, size } = layoutOf(game);
  const bytes = new Uint8Array(size);
  const data = dataView(bytes);
  data.setUint16(at.species, speciesFromColosseum(game, pokemon.species));
  data.setUint32(at.rnd, pokemon.rnd);
  bytes.set(pokemon.attest, at.attest);
  data.setUint16(at.metLocation, pokemon.metLocation);
  bytes[at.metLevel] = pokemon.metLevel;
  bytes[at.ball] = pokemon.ball > LAST_BALL ? POKE_BALL : pokemon.ball;
  bytes[at.otGender] = pokemon.otGender;
  data.setUint32(at.trainer, pokemon.otId);
  for (const name of ["otName", "nickname", "nicknameOrg"] as const) {
    writeName(bytes, at[name], textOfUnits(pokemon[name]));
  }
  data.setUint32(at.exp, pokemon.exp);
  bytes[at.level] = pokemon.level;
  data.setUint32(at.conditionAmari, pokemon.conditionAmari);
  const moves = pokemon.moves.filter(({ id, shadow }) => id && !shadow).slice(0, MOVE_SLOTS);
  for (const [slot, { id, pp, ppUps }] of moves.entries()) {
    data.setUint16(at.moves + slot * 4, moveFromColosseum(game, id));
    bytes.set([pp, ppUps], at.moves + slot * 4 + 2);
  }
  data.setUint16(at.item, itemFromColosseum(game, Math.max(0, pokemon.item)));
  data.setUint16(at.hp, pokemon.hp);
  for (let i = 0; i < STATS; i++) {
    data.setUint16(at.stats + i * 2, pokemon.stats[i]!);
    data.setUint16(at.evs + i * 2, pokemon.evs[i]!);
  }
  data.setUint16(at.friendship, pokemon.friendship);
  bytes.set(pokemon.contest, at.contest);
  bytes.set(pokemon.ranks, at.ranks);
  bytes[at.sheen] = pokemon.sheen;
  bytes[at.pokerus] = pokemon.pokerus;
  data.setInt8(at.pokerusDays, pokemon.pokerus & 15 || -1);
  bytes[at.flagAmari] = pokemon.flagAmari;
  bytes[at.markings] = pokemon.markings;
  data.setUint16(at.para1Amari, pokemon.para1Amari);
  data.setUint16(at.amari, pokemon.amari);
  data.setUint32(at.event, Number(pokemon.event));
  (game === "xd" ? writeXd : writeColosseum)(bytes, pokemon);
  return bytes;
}

const NO_GENDER = 2;

/** An empty place, as the games write one. */
export function emptyPokemon(game: GameId): Uint8Array {
  const { at, size } = layoutOf(game);
  const bytes = new Uint8Array(size);
  bytes[at.pokerusDays] = 0xff;
  if (game === "xd") bytes[at.otGender] = NO_GENDER;
  else {
    bytes[at.ball] = POKE_BALL;
    dataView(bytes).setInt32(COLOSSEUM.at.heartGauge, PURIFIED_GAUGE);
  }
  return bytes;
}
