/*
 * Reads a third-generation save and tells what the launcher needs to know of it. `blocks` checks
 * the sections, picks the newer intact copy and joins its pieces; `partyOf`, `boxesOf` and
 * `factsOf` read from the result, and `linkProblem` judges the facts. The joined blocks are
 * copies, so a change has to be written to the file's own bytes, at the offset that `place` gives,
 * and followed by `resum`.
 */
import { basename } from "node:path";
import { dataView, u8, view } from "../../formats/bytes.ts";
import { readSmallFile } from "./chosen-file.ts";
import { text } from "./gba-text.ts";
import { ENGLISH, GBA_AT, GBA_LETTERS, GBA_SIZE, isBlank, speciesOf } from "./gen3-pokemon.ts";
import { BOX_SLOTS, PARTY_SLOTS } from "./handheld-save.ts";
import { le16, le32, listOf } from "./little-endian.ts";

/** Ruby, Sapphire, Emerald, FireRed and LeafGreen: two copies of fourteen sections, in any order. */

const SAVE_SIZE = 0x20000;
/** Some emulators add a few bytes. */
const LONGEST = SAVE_SIZE + 0x100;

export const isGen3Size = (size: number): boolean => size >= SAVE_SIZE && size <= LONGEST;

/** Places in SaveBlock1. `seen` are the Pokédex's two further copies of its seen flags. */
const GAMES = {
  rs: {
    name: "Ruby/Sapphire",
    region: "Hoenn",
    partyCount: 0x234,
    party: 0x238,
    seen: [0x938, 0x3a8c],
    ribbons: 0x3110,
  },
  frlg: {
    name: "FireRed/LeafGreen",
    region: "Kanto",
    partyCount: 0x34,
    party: 0x38,
    seen: [0x5f8, 0x3a18],
    ribbons: 0x309c,
  },
  e: {
    name: "Emerald",
    region: "Hoenn",
    partyCount: 0x234,
    party: 0x238,
    seen: [0x988, 0x3b24],
    ribbons: 0x31a8,
  },
};
export type Gen3Game = keyof typeof GAMES;

/**
 * Each section carries 0xf80 bytes of data; the other offsets are those of its footer.
 */
const SECTION = { size: 0x1000, piece: 0xf80, id: 0xff4, checksum: 0xff6, signature: 0xff8, counter: 0xffc };
const SIGNATURE = 0x08012025;
/** How much of each section its checksum covers. */
const DATA_SIZES = [3884, 3968, 3968, 3968, 3848, 3968, 3968, 3968, 3968, 3968, 3968, 3968, 3968, 2000];
/**
 * Section 0 is SaveBlock2, 1 to 4 are SaveBlock1, and 5 to 13 are the Pokémon storage.
 */
const FIRST_STORAGE_SECTION = 5;

/**
 * The name takes bytes 0 to 7, so the gender follows at 8.
 */
const SB2 = {
  name: 0,
  letters: 8,
  gender: 8,
  warp: 9,
  trainerId: 0xa,
  hours: 0xe,
  minutes: 0x10,
  link: 0xa8,
  code: 0xac,
};
const IN_POKEMON_CENTER = 2;
const SB1 = { money: 0x490, rubyPokedex: 0x1320 };
const HAS_POKEDEX = 2;
const MOST_MONEY = 999999;
/**
 * The names come straight after the Pokémon: 4 + 14 * 30 * 80 = 0x8344.
 */
const STORAGE = { boxes: 14, pokemon: 4, names: 0x8344, letters: 9 };

/** `at`: where each section lies in the file, by its id. */
type Copy = { at: number[]; counter: number };

export type Gen3Blocks = {
  /** The newer intact copy. */
  live: Copy;
  sb1: Uint8Array;
  sb2: Uint8Array;
  storage: Uint8Array;
  gameId: Gen3Game;
  game: (typeof GAMES)[Gen3Game];
};

type Gen3PartyMember = { species: number; level: number; nickname: string };

export type Gen3SaveFacts = {
  game: Gen3Game;
  gameName: string;
  region: string;
  trainer: string;
  gender: "boy" | "girl";
  trainerId: number;
  playTime: string;
  party: Gen3PartyMember[];
  /**
   * The live copy's counter, which the game raises with its saves.
   */
  saves: number;
  /**
   * Means nothing for Ruby and Sapphire, which `linkProblem` therefore leaves out.
   */
  savedInPokemonCenter: boolean;
  linkUnlocked: boolean;
  language: number;
};

