/** The species table of either game, as numbers. */
import { u8, u16, u32, view } from "../bytes.ts";
import { ABILITY_MESSAGES, SPECIES, TABLES, table } from "./game-tables.ts";
import { messageNames } from "./messages.ts";

export const NATIONAL_UNOWN = 201;
export const EVOLUTION_SIZE = 6;

const MOST_XD_SPECIES = 1024;
const ROW_EVOLUTIONS = 5;
const BULBASAUR_HP = 45;
const SHARED = { catchRate: 0x01, national: 0x12, name: 0x18, model: 0x2c, types: 0x30, abilities: 0x32 };
const COLOSSEUM = { height: 0x0a, weight: 0x0c, stats: 0x84, evolutions: 0x9c };
const XD = { height: 0x08, weight: 0x0a, stats: 0x8e, evolutions: 0xa6 };

export type SpeciesRow = {
  /** The game's own species number. */
  id: number;
  national: number;
  name: string;
  /** A view of the table. */
  row: Uint8Array;
  types: [number, number];
  abilities: string[];
  /** Colosseum: feet × 100 + inches, and tenths of a pound. XD: tenths of a metre and of a kilogram. */
  height: number;
  weight: number;
  catchRate: number;
  stats: number[];
  evolutions: RowEvolution[];
  model: number;
};

export type RowEvolution = { into: number; bytes: Uint8Array };

/** The entries that count, of evolution entries lying one after another. */
export function evolutionsIn(bytes: Uint8Array): RowEvolution[] {
  const found: RowEvolution[] = [];
  for (let at = 0; at + EVOLUTION_SIZE <= bytes.length; at += EVOLUTION_SIZE) {
    const into = u16(bytes, at + 4);
    if (u8(bytes, at) && into) found.push({ into, bytes: view(bytes, at, EVOLUTION_SIZE) });
  }
  return found;
}

/** Every row of common_rel's data section that has a National number and a name, in the table's order. */
export function readSpeciesTable(data: Uint8Array, xd: boolean): SpeciesRow[] {
  const text = messageNames(data, xd ? [TABLES.messages] : undefined);
  const { offset, size } = xd ? TABLES.species : SPECIES;
  const count = xd ? table(data, TABLES.species, MOST_XD_SPECIES) : SPECIES.count;
  const fields = xd ? XD : COLOSSEUM;
  const species: SpeciesRow[] = [];
  for (let id = 0; id < count; id++) {
    const row = view(data, offset + id * size, size);
    const national = u16(row, SHARED.national);
    const name = text(u32(row, SHARED.name));
    if (!national || !name) continue;
    const abilities = [u8(row, SHARED.abilities), u8(row, SHARED.abilities + 1)].filter(Boolean);
    species.push({
      id,
      national,
      name,
      row,
      types: [u8(row, SHARED.types), u8(row, SHARED.types + 1)],
      abilities: [...new Set(abilities.map((ability) => text(ABILITY_MESSAGES + ability)))].filter(Boolean),
      height: u16(row, fields.height),
      weight: u16(row, fields.weight),
      catchRate: u8(row, SHARED.catchRate),
      stats: Array.from({ length: 6 }, (_, stat) => u16(row, fields.stats + stat * 2)),
      evolutions: evolutionsIn(view(row, fields.evolutions, ROW_EVOLUTIONS * EVOLUTION_SIZE)),
      model: u32(row, SHARED.model),
    });
  }
  if (species[0]?.national !== 1 || species[0].stats[0] !== BULBASAUR_HP) {
    throw new Error("The Pokémon data on this disc isn't where it should be.");
  }
  return species;
}
