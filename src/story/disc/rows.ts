/** A trainer's Pokémon as each game's table holds it, read and written. */
import { copy, dataView, u8, u16 } from "../../formats/bytes.ts";
import { DDPK_STORY_ROW, DPKM_ROW } from "../../formats/disc/decks.ts";
import { HIDDEN_ABILITY, IV_MAX, NATURES } from "../../rules/team-sets.ts";
import { type DiscMember, type Member, TEAM } from "../story-data.ts";

export const COLOSSEUM_ROW = 0x50;
/**
 * Offsets within a row. Two-byte values are big-endian.
 */
const COLOSSEUM = {
  ability: 0,
  gender: 1,
  nature: 2,
  shadow: 3,
  level: 4,
  species: 0x0a,
  ball: 0x0d,
  item: 0x12,
  name: 0x14,
  ivs: 0x1c,
  evs: 0x22,
  moves: 0x36,
};
/**
 * Each move has eight bytes to itself, so the four are at 0x36, 0x3e, 0x46 and 0x4e, and the last
 * ends exactly with the row.
 */
const COLOSSEUM_MOVE_STEP = 8;
const RANDOM = 0xff;
const POKE_BALL = 4;

/**
 * The traits byte packs three values: the ability in bit 0, the gender in bits 1 and 2, and the
 * nature in the five bits above.
 */
const XD = { species: 0, level: 2, item: 4, ivs: 8, evs: 0x0e, moves: 0x14, traits: 0x1e, flags: 0x1f };
/**
 * `others` covers the six low bits, which have no meaning here and which xdRow must carry over.
 */
const XD_FLAG = { random: 0x80, hidden: 0x40, others: 0x3f };
const DDPK = { level: 2, moves: 0x0c };

export function words(bytes: Uint8Array, at: number, count: number, step = 2): number[] {
  const found: number[] = [];
  for (let i = 0; i < count; i++) found.push(u16(bytes, at + i * step));
  return found;
}
const sixBytes = (bytes: Uint8Array, at: number): number[] => [...bytes.subarray(at, at + 6)];
const capped = (ivs: number[]): number[] => ivs.map((iv) => Math.min(iv, IV_MAX));

export const colosseumShadowId = (bytes: Uint8Array): number => u8(bytes, COLOSSEUM.shadow);

/**
 * A missing row, one cut short and one with species 0 all count as an empty place.
 */
export function colosseumRowMember(bytes: Uint8Array | undefined, row: number): DiscMember | null {
  if (!bytes || bytes.length < COLOSSEUM_ROW || !u16(bytes, COLOSSEUM.species)) return null;
  // Null stands for a value that the row leaves open, in contrast to a real 0.
  const chosen = (at: number) => (bytes[at] === RANDOM ? null : u8(bytes, at));
  const ivs = sixBytes(bytes, COLOSSEUM.ivs);
  const shadow = colosseumShadowId(bytes);
  return {
    row,
    species: u16(bytes, COLOSSEUM.species),
    level: u8(bytes, COLOSSEUM.level),
    item: u16(bytes, COLOSSEUM.item),
    moves: words(bytes, COLOSSEUM.moves, 4, COLOSSEUM_MOVE_STEP),
    ability: chosen(COLOSSEUM.ability),
    nature: chosen(COLOSSEUM.nature),
    gender: chosen(COLOSSEUM.gender),
    ivs: ivs.every((iv) => iv === RANDOM) ? null : capped(ivs),
    evs: words(bytes, COLOSSEUM.evs, 6),
    ...(shadow > 0 && { shadow }),
  };
}

/** The disc's row with a member in it, or with none. `nameId` is that of a species of the disc's own. */
export function colosseumRow(base: Uint8Array, member: Member | null, nameId?: number): Uint8Array {
  const row = copy(base);
  const data = dataView(row);
  // For an empty place only the species is cleared. The other bytes stay, as colosseumRowMember
  // looks no further than a species of 0.
  data.setUint16(COLOSSEUM.species, member?.species ?? 0);
  if (!member) return row;
  row[COLOSSEUM.ability] = member.ability ?? RANDOM;
  row[COLOSSEUM.gender] = member.gender ?? RANDOM;
  row[COLOSSEUM.nature] = member.nature ?? RANDOM;
  row[COLOSSEUM.level] = member.level;
  // The row's own ball is kept, and only a row with none gets one.
  row[COLOSSEUM.ball] ||= POKE_BALL;
  data.setUint16(COLOSSEUM.item, member.item);
  // Compared with `base`, because the species in `row` is already the new one. A row whose species
  // stays keeps its own name.
  if (nameId && member.species !== u16(base, COLOSSEUM.species)) data.setUint32(COLOSSEUM.name, nameId);
  // Six bytes of 0xff read back as null, so open IVs survive writing and reading.
  row.set(member.ivs ?? Array(6).fill(RANDOM), COLOSSEUM.ivs);
  for (const [i, ev] of member.evs.entries()) data.setUint16(COLOSSEUM.evs + i * 2, ev);
  for (const [i, move] of member.moves.entries())
    data.setUint16(COLOSSEUM.moves + i * COLOSSEUM_MOVE_STEP, move);
  return row;
}

