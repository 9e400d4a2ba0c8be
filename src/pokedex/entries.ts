/** A Pokémon as every user of the Pokédex sees it. Safe for the page. */
import type { BakedClip } from "../formats/models/model-data.ts";
import type { Way } from "../rules/evolution-ways.ts";
import type { ShownModel } from "../turntable/shown-model.ts";

export type DiscKind = "shadow" | "gift" | "wild" | "evolve" | "battle" | "hidden";

/** How a Pokémon can be had. */
export type Status = {
  kind: DiscKind | "pack" | "generation" | "form";
  label: string;
  locked: boolean;
  note: string;
  /** The story gives it, or one that evolves into it. Only the list knows. */
  story?: boolean;
};

/** What a form may have of its own. */
type Facts = { types: string[]; stats: number[]; abilities: string[]; height: string; weight: string };

/** One way to draw a Pokémon. One that changes what the Pokémon is has a `note`. */
export type Look = { id: string; label: string; title?: string; note?: string; info?: Partial<Facts> };

type Entry = Facts & {
  national: number;
  name: string;
  hiddenAbility?: string;
  catchRate: number;
  /** National numbers, and keys of pack Pokémon: with "pack:" in a disc's entry, bare in a pack's. */
  evolutions: (number | string)[];
  /** One for each of `evolutions`. */
  evolutionWays: Way[];
  forms: Look[];
  /** A `teko-texture:` link. */
  sprite: string | null;
  spriteShiny: string | null;
  status: Status;
  /** Only the list knows. */
  hasCry?: boolean;
};

/** `id` is the species number in the disc's own numbering. */
export type DiscEntry = Entry & { id: number };

/** A Pokémon of a player's pack or of a later generation. */
export type PackEntry = Entry & {
  key: string;
  pack: { id: string; name: string; key: string };
  /** Its species number in Colosseum's numbering, and in the chosen game's saves. */
  packId: number;
  speciesId: number;
  description?: string | null;
  /** Of a form with a row of its own: its base's National number, that base's look which it is, and its name. */
  formOf?: number | null;
  formLook?: string | null;
  formName?: string | null;
};

export type PokedexList = {
  species: DiscEntry[];
  packs: PackEntry[];
  problems: string[];
  canMakePacks: boolean;
};

/** With `shinyFilter` it is to be drawn through its own colour filter. */
export type LookModel = ShownModel & { shinyFilter?: boolean };

/** A model with the motion it stands in. */
export type PosedModel = { model: ShownModel; clip: BakedClip | null };

/** Begins the key of a pack's or a later generation's Pokémon; a disc Pokémon's is its National number. */
export const PACK_KEY = "pack:";

/** An evolution of either kind of entry as the key of what it leads to. */
export const evolutionKey = (into: number | string): string =>
  typeof into === "number" || into.startsWith(PACK_KEY) ? String(into) : PACK_KEY + into;
