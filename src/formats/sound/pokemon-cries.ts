/** Pokémon's cries as WAV files, from either game's disc. */
import { type Disc, withDisc } from "../disc/disc.ts";
import { isXd } from "../disc/game-tables.ts";
import { imageStamp } from "../disc/image-file.ts";
import { decodeCry, locate, readTables } from "./colosseum-cries.ts";
import { wav } from "./wav.ts";
import * as xd from "./xd-cries.ts";

/** What the two games' cries have in common. */
type Cries = {
  voices: ReadonlyMap<number, number>;
  has(sound: number): boolean;
  wav(disc: Disc, sound: number): Uint8Array | null;
};

function readCries(disc: Disc): Cries {
  if (!isXd(disc)) {
    const tables = readTables(disc);
    return {
      voices: tables.voices,
      has: (sound) => locate(tables, sound) !== null,
      wav: (open, sound) => decodeCry(open, tables, sound)?.wav ?? null,
    };
  }
  const tables = xd.readCryTables(disc);
  return {
    voices: tables.voices,
    has: (sound) => xd.locateCry(tables, sound) !== null,
    wav(open, sound) {
      const cry = xd.decodeCry(open, tables, sound);
      return cry && wav(cry.samples, cry.rate);
    },
  };
}

export type CryTables = Pick<Cries, "voices" | "has">;

type CriesReader = {
  /** For many questions at once: `soundOf` looks each time whether the disc is still the same. */
  tablesOf(rom: string): CryTables;
  /** The sound id of the cry of a National Pokédex number, or null. */
  soundOf(rom: string, national: number): number | null;
  wav(rom: string, sound: number): Uint8Array | null;
};

/** A reader that keeps the last disc's tables and the last cry. */
export function create(): CriesReader {
  let held: { stamp: string; cries: Cries } | null = null;
  let last: { stamp: string; sound: number; wav: Uint8Array | null } | null = null;

  function read(rom: string, stamp: string): Cries {
    if (held?.stamp !== stamp) held = { stamp, cries: withDisc(rom, readCries) };
    return held.cries;
  }

  return {
    tablesOf: (rom) => read(rom, imageStamp(rom)),
    soundOf: (rom, national) => read(rom, imageStamp(rom)).voices.get(national) ?? null,
    wav(rom, sound) {
      const stamp = imageStamp(rom);
      if (last?.stamp === stamp && last.sound === sound) return last.wav;
      const cries = read(rom, stamp);
      last = { stamp, sound, wav: withDisc(rom, (disc) => cries.wav(disc, sound)) };
      return last.wav;
    },
  };
}
