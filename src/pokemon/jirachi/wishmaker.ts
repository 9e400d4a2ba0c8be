/*
 * Turns a gift description and a GBA save into a new save that holds the Pokémon. `problem` says
 * why a save can't take it, and `give` asks it again before anything is made. `give` then seeds
 * `make` from `storedSum`, writes the result into a copy of the save, marks the flags and calls
 * `resum` last. The same save and gift therefore make the same Pokémon. `make` takes its chances
 * from one generator, so the order of its draws is part of the result.
 */
import { copy, dataView, u8 } from "../../formats/bytes.ts";
import { attempt } from "../../main/files/files.ts";
import { MOVE_SLOTS } from "../../saves/layouts.ts";
import { POKEMON_PAKS } from "../gba/dumps.ts";
import { rng } from "../handheld/cipher.ts";
import { GBA_AT as AT, ENGLISH, GBA_FLAG, GBA_SIZE, storedOf } from "../handheld/gen3-pokemon.ts";
import { blocks, factsOf, type Gen3Blocks, place, resum, storedSum } from "../handheld/gen3-save.ts";
import { PARTY_SLOTS } from "../handheld/handheld-save.ts";
import { bits } from "../handheld/little-endian.ts";
import type { JirachiGift } from "./gift.ts";

/** Makes Jirachi as the Bonus Disc's program does, draw for draw, and puts it into a GBA save as that did. */

/** `data`: as a GBA party keeps it. */
export type Jirachi = { item: number; data: Uint8Array };

const NO_MAIL = 0xff;
/** In SaveBlock2; Jirachi is the first bit of this byte of each of the Pokédex's lists. */
const POKEDEX = { caught: 0x28, seen: 0x5c, jirachi: 48 };
/** After the gift ribbons. */
const GIFT_FLAG = 0x21;
/**
 * Two checks share this text: the fourth letter of the cartridge's code, and the language found in
 * the save.
 */
const ENGLISH_ONLY = "WISHMAKER Jirachi goes to North American (English) games only, as on the Bonus Disc.";

/**
 * Moves named by the gift win outright, with zeros dropped. Otherwise the level-up list is walked
 * as a sliding window: with four slots, learning A, B, C, D, E leaves B, C, D, E. The walk ends at
 * the first entry above the gift's level, so the list must be in order of level.
 */
function initialMoves(gift: JirachiGift): number[] {
  if (gift.moves.some(Boolean)) return gift.moves.filter(Boolean);
  let known: number[] = [];
  for (const { level, move } of gift.levelUp) {
    if (level > gift.level) break;
    if (!known.includes(move)) known = [...known, move].slice(-MOVE_SLOTS);
  }
  return known;
}

/**
 * Both `baseStats` and the 5-bit groups of `ivWord` start with HP, from the lowest bits up. For
 * base 100, IV 31 and level 5, `raw` is floor(231 * 5 / 100) = 11: as HP that makes 11 + 5 + 10 =
 * 26, as another stat 16 before the nature.
 */
const statsOf = ({ baseStats, level, natures }: JirachiGift, ivWord: number, personality: number): number[] =>
  baseStats.map((base, stat) => {
    const raw = Math.floor(((2 * base + bits(ivWord, stat * 5, 5)) * level) / 100);
    if (stat === 0) return raw + level + 10;
    // The nature's rows leave out HP, hence `stat - 1`. An entry of 1 adds a tenth: 16 becomes
    // floor(17.6) = 17, and with -1 it becomes 14.
    return Math.floor(((raw + 5) * (100 + 10 * natures[personality % natures.length]![stat - 1]!)) / 100);
  });

