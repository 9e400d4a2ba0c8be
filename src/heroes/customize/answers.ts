/** What the Customize page is told. */
import type { BakedClip } from "../../formats/models/model-data.ts";
import type { GameId } from "../../settings/games.ts";
import type { ShownModel } from "../../turntable/shown-model.ts";
import type { ModelKind } from "../catalogue/hero-record.ts";
import type { Prepared } from "../colours/prepare.ts";
import type { CharacterEntry } from "../import/character.ts";
import type { Looks } from "../looks/looks-record.ts";

export type HeroModel = Prepared & {
  id: string;
  kind: ModelKind;
  label: string;
  model: ShownModel;
  /** How many textures are HD images. */
  hd: number;
};

export type HeroMotion = {
  clip: BakedClip | null;
  /** Whose motion was moved onto the hero; null for their own. */
  from: string | null;
  /** An imported character's animation that stands in for a story motion, and how much faster it plays. */
  own?: number;
  pace?: number;
};

export type HeroLooks = Looks & {
  /** Where the player's own are kept when they couldn't be read. */
  unreadFile: string | null;
  /** Who the player's save plays as. */
  saveHero: string;
  game: GameId;
  imported: CharacterEntry[];
  /** The ids of the game's heroes. */
  heroes: string[];
};
