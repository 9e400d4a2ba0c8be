/*
 * Decides from a file's bytes whether it can stand as a GBA BIOS or a Game Pak dump. The readers
 * throw a sentence naming the file when it is neither, and return its facts, with a warning where
 * it is only unexpected. `checkBios` and `checkGamePak` run the same readers through `checked`,
 * for callers that show how a file stands instead of stopping. No result is kept here, so a later
 * call reads the file again.
 */
import { createHash } from "node:crypto";
import { basename } from "node:path";
import { latin1 } from "../../formats/bytes.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { readSmallFile, readStart } from "../handheld/chosen-file.ts";
import type { Gen3Game } from "../handheld/gen3-save.ts";
import { listOf } from "../handheld/little-endian.ts";

/** The player's dumps of a GBA's BIOS and of a Game Pak. A warning never refuses one. */

export type Bios = { name: string; warning?: string };
export type GamePak = Bios & { title: string; code: string; ereader?: true };
/**
 * Callers tell the two apart with `"error" in`, so no facts may have a key of that name.
 */
export type Checked<Facts> = Facts | { error: string };

const BIOS_SIZE = 16384;
const KNOWN_BIOS_SHA1 = "300c20df6731a33952ded8c436f7f186d25d3492";
const VECTORS = 7;
const ARM_BRANCH = 0xea;

const HEADER = { size: 0xc0, title: 0xa0, code: 0xac, maker: 0xb0, fixed: 0xb2 };
const FIXED_VALUE = 0x96;

/** By the first three letters of a game code; the fourth is its region. */
export const POKEMON_PAKS = new Map<string, { name: string; game: Gen3Game }>([
  ["AXV", { name: "Pokémon Ruby", game: "rs" }],
  ["AXP", { name: "Pokémon Sapphire", game: "rs" }],
  ["BPE", { name: "Pokémon Emerald", game: "e" }],
  ["BPR", { name: "Pokémon FireRed", game: "frlg" }],
  ["BPG", { name: "Pokémon LeafGreen", game: "frlg" }],
]);
const E_READERS: Record<string, string> = { PSAE: "e-Reader", PSAJ: "Card e-Reader+", PEAJ: "Card e-Reader" };
const REGIONS: Record<string, string> = {
  E: "English",
  J: "Japanese",
  D: "German",
  F: "French",
  I: "Italian",
  S: "Spanish",
  P: "European",
};

/**
 * Catches only what `read` throws before it returns: the rejection of a promise would get past it.
 */
export function checked<Facts>(read: () => Facts): Checked<Facts> {
  try {
    return read();
  } catch (error) {
    return { error: asError(error).message };
  }
}

export function readBios(file: string): Bios {
  const bytes = readSmallFile(file, BIOS_SIZE);
  // A missing result fails here too, since `undefined` isn't 16384.
  if (bytes?.length !== BIOS_SIZE) throw new Error(`${basename(file)} isn't a GBA BIOS: a BIOS is 16 KB.`);
  // Words are little-endian, so word 1 is judged by bytes 7 and 6: the ARM branch opcode on top,
  // then a zero that keeps the jump forward and short. 16384 zero bytes have the right size but
  // fail here.
  const branches = listOf(VECTORS, (word) => bytes[word * 4 + 3] === ARM_BRANCH && bytes[word * 4 + 2] === 0);
  if (branches.includes(false)) throw new Error(`${basename(file)} isn't a GBA BIOS.`);
  if (createHash("sha1").update(bytes).digest("hex") === KNOWN_BIOS_SHA1)
    return { name: "Game Boy Advance BIOS" };
  return {
    name: "GBA BIOS",
    warning:
      "This isn't the BIOS dump we know. If the game can't connect to the GBA, use a dump of a Game Boy Advance's own BIOS.",
  };
}

export function readGamePak(file: string): GamePak {
  const header = readStart(file, HEADER.size);
  // The fixed byte is at 0xb2, so a file cut to 0xb2 bytes ends just before it and is refused.
  if (header[HEADER.fixed] !== FIXED_VALUE) throw new Error(`${basename(file)} isn't a GBA game.`);
  // `to` is exclusive: the title has 0xac - 0xa0 = 12 bytes and the code 4. Text ends at the first
  // NUL.
  const field = (from: number, to: number) => latin1(header, from, to).split("\0")[0]!.trim();
  const title = field(HEADER.title, HEADER.code);
  const code = field(HEADER.code, HEADER.maker);
  const reader = E_READERS[code];
  if (reader) return { title, code, name: reader, ereader: true };
  const pokemon = POKEMON_PAKS.get(code.slice(0, 3));
  if (!pokemon) {
    const warning =
      "This isn't a Pokémon game that links with Colosseum or XD: Ruby, Sapphire, Emerald, FireRed or LeafGreen.";
    return { title, code, name: title || code, warning };
  }
  // "BPED" gives "Pokémon Emerald (German)" and a warning, while "BPGX" shows its bare letter. A
  // code of three letters has no region, and so no warning.
  const region = code[3];
  const pak = { title, code, name: region ? `${pokemon.name} (${REGIONS[region] ?? region})` : pokemon.name };
  if (!region || region === "E") return pak;
  return {
    ...pak,
    warning: "This copy of the game is the English one: it links with the English GBA games.",
  };
}

export const checkBios = (file: string): Checked<Bios> => checked(() => readBios(file));
export const checkGamePak = (file: string): Checked<GamePak> => checked(() => readGamePak(file));
