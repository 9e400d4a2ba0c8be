/*
 * Turns a deciphered DS or 3DS Pokémon into an entry of the common record. fromDs takes Generation
 * 4 and fromLater the later ones; both let fieldsOf read the data through the generation's layout,
 * settle the ability, and hand the record to entryOf for its level and stats. From Generation 5
 * on, traitsOf gathers nature, gender and shininess from the data, and gamePersonality makes a new
 * personality from them. That must happen before entryOf, because the stats take their nature from
 * the personality.
 */
import { u8, view } from "../../formats/bytes.ts";
import { load } from "../../generations/data-files.ts";
import { speciesData } from "../../generations/later-species.ts";
import { colosseumMove, FIRST_GEN7, gameName, gameSpecies } from "../../generations/numbering.ts";
import { GENDER, NATURES } from "../../rules/team-sets.ts";
import { becomesSilcoon, UNOWN_LETTERS } from "../../saves/editor/personality.ts";
import { MOVE_SLOTS } from "../../saves/layouts.ts";
import type { PokemonFields } from "../../saves/pokemon/record.ts";
import type { DecipheredPokemon } from "../handheld/cipher.ts";
import { GBA_LETTERS } from "../handheld/gen3-pokemon.ts";
import { codes, NAME_ENDS } from "../handheld/handheld-save.ts";
import { bits, le16, le32, listOf } from "../handheld/little-endian.ts";
import {
  evsAt,
  finished,
  IV_WORD,
  ivsOf,
  type LaterAbility,
  laterAttest,
  named,
  type ReadEntry,
  ribbonsOf,
  unworked,
} from "./entry.ts";
import { formNumber } from "./forms.ts";
import { dsItem, laterItem } from "./items.ts";
import { dsText, unicodeText } from "./names.ts";
import { gamePersonality, type Traits } from "./personality.ts";

/** Pokémon of the DS and 3DS games, read as Pal Park would take them, in reverse. */

type Generation = 4 | 5 | 6 | 7;

const SHARED = { species: 0x08, item: 0x0a, otId: 0x0c, exp: 0x10 };
const DS = {
  ...SHARED,
  personality: 0,
  ability: 0x15,
  language: 0x17,
  evs: 0x18,
  contest: 0x1e,
  sheen: 0x23,
  moves: 0x28,
  pp: 0x30,
  ppUps: 0x34,
  ivs: 0x38,
  form: 0x40,
  nature: 0x41,
  nickname: 0x48,
  nicknameLetters: 11,
  origin: 0x5f,
  otName: 0x68,
  pokerus: 0x82,
  ball: 0x83,
  met: 0x84,
};
/**
 * Typed as DS, so that code going through layoutOf can read either layout. A field that only one
 * of them has belongs in ONLY_DS or ONLY_3DS.
 */
const THREE_DS: typeof DS = {
  ...SHARED,
  personality: 0x18,
  ability: 0x14,
  language: 0xe3,
  evs: 0x1e,
  contest: 0x24,
  sheen: 0x29,
  moves: 0x5a,
  pp: 0x62,
  ppUps: 0x66,
  ivs: 0x74,
  form: 0x1d,
  nature: 0x1c,
  nickname: 0x40,
  nicknameLetters: 13,
  origin: 0xdf,
  otName: 0xb0,
  pokerus: 0x2b,
  ball: 0xdc,
  met: 0xdd,
};
const ONLY_DS = { friendship: 0x14, markings: 0x16, hoennRibbons: 0x3c, hidden: 0x42 };
const ONLY_3DS = {
  abilityNumber: 0x15,
  gen7Markings: 0x16,
  markings: 0x2a,
  ribbons: 0x30,
  ribbonBytes: 10,
  holder: 0x93,
  holderFriendship: 0xa2,
  friendship: 0xca,
};

const HIDDEN_NUMBER = 4;
const LAST_NATIONAL = 807;
const UNOWN = 201;
const WURMPLE = 265;
const [MALE, FEMALE] = [0, 1];

const layoutOf = (generation: Generation) => (generation < 6 ? DS : THREE_DS);
/**
 * The form shares its byte with two other values: bit 0 is the event mark and bits 1 and 2 are the
 * gender. 0x0b is form 1, female, from an event.
 */
const formOf = (data: Uint8Array, generation: Generation): number => u8(data, layoutOf(generation).form) >> 3;

function onDs(data: Uint8Array) {
  // Bits 0 to 19 are five contests of four ranks each, and the other ribbons start at bit 20. A
  // contest's rank is the number of its bits that are set, so 0011 gives 2.
  const ribbons = le32(data, ONLY_DS.hoennRibbons);
  // A contest has a ribbon for each of its four ranks.
  const rankIn = (contest: number) =>
    listOf(4, (rank) => bits(ribbons, contest * 4 + rank, 1)).filter(Boolean).length;
  return {
    friendship: u8(data, ONLY_DS.friendship),
    markings: u8(data, ONLY_DS.markings) & 15,
    ranks: listOf(5, rankIn),
    ribbons: ribbonsOf(ribbons, 20),
  };
}

