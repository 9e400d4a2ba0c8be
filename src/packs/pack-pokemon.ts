/** A Pokémon that the game lacks: one of a player's pack, or of a later generation. */
import { join } from "node:path";
import type { LevelMove } from "../generations/data-types.ts";
import { FIRST_PACK_ROW } from "../generations/numbering.ts";
import { dataFolder } from "../main/folders.ts";

export const ENTRY_FILE = "pokemon.json";
export const PACK_FILE = "pack.json";

/** The only files that are read of a Pokémon's folder, be it a pack's or a converter's. */
export const FILES = {
  model: "model.pkx",
  modelShiny: "model-shiny.pkx",
  body: "body.png",
  bodyShiny: "body-shiny.png",
  face: "face.png",
  faceShiny: "face-shiny.png",
  modelFemale: "model-female.pkx",
  modelFemaleShiny: "model-female-shiny.pkx",
  cry: "cry.wav",
} as const;

/** The game's own empty rows, which packs take first, and the first row after those kept for later generations. */
export const FIRST_ID = 252;
export const LAST_ID = 276;
export const FIRST_PAST_GAP = FIRST_PACK_ROW;

export const FORM_FEMALE = 0x8000;

const packsDirectory = (data: string): string => join(data, "mods", "pokemon");
export const pokemonPacksDirectory = (): string => packsDirectory(dataFolder());

/** The files' paths. */
type Models = { model?: string; modelShiny?: string };
export type Pictures<As = string> = Partial<Record<"body" | "bodyShiny" | "face" | "faceShiny", As>>;

/** How a Pokémon looks and sounds. What is missing here is its base's. */
export type Looks = {
  assets: Models;
  /** By the 3DS games' form number, or `FORM_FEMALE`. */
  forms: (Models & { form: number })[];
  /** Its PNG files. */
  pictures: Pictures;
  cry: { file: string } | null;
  /** Without a model, it is the Substitute doll. */
  doll: boolean;
};

/** What doesn't fit into a species row. An evolution is 6 bytes. */
export type More = { moves: LevelMove[]; evolutions: Uint8Array[] };

export type Pack = { id: string; name: string; author: string; credits: string };

export type BuiltRow = {
  row: Uint8Array;
  more: More;
  /** In the game's capitals. */
  name: string;
  /** For a later generation's form, its number in the data files. */
  national: number;
  form: string | null;
  description: string;
  /** The game's Pokémon that stands in for whatever it lacks. */
  base: { id: number; national: number; name: string };
};

export type PackPokemon = BuiltRow &
  Looks & {
    /** "<pack folder>/<folder>" or "generation:<number>". */
    key: string;
    /** Its species number, in Colosseum's numbering. */
    id: number;
    pack: Pack;
    folder: string;
    /** Of the data file that brings it: 4, 6 or 7. A pack's has none. */
    generation?: number;
    /** The bytes of its body pictures, when it was read for a list. */
    images: Pictures<Uint8Array>;
  };

export type PackProblem = { pack: string; entry?: string; message: string };

export const problemText = ({ pack, entry, message }: PackProblem): string =>
  `${entry ? `${pack}/${entry}` : pack}: ${message}`;
