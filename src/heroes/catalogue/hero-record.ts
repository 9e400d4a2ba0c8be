/** What the catalogue knows of a hero. */
import type { GameId } from "../../settings/games.ts";

export type CatalogueId = "wes" | "brendan" | "may" | "red" | "leaf" | "michael" | "rui" | "bike";

/** A model of the disc: a bare one by its entry's id, or else the battle model that begins the archive. */
export type ModelReference = { file: string; entry?: number; idle?: number };

/** Centre across and down, radius across and down, in shares of the texture's size. */
export type Ellipse = readonly [number, number, number, number];

export type Region = {
  id: string;
  label: string;
  /** Sample colours, "rrggbb". */
  seeds: readonly string[];
  /** Sought on face textures. */
  face?: true;
  /** Not sought on body textures. */
  body?: false;
  /** Where it lies on the face. */
  at?: readonly Ellipse[];
  /** Each ellipse holds one iris. */
  onePatch?: true;
  /** Its colours outside its ellipses go to the nearest other region instead of staying as drawn. */
  strays?: "sort";
  /** The region whose chosen colour it takes while it has none of its own. */
  follows?: string;
  /** Equipment with textures of its own, painted in that region's colours. */
  part?: string;
  /** What stays unpainted on those textures. */
  keep?: readonly string[];
};

/** "#rrggbb" in lower case by region id. */
export type HeroColors = Record<string, string>;

export type Preset = { id: string; label: string; colors: HeroColors };

export type RoleId = "idle" | "walk" | "run";
/** An imported character's own clip for each role; null plays the game hero's. */
export type Roles = Record<RoleId, number | null>;

type Anyone = {
  label: string;
  from: string;
  /** Both, when absent. */
  games?: readonly GameId[];
  /** Only an appearance: never played, never battled as. */
  playable?: false;
  companion?: true;
  vehicle?: true;
  /** A region's place here is its number in a texture's mask, and breaks ties. */
  regions: readonly Region[];
  /** Colours that stay unpainted: on the face, and on the body too without `keepBody`. */
  keep: readonly string[];
  keepBody?: readonly string[];
  presets: readonly Preset[];
};

type FieldModels = { stand?: ModelReference | null; field?: ModelReference | null };

export type DiscHero = Anyone &
  FieldModels & {
    id: CatalogueId;
    imported?: undefined;
    battle: ModelReference;
    /** What the page shows in place of the models whose clips the game uses. */
    drawn?: Partial<Record<ModelKind, ModelReference>>;
    /** What is different on XD's disc. */
    xd?: FieldModels;
    previewTextures?: readonly number[];
  };

export type ImportedHero = Anyone & {
  id: string;
  imported: true;
  joints: number;
  clips: { name: string; frames: number }[];
  roles: Roles;
};

export type Hero = DiscHero | ImportedHero;

export type ModelKind = "stand" | "field" | "battle";