function on3ds(data: Uint8Array, generation: Generation) {
  // The seventh generation's marks have a colour, in two bits each.
  const coloured = le16(data, ONLY_3DS.gen7Markings);
  // Any colour counts as a set mark: the pairs 01 and 10 for the first two marks give 1 | 2 = 3.
  const marks = listOf(4, (mark) => (bits(coloured, mark * 2, 2) ? 1 << mark : 0));
  // Friendship is the present holder's when the holder byte is set, and otherwise the one at the
  // first offset for it. Contest ranks and ribbons are left empty here; fromLater adds a note when
  // there were ribbons.
  return {
    friendship: u8(data, u8(data, ONLY_3DS.holder) ? ONLY_3DS.holderFriendship : ONLY_3DS.friendship),
    markings: generation === 7 ? marks.reduce((all, mark) => all | mark) : u8(data, ONLY_3DS.markings) & 15,
    ranks: listOf(5, () => 0),
    ribbons: ribbonsOf(0, 0),
  };
}

/** Without a nickname it is called as the game writes its species, so that an evolution changes the name. */
function nicknameCodes(data: Uint8Array, generation: Generation): number[] {
  const at = layoutOf(generation);
  const species = speciesData(le16(data, at.species));
  // Generation 4 data is always taken by its stored name, as the bit is only consulted for later
  // generations. An unknown species also falls back to the stored name.
  const isNicknamed = generation === 4 || bits(le32(data, at.ivs), IV_WORD.nicknamed, 1) === 1;
  if (species && !isNicknamed) return [...gameName(species.name)].map((letter) => letter.charCodeAt(0));
  return codes(data, at.nickname, at.nicknameLetters, NAME_ENDS[generation]);
}

/**
 * Fills the whole record except for what the callers settle: abilitySlot is 0 for now, rnd is
 * still the save's own, and level, hp and stats are zeros until finished replaces them.
 */
function fieldsOf({ data, whole }: DecipheredPokemon, generation: Generation): PokemonFields {
  const at = layoutOf(generation);
  const national = le16(data, at.species);
  // In Generations 5 and 6 a number from the seventh generation can't be real, so it becomes
  // species 0, which marks the record invalid below.
  const last = generation === 5 || generation === 6 ? FIRST_GEN7 - 1 : LAST_NATIONAL;
  const species = national <= last ? gameSpecies(national) : 0;
  const ivWord = le32(data, at.ivs);
  const text = generation === 4 ? dsText : unicodeText;
  // The name is cut before it is converted. The met byte holds the level in its low seven bits and
  // the trainer's gender in the top one: 0x85 is level 5 and gender 1. Moves that come out as 0
  // are dropped, so the list may be shorter than MOVE_SLOTS.
  return {
    ...unworked(),
    ...named(text(nicknameCodes(data, generation).slice(0, GBA_LETTERS.nickname))),
    ...(generation < 6 ? onDs(data) : on3ds(data, generation)),
    game: { 4: "ds", 5: "bw", 6: "3ds", 7: "3ds" }[generation],
    species,
    rnd: le32(data, at.personality),
    attest: laterAttest(u8(data, at.origin), u8(data, at.language)),
    metLocation: 0,
    metLevel: bits(u8(data, at.met), 0, 7),
    ball: u8(data, at.ball),
    otGender: bits(u8(data, at.met), 7, 1),
    otId: le32(data, at.otId),
    otName: text(codes(data, at.otName, GBA_LETTERS.otName, NAME_ENDS[generation])),
    exp: le32(data, at.exp),
    moves: listOf(MOVE_SLOTS, (slot) => ({
      id: colosseumMove(le16(data, at.moves + slot * 2)),
      pp: u8(data, at.pp + slot),
      ppUps: Math.min(u8(data, at.ppUps + slot), 3),
      shadow: false,
    })).filter(({ id }) => id),
    item: (generation === 4 ? dsItem : laterItem)(le16(data, at.item)),
    evs: evsAt(data, at.evs),
    ivs: ivsOf(ivWord),
    contest: [...view(data, at.contest, 5)],
    sheen: u8(data, at.sheen),
    pokerus: u8(data, at.pokerus),
    egg: bits(ivWord, IV_WORD.egg, 1) === 1,
    abilitySlot: 0,
    invalid: !whole || species === 0,
    event: bits(u8(data, at.form), 0, 1) === 1,
    ribbonSpare: 0,
    conditionAmari: 0,
    flagAmari: 0,
    para1Amari: 0,
    amari: 0,
  };
}

/**
 * Needs the final rnd, since finished takes the nature for the stats from it. An item counts as
 * lost when the save has one but its conversion gave 0.
 */
const entryOf = (data: Uint8Array, generation: Generation, pokemon: PokemonFields): ReadEntry => ({
  pokemon: finished(pokemon),
  form: formOf(data, generation),
  heldLost: le16(data, SHARED.item) !== 0 && pokemon.item === 0,
});