/**
 * Adds up 32-bit words, wrapping at 32 bits, then adds the top half to the bottom one: 0x00012345
 * gives 0x2346. `size` has to be a multiple of four, as all of `DATA_SIZES` are.
 */
function sectionSum(bytes: Uint8Array, at: number, size: number): number {
  const data = dataView(bytes);
  let sum = 0;
  for (let word = 0; word < size; word += 4) sum = (sum + data.getUint32(at + word, true)) >>> 0;
  return ((sum >>> 16) + sum) & 0xffff;
}

/**
 * Null as soon as one section fails, since a copy is of use only as a whole.
 */
function intactCopy(bytes: Uint8Array, copy: number): Copy | null {
  const start = copy * DATA_SIZES.length * SECTION.size;
  const counter = le32(bytes, start + SECTION.counter);
  const places: number[] = [];
  for (const at of DATA_SIZES.map((_, index) => start + index * SECTION.size)) {
    const id = le16(bytes, at + SECTION.id);
    const size = DATA_SIZES[id];
    // An id above 13 has no size, and a repeated one is already in `places`. Fourteen sections
    // that pass must therefore be ids 0 to 13, once each.
    if (!size || id in places || le32(bytes, at + SECTION.signature) !== SIGNATURE) return null;
    // Sections of one save share a counter; a differing one means that the copy mixes two saves.
    if (le32(bytes, at + SECTION.counter) !== counter) return null;
    if (le16(bytes, at + SECTION.checksum) !== sectionSum(bytes, at, size)) return null;
    places[id] = at;
  }
  return { at: places, counter };
}

/** Emerald keeps its money's key where Ruby keeps a name; taken for a key, a name gives too much money. */
function gameOf(sb1: Uint8Array, sb2: Uint8Array): Gen3Game {
  const code = le32(sb2, SB2.code);
  // Here 0 stands for Ruby and Sapphire, and 1 for FireRed and LeafGreen. Anything larger is
  // Emerald's key or part of a Ruby name, which the money decides.
  if (code <= 1) return code ? "frlg" : "rs";
  const money = le32(sb1, SB1.money);
  // Ruby's money is plain and already in range, and taking the name for a key pushes it out. The
  // `>>> 0` matters: XOR can give a negative number, which would pass for a small sum.
  return money <= MOST_MONEY && (money ^ code) >>> 0 > MOST_MONEY ? "rs" : "e";
}

export function blocks(bytes: Uint8Array): Gen3Blocks {
  const notOne = "This isn't a Pokémon Ruby, Sapphire, Emerald, FireRed or LeafGreen save";
  if (bytes.length < SAVE_SIZE) throw new Error(`${notOne}: it's too small.`);
  // A broken copy drops out, so the older one serves when the newer is damaged. With equal
  // counters the first copy wins.
  const [live] = [0, 1]
    .flatMap((copy) => intactCopy(bytes, copy) ?? [])
    .sort((a, b) => b.counter - a.counter);
  if (!live) throw new Error(`${notOne}, or it's damaged.`);
  // Whole pieces are joined, even where the checksum covers less, so that offsets step evenly by
  // 0xf80. Byte 0x3110 of SaveBlock1 is thus 0x290 into section 4.
  const joined = (from: number, to?: number) =>
    Buffer.concat(live.at.slice(from, to).map((at) => view(bytes, at, SECTION.piece)));
  const sb2 = joined(0, 1);
  const sb1 = joined(1, FIRST_STORAGE_SECTION);
  const gameId = gameOf(sb1, sb2);
  return { live, sb1, sb2, storage: joined(FIRST_STORAGE_SECTION), gameId, game: GAMES[gameId] };
}

/** The party's Pokémon as stored. */
export const partyOf = ({ sb1, game }: Gen3Blocks): Uint8Array[] =>
  listOf(Math.min(u8(sb1, game.partyCount), PARTY_SLOTS), (slot) =>
    view(sb1, game.party + slot * GBA_SIZE.party, GBA_SIZE.party),
  ).filter((stored) => !isBlank(stored));

/** That of the player's own Pokémon: the save itself doesn't note it. */
function languageOf(save: Gen3Blocks): number {
  const trainerId = le32(save.sb2, SB2.trainerId);
  // Compares all 32 bits of the trainer's ID, so that a traded Pokémon's language isn't taken for
  // the player's. With none of their own in the party, English is assumed.
  const own = partyOf(save).find((stored) => le32(stored, GBA_AT.otId) === trainerId);
  return own ? u8(own, GBA_AT.language) : ENGLISH;
}