export function make(gift: JirachiGift, seed: number): Jirachi {
  const draw = rng(seed);
  // The first draw is the high half. Multiplying keeps the number positive where a shift by 16
  // could turn it negative, and a negative remainder would miss the list of natures.
  const personality = draw() * 0x10000 + draw();
  // Each draw gives 15 bits, which are three IVs, and the top two bits of the word stay clear.
  const ivWord = (draw() & 0x7fff) | ((draw() & 0x7fff) << 15);
  // Draws of 3 to 5 divide to 1, which is odd and picks the first item; 0 to 2 and 6 to 8 pick the
  // second.
  const item = gift.items[Math.floor(draw() / 3) % 2 ? 0 : 1];
  const moves = initialMoves(gift);
  const stats = statsOf(gift, ivWord, personality);

  const plain = new Uint8Array(GBA_SIZE.party);
  const put32 = (at: number, value: number) => dataView(plain).setUint32(at, value, true);
  const put16 = (at: number, ...values: number[]) => {
    for (const [i, value] of values.entries()) dataView(plain).setUint16(at + i * 2, value, true);
  };
  put32(AT.personality, personality);
  put32(AT.otId, gift.otId);
  plain.set(gift.nickname, AT.nickname);
  plain[AT.language] = gift.language;
  plain[AT.flags] = GBA_FLAG.hasSpecies;
  plain.set(gift.otName, AT.otName);
  put16(AT.species, gift.species);
  put16(AT.item, item);
  put32(AT.exp, gift.experience(gift.level));
  plain[AT.friendship] = gift.friendship;
  put16(AT.moves, ...moves);
  // One byte per move, in the order of the moves above. Slots without a move keep the zeros of the
  // new array.
  plain.set(moves.map(gift.pp), AT.pp);
  plain[AT.metLocation] = gift.metLocation;
  // The level has bits 0 to 6, the game 7 to 10, the ball 11 to 14 and the trainer's gender bit
  // 15. Level 5, game 2, ball 4 and gender 0 make 5 + 256 + 8192 = 0x2105.
  put16(AT.origins, gift.level | (gift.metGame << 7) | (gift.ball << 11) | (gift.otGender << 15));
  put32(AT.ivs, ivWord);
  plain[AT.level] = gift.level;
  plain[AT.mail] = NO_MAIL;
  // Current HP starts at the maximum, which is also the first of the stats.
  put16(AT.hp, stats[0]!);
  put16(AT.stats, ...stats);
  return { item, data: storedOf(plain) };
}

/** The disc's seed has 16 bits. */
export const colosseumSeed = (trainerId: number): number => ((trainerId >>> 16) ^ trainerId) & 0xffff;

/** As the disc checked the cartridge. */
function pakProblem(code: string, { gameId }: Gen3Blocks): string {
  const pak = POKEMON_PAKS.get(code.slice(0, 3));
  if (!pak) return "The Game Pak chosen for this save isn't Ruby, Sapphire, Emerald, FireRed or LeafGreen.";
  if (code[3] !== "E") return ENGLISH_ONLY;
  return pak.game === gameId ? "" : "The Game Pak chosen for this socket isn't the game this save is from.";
}

/** Why a save can't take Jirachi; empty when it can. `pakCode` is empty without a Game Pak. */
export function problem(bytes: Uint8Array, pakCode: string): string {
  // `blocks` throws on a save that it can't read, which becomes a message here.
  const save = attempt(() => blocks(bytes));
  if (!save) return "The save file is corrupted.";
  const { sb1, game } = save;
  const aboutPak = pakCode && pakProblem(pakCode, save);
  if (aboutPak) return aboutPak;
  if (factsOf(save).language !== ENGLISH) return ENGLISH_ONLY;
  if (u8(sb1, game.partyCount) >= PARTY_SLOTS) {
    return "Your Pokémon party is full. Put a Pokémon in the PC, save, then try again.";
  }
  return u8(sb1, game.ribbons + GIFT_FLAG) & 1
    ? "You already have been given JIRACHI as a gift. You can only receive one JIRACHI per save."
    : "";
}

/** The whole new save; only its newer copy differs. */
export function give(
  bytes: Uint8Array,
  gift: JirachiGift,
  pakCode: string,
): Jirachi & { buffer: Uint8Array; game: string } {
  const refusal = problem(bytes, pakCode);
  if (refusal) throw new Error(refusal);
  const { live, sb1, game } = blocks(bytes);
  const jirachi = make(gift, storedSum(bytes, live, 0));
  const count = u8(sb1, game.partyCount);
  const buffer = copy(bytes);
  // The count is also the index of the first free slot, and `problem` has already refused a full
  // party.
  buffer.set(jirachi.data, place(live, "sb1", game.party + count * GBA_SIZE.party));
  buffer[place(live, "sb1", game.partyCount)] = count + 1;
  const flags = [
    ...[POKEDEX.caught, POKEDEX.seen].map((list) => place(live, "sb2", list + POKEDEX.jirachi)),
    ...game.seen.map((list) => place(live, "sb1", list + POKEDEX.jirachi)),
    place(live, "sb1", game.ribbons + GIFT_FLAG),
  ];
  // Setting one bit with OR keeps the other seven, which belong to other entries. Byte 48 follows
  // 384 entries, so its first bit is number 385.
  for (const at of flags) buffer[at]! |= 1;
  resum(buffer, live);
  return { ...jirachi, buffer, game: game.name };
}