export function fromDs(mon: DecipheredPokemon): ReadEntry {
  const { species, abilities } = load(4);
  const name = abilities[u8(mon.data, DS.ability)]?.name ?? "";
  // The slot is the place of the ability's name in the species' own list. A name that isn't there
  // gives -1, which becomes slot 0 below.
  const slot = species[le16(mon.data, DS.species)]?.abilities.indexOf(name) ?? 0;
  return entryOf(mon.data, 4, { ...fieldsOf(mon, 4), abilitySlot: Math.max(slot, 0) });
}

/** `number` is a National number, or that of a form with abilities of its own. */
function laterAbility(number: number, ability: number, isHidden: boolean): LaterAbility {
  const name = (load(6).abilities[ability] ?? load(7).abilities[ability])?.name ?? "";
  const usual = speciesData(number)?.abilities ?? [];
  const hiddenName = load(6).species[number]?.hidden ?? load(7).species[number]?.hidden ?? "";
  const slot = usual.indexOf(name);
  // An unknown ability and a species without a hidden one both give an empty name, and those two
  // must not count as a match.
  const isTheHiddenOne = name !== "" && name === hiddenName;
  // Species without a hidden ability carry the flag too, with their usual one.
  if (slot < 0 ? isHidden || isTheHiddenOne : isHidden && isTheHiddenOne) {
    return { slot: 0, name, hidden: name || hiddenName, missing: null };
  }
  // With the usual abilities A and B, B gives slot 1 and nothing missing, while a C that isn't
  // hidden gives slot 0 and A as what it comes with instead. An ability without a known name
  // reports nothing missing.
  return { slot: Math.max(slot, 0), name, hidden: null, missing: (slot < 0 && name && usual[0]) || null };
}

function genderWish(national: number, gender: number): Traits["gender"] {
  const share = speciesData(national)?.gender;
  if (typeof share !== "number" || (gender !== MALE && gender !== FEMALE)) return undefined;
  // A share of 50 gives 128 - 1 = 127, and 12.5 gives 31. Species whose ratio isn't strictly
  // between the two GENDER bounds have no gender to choose, so no wish is made.
  const ratio = Math.round(share * 2.56) - 1;
  return ratio > GENDER.male && ratio < GENDER.female ? { female: gender === FEMALE, ratio } : undefined;
}

function traitsOf(data: Uint8Array, generation: Generation, { rnd, otId }: PokemonFields): Traits {
  const at = layoutOf(generation);
  const national = le16(data, at.species);
  // The nature has a byte of its own here; only a value out of range falls back to the
  // personality.
  const nature = u8(data, at.nature);
  const form = formOf(data, generation);
  // The halves of both numbers combined, with the upper bits masked off. For otId 0x00070005 and
  // rnd 0x00010008 it is 7 ^ 5 ^ 1 ^ 8 = 11: shiny under the later limit of 16, but not under
  // Generation 5's limit of 8.
  const apart = ((otId >>> 16) ^ otId ^ (rnd >>> 16) ^ rnd) & 0xffff;
  return {
    nature: nature < NATURES.length ? nature : rnd % NATURES.length,
    shiny: apart < (generation === 5 ? 8 : 16),
    gender: genderWish(national, bits(u8(data, at.form), 1, 2)),
    letter: national === UNOWN && form < UNOWN_LETTERS ? form : undefined,
    // The first word: the personality on the DS, the encryption constant on the 3DS.
    silcoon: national === WURMPLE ? becomesSilcoon(le32(data, 0)) : undefined,
  };
}

export function fromLater(mon: DecipheredPokemon, generation: 5 | 6 | 7): ReadEntry {
  const { data } = mon;
  const fields = fieldsOf(mon, generation);
  const national = le16(data, SHARED.species);
  // A form with a row in the data files is looked up by its own number, as its abilities may
  // differ; formNumber's 0 falls back to the species.
  const ability = laterAbility(
    formNumber(national, formOf(data, generation)) || national,
    u8(data, layoutOf(generation).ability),
    generation === 5
      ? Boolean(u8(data, ONLY_DS.hidden) & 1)
      : u8(data, ONLY_3DS.abilityNumber) === HIDDEN_NUMBER,
  );
  const notes: string[] = [];
  // Measured on the uncut codes, because the name in fields is already shortened.
  if (nicknameCodes(data, generation).length > GBA_LETTERS.nickname) {
    notes.push(`Its name is cut to 10 letters, as the game has them: ${fields.nicknameText}.`);
  }
  // DS data has other fields at these offsets, so Generation 5 must not be tested here.
  if (generation > 5 && view(data, ONLY_3DS.ribbons, ONLY_3DS.ribbonBytes).some(Boolean)) {
    notes.push("Its ribbons stay behind: the game has only the GBA games' ribbons.");
  }
  // The traits are read from the save's own personality, so shininess is judged before rnd is
  // replaced.
  const rnd = gamePersonality(fields.rnd, fields.otId, traitsOf(data, generation, fields));
  return { ...entryOf(data, generation, { ...fields, rnd, abilitySlot: ability.slot }), ability, notes };
}
