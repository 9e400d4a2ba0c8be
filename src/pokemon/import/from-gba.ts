/*
 * Turns one stored Generation 3 record into the entry that the import judges and shows. The bytes
 * are made plain first, then the fields are picked out by offset and bit position and laid over a
 * set of defaults. A damaged or unknown Pokémon isn't refused here but marked `invalid`, so that a
 * later step can still show it and say why it can't come.
 */
import { u8, view } from "../../formats/bytes.ts";
import { FIRST_LATER_ROW, numberOf } from "../../generations/numbering.ts";
import { MOVE_SLOTS } from "../../saves/layouts.ts";
import { fromGba as gbaName } from "../handheld/gba-text.ts";
import {
  GBA_AT as AT,
  checksumOf,
  GBA_FLAG,
  GBA_LETTERS,
  GBA_SIZE,
  plainOf,
} from "../handheld/gen3-pokemon.ts";
import { bits, le16, le32, listOf } from "../handheld/little-endian.ts";
import {
  evsAt,
  finished,
  gbaAttest,
  IV_WORD,
  ivsOf,
  named,
  type ReadEntry,
  ribbonsOf,
  unworked,
} from "./entry.ts";

/**
 * The number just below the first later row marks an egg, so it counts as known without `numberOf`
 * being asked.
 */
const EGG = FIRST_LATER_ROW - 1;
/** The status word's bits for sleep, poison and the like. */
const AILMENTS = 0xfff;

/** A stored Pokémon of a box or the party, as Colosseum's own trade reads it. */
export function fromGba(stored: Uint8Array): ReadEntry {
  const data = plainOf(stored);
  // Only a party record is long enough to hold the level and the status word. For a shorter one
  // both are set to 0 rather than read past its end.
  const inParty = data.length >= GBA_SIZE.party;
  const species = le16(data, AT.species);
  const flags = u8(data, AT.flags);
  const language = u8(data, AT.language);
  const origins = le16(data, AT.origins);
  const ivWord = le32(data, AT.ivs);
  const ribbons = le32(data, AT.ribbons);
  const isKnown = species === EGG || (species < EGG && numberOf(species) > 0);
  // The defaults and the name come first so that the fields after them win. Empty moves are
  // filtered out only once the list is built, so each move keeps the PP of its own slot: with slot
  // 1 empty, the move in slot 2 still reads its PP Ups from bits 4 and 5.
  const pokemon = finished({
    ...unworked(),
    ...named(gbaName(data.subarray(AT.nickname), GBA_LETTERS.nickname, language)),
    game: "gba",
    species,
    rnd: le32(data, AT.personality),
    attest: gbaAttest(bits(origins, 7, 4), language),
    metLocation: u8(data, AT.metLocation),
    metLevel: bits(origins, 0, 7),
    ball: bits(origins, 11, 4),
    otGender: bits(origins, 15, 1),
    otId: le32(data, AT.otId),
    otName: gbaName(data.subarray(AT.otName), GBA_LETTERS.otName, language),
    exp: le32(data, AT.exp),
    level: inParty ? u8(data, AT.level) : 0,
    conditionAmari: inParty ? (le32(data, AT.status) & ~AILMENTS) >>> 0 : 0,
    moves: listOf(MOVE_SLOTS, (slot) => ({
      id: le16(data, AT.moves + slot * 2),
      pp: u8(data, AT.pp + slot),
      ppUps: bits(u8(data, AT.ppUps), slot * 2, 2),
      shadow: false,
    })).filter(({ id }) => id),
    item: le16(data, AT.item),
    evs: evsAt(data, AT.evs),
    ivs: ivsOf(ivWord),
    friendship: u8(data, AT.friendship),
    contest: [...view(data, AT.contest, 5)],
    ranks: listOf(5, (contest) => bits(ribbons, contest * 3, 3)),
    sheen: u8(data, AT.sheen),
    ribbons: ribbonsOf(ribbons, 15),
    ribbonSpare: bits(ribbons, 27, 4),
    pokerus: u8(data, AT.pokerus),
    egg: Boolean(bits(ivWord, IV_WORD.egg, 1) || flags & GBA_FLAG.egg) || species === EGG,
    abilitySlot: bits(ivWord, IV_WORD.ability, 1),
    invalid: Boolean(flags & GBA_FLAG.badEgg) || checksumOf(data) !== le16(data, AT.checksum) || !isKnown,
    flagAmari: flags >> 3,
    markings: u8(data, AT.markings),
    para1Amari: le16(data, AT.growthSpare),
    amari: le16(data, AT.spare),
    event: bits(ribbons, 31, 1) === 1,
  });
  return { pokemon, form: 0 };
}
