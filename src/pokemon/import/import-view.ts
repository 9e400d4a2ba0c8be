import type { LaterSpecies } from "../../generations/later-species.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import type { TradeSummary } from "../../trades/summary.ts";

/** What the import window is drawn from. */

/** Generation 3, Generation 4, Generation 5, and Generations 6 and 7. */
export type ImportKind = "gba" | "ds" | "bw" | "3ds";

/** The party has no empty slots. */
export type Stored<Pokemon> = { party: Pokemon[]; boxes: { name: string; pokemon: (Pokemon | null)[] }[] };

export type FileFacts = { kind: ImportKind; gameName: string; trainer: string; trainerId: number };

export type PlaceView = PokemonPlace & {
  /** As the chosen game would hold it; null when its data is damaged beyond that. */
  summary: TradeSummary | null;
  /** Why it can't come. */
  problems: string[];
  /** It may come once a later generation is turned on. */
  needsSetting: boolean;
  /** What changes as it comes. */
  notes: string[];
  /** The chosen game's save holds it. */
  already: boolean;
  canImport: boolean;
};

export type FileView = FileFacts &
  Stored<PlaceView> & {
    name: string;
    /** By the chosen game's numbers: those that its Pokédex lacks while their generation is off. */
    laterSpecies: Record<number, LaterSpecies>;
  };

export type ImportWindowView = {
  game: GameId;
  /** Why a kind of save can't be imported from now. */
  problems: Record<ImportKind, string | null>;
  file: FileView | null;
};

export type ImportResult = { place: PokemonPlace; nickname: string } & (
  | ({ ok: true } & Partial<PokemonPlace>)
  | { ok: false; message: string; code?: string }
);

/** The results are those of the places that were tried. */
export type Imported = { view: ImportWindowView; results: ImportResult[] };

export type ImportAction = "view" | "open" | "close" | "import";

export const ALREADY = "It's in your save already.";