export function xdRowMember(bytes: Uint8Array | undefined, row: number): DiscMember | null {
  if (!bytes || bytes.length < DPKM_ROW || !u16(bytes, XD.species)) return null;
  const [traits, flags] = [u8(bytes, XD.traits), u8(bytes, XD.flags)];
  // This one flag opens nature, gender and IVs together. Ability and EVs are read regardless.
  const random = (flags & XD_FLAG.random) !== 0;
  return {
    row,
    species: u16(bytes, XD.species),
    level: u8(bytes, XD.level),
    item: u16(bytes, XD.item),
    moves: words(bytes, XD.moves, 4),
    ability: flags & XD_FLAG.hidden ? HIDDEN_ABILITY : traits & 1,
    nature: random ? null : Math.min(traits >> 3, NATURES.length - 1),
    gender: random ? null : (traits >> 1) & 3,
    ivs: random ? null : capped(sixBytes(bytes, XD.ivs)),
    evs: sixBytes(bytes, XD.evs),
  };
}

/** Without `base` for a place that the disc left empty. */
export function xdRow(base: Uint8Array | undefined, member: Member): Uint8Array {
  // A new row starts as zeros, so its flags have no other bits to keep.
  const row = base ? copy(base) : new Uint8Array(DPKM_ROW);
  const data = dataView(row);
  const { nature, gender, ability } = member;
  data.setUint16(XD.species, member.species);
  row[XD.level] = member.level;
  data.setUint16(XD.item, member.item);
  // Clears IVs and EVs in one go, from 8 up to the moves at 0x14, so that a random member leaves
  // no old values behind.
  row.fill(0, XD.ivs, XD.moves);
  // The nature alone decides whether the row is random. With a null nature, the member's gender,
  // IVs and EVs aren't written.
  if (nature !== null) {
    row.set(member.ivs ?? [], XD.ivs);
    row.set(member.evs, XD.evs);
  }
  for (const [i, move] of member.moves.entries()) data.setUint16(XD.moves + i * 2, move);
  // Nature 24, gender 1 and ability 1 give 192 + 2 + 1 = 195, which xdRowMember takes apart into
  // the same three.
  row[XD.traits] = (nature === null ? 0 : nature * 8 + (gender ?? 0) * 2) + Number(ability === 1);
  row[XD.flags] =
    (u8(row, XD.flags) & XD_FLAG.others) |
    (nature === null ? XD_FLAG.random : 0) |
    (ability === HIDDEN_ABILITY ? XD_FLAG.hidden : 0);
  return row;
}

type MemberOf = (index: number) => DiscMember | null;

/** XD's Shadow Pokémon: a row of the story deck, with the level and the Shadow moves of its DDPK row. */
export function xdShadowMember(ddpk: Uint8Array, id: number, storyRow: MemberOf): DiscMember | null {
  const member = storyRow(u16(ddpk, DDPK_STORY_ROW));
  // An empty story row gives null. A DDPK level of 0 leaves the level of the story row in force.
  return (
    member && {
      ...member,
      shadow: id,
      level: u8(ddpk, DDPK.level) || member.level,
      shadowMoves: words(ddpk, DDPK.moves, 4),
    }
  );
}

/** An XD trainer's places: Shadow ids where the flag of the place is set, else rows of its deck. */
export type XdPlaces = { flags: number; slots: readonly number[] };

/**
 * Bit k of the flags belongs to place k: with flags of 2, the second value is a Shadow id and the
 * others are rows. A value of 0 is an empty place whatever its flag, and stays as null so that the
 * places keep their numbers.
 */
export const xdTeam = ({ flags, slots }: XdPlaces, row: MemberOf, shadow: MemberOf): (DiscMember | null)[] =>
  slots.slice(0, TEAM).map((value, k) => (value ? ((flags >> k) & 1 ? shadow : row)(value) : null));
