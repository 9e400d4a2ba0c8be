import { u8, u16 } from "../../formats/bytes.ts";
import {
  type GenerationFile,
  type LevelMove,
  type SpeciesEntry,
  STAT_KEYS,
} from "../../generations/data-types.ts";
import { FIRST_NEW_MOVE, looseName, nameKey, OWN_LAST } from "../../generations/numbering.ts";

export type TableSpecies = { id: number; national: number; row: Uint8Array };

/** What the later generations need of the tables of Colosseum's disc. Names are keyed by `nameKey`. */
export type GameTables = {
  species: readonly TableSpecies[];
  /** The lowest number for each name. */
  moves: ReadonlyMap<string, number>;
  /** By move number, 0 to 357. */
  moveRows: readonly Uint8Array[];
  abilities: ReadonlyMap<string, number>;
  types: readonly string[];
};

const SPECIES_ROW = { baseExp: 0x06, abilities: 0x32, stats: 0x84, levelUp: 0xba };
/** The level-up moves a species row holds, and all that a species may have with those of the expansion file. */
export const LEVEL_MOVES = 20;
export const ALL_LEVEL_MOVES = 60;

export const rowBaseExp = (row: Uint8Array): number => u16(row, SPECIES_ROW.baseExp);
export const rowAbilities = (row: Uint8Array): number[] =>
  [0, 1].map((slot) => u8(row, SPECIES_ROW.abilities + slot));
export const rowStats = (row: Uint8Array): number[] =>
  STAT_KEYS.map((_, stat) => u16(row, SPECIES_ROW.stats + stat * 2));

/** Where XD's rows have what a level teaches. */
export const XD_LEVEL_UP = 0xc4;

export function rowLevelUp(row: Uint8Array, first = SPECIES_ROW.levelUp): LevelMove[] {
  const places = Array.from({ length: LEVEL_MOVES }, (_, slot) => first + slot * 4);
  return places
    .map((at): LevelMove => [u8(row, at), u16(row, at + 2)])
    .filter(([level, move]) => level && move);
}

export const ownRows = (tables: GameTables): TableSpecies[] =>
  tables.species.filter(({ national }) => national >= 1 && national <= OWN_LAST);

/** The game's own Pokémon, each with a generation's entry for it. */
export const ownEntries = (
  tables: GameTables,
  data: GenerationFile,
): (TableSpecies & { entry: SpeciesEntry })[] =>
  ownRows(tables).flatMap((species) => {
    const entry = data.species[species.national];
    return entry ? [{ ...species, entry }] : [];
  });

/** One of the game's 354 Pokémon moves by its name; 0 when it has none of that name. */
export function gameMove({ moves }: GameTables, name: string): number {
  const id = moves.get(nameKey(name)) ?? [...moves].find(([key]) => looseName(key) === looseName(name))?.[1];
  return id !== undefined && id < FIRST_NEW_MOVE ? id : 0;
}