/**
 * Slots keep their places, with null for an empty one, so an index is still the slot's number in
 * the game.
 */
export function boxesOf(save: Gen3Blocks): { name: string; pokemon: (Uint8Array | null)[] }[] {
  const { storage } = save;
  const language = languageOf(save);
  return listOf(STORAGE.boxes, (box) => ({
    name: text(view(storage, STORAGE.names + box * STORAGE.letters, STORAGE.letters), language),
    pokemon: listOf(BOX_SLOTS, (slot) => {
      // Counted across all boxes: box 1, slot 0 is Pokémon 30, at 4 + 30 * 80 = 2404. One may
      // straddle two sections, which is why the pieces are joined first.
      const stored = view(storage, STORAGE.pokemon + (box * BOX_SLOTS + slot) * GBA_SIZE.box, GBA_SIZE.box);
      // The blank test comes first because it needs no deciphering.
      return isBlank(stored) || speciesOf(stored) === 0 ? null : stored;
    }),
  }));
}

export function factsOf(save: Gen3Blocks): Gen3SaveFacts {
  const { live, sb1, sb2, gameId, game } = save;
  const party = partyOf(save).map((stored) => ({
    species: speciesOf(stored),
    level: u8(stored, GBA_AT.level),
    nickname: text(view(stored, GBA_AT.nickname, GBA_LETTERS.nickname), u8(stored, GBA_AT.language)),
  }));
  const language = languageOf(save);
  // `trainerId` is only the lower 16 bits, the number shown to the player. The link is noted in
  // SaveBlock1 by Ruby and Sapphire, and in SaveBlock2 by the others.
  return {
    game: gameId,
    gameName: game.name,
    region: game.region,
    trainer: text(view(sb2, SB2.name, SB2.letters), language),
    gender: u8(sb2, SB2.gender) ? "girl" : "boy",
    trainerId: le16(sb2, SB2.trainerId),
    playTime: `${le16(sb2, SB2.hours)}:${String(u8(sb2, SB2.minutes)).padStart(2, "0")}`,
    party,
    saves: live.counter,
    savedInPokemonCenter: Boolean(u8(sb2, SB2.warp) & IN_POKEMON_CENTER),
    linkUnlocked: Boolean(gameId === "rs" ? u8(sb1, SB1.rubyPokedex) & HAS_POKEDEX : u8(sb2, SB2.link) & 1),
    language,
  };
}

/**
 * Refuses a file that is too long before reading its contents; one that is too short is left to
 * `blocks`.
 */
export function readGen3Bytes(file: string): Uint8Array {
  const bytes = readSmallFile(file, LONGEST);
  if (!bytes) throw new Error(`${basename(file)} isn't a GBA save: it's too big.`);
  return bytes;
}

export const readGen3 = (file: string): Gen3SaveFacts => factsOf(blocks(readGen3Bytes(file)));

/** What stops a GameCube game from linking with a save; empty for nothing. */
export function linkProblem(
  { game, gameName, savedInPokemonCenter, linkUnlocked, language }: Gen3SaveFacts,
  gameCube = "Colosseum",
): string {
  // Ruby and Sapphire never note where they were saved.
  if (!savedInPokemonCenter && game !== "rs") {
    return `Save inside a Pokémon Center in ${gameName} first: ${gameCube} links only with a game saved there.`;
  }
  // Only the first obstacle is told, so this one shows once the place of saving is right.
  if (!linkUnlocked) {
    const when = game === "frlg" ? "after the National Pokédex" : "once you have the Pokédex";
    return `${gameName} links with ${gameCube} ${when}: carry on in the game first.`;
  }
  return language === ENGLISH ? "" : `This copy of ${gameCube} links with the English GBA games.`;
}

/** Where a byte of a block lies in the file. */
export const place = ({ at }: Copy, block: "sb1" | "sb2", offset: number): number =>
  block === "sb2" ? at[0]! + offset : at[1 + Math.floor(offset / SECTION.piece)]! + (offset % SECTION.piece);

export const storedSum = (bytes: Uint8Array, { at }: Copy, id: number): number =>
  le16(bytes, at[id]! + SECTION.checksum);

/** Sums a copy's sections again, after a change. */
export function resum(bytes: Uint8Array, copy: Copy): void {
  // `at` is indexed by section id, not by order in the file, so the id finds the right length. The
  // sums are written into `bytes` itself.
  for (const [id, at] of copy.at.entries()) {
    dataView(bytes).setUint16(at + SECTION.checksum, sectionSum(bytes, at, DATA_SIZES[id]!), true);
  }
}
