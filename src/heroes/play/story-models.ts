/** Every model through which a story shows a hero. Those that the launcher builds have the battle model's textures. */
import type { GameId } from "../../settings/games.ts";
import { discHeroesFor } from "../catalogue/catalogue.ts";
import type { CatalogueId, DiscHero, ModelReference } from "../catalogue/hero-record.ts";
import { PEOPLE_ARCHIVE } from "../catalogue/hero-table.ts";
import type { Looks } from "../looks/looks-record.ts";

/** `textureIndices` are the hero's own, in a scene that holds others too. */
export type StoryModel = ModelReference & { textureIndices?: readonly number[] };

/**
 * A battle model is named by its archive alone: "ken_a1" gives `pkx_ken_a1.fsys`, with no entry.
 */
const battle = (...stems: string[]): StoryModel[] => stems.map((stem) => ({ file: `pkx_${stem}.fsys` }));
/**
 * One reference for each entry of the same archive. An entry number can recur in other archives,
 * as Wes's 0x00f70400 does in four, and each place is listed.
 */
const from = (file: string, ...entries: number[]): StoryModel[] => entries.map((entry) => ({ file, entry }));
const people = (...entries: number[]) => from(PEOPLE_ARCHIVE, ...entries);
/**
 * Copies each model instead of changing it, because `RIDE` is used for both Rui and Wes with
 * different indices.
 */
const only = (textureIndices: number[], models: StoryModel[]): StoryModel[] =>
  models.map((model) => ({ ...model, textureIndices }));

/** The motorcycle with Wes and Rui on it. */
const RIDE = [...people(0x0c6b0400), ...from("world_map.fsys", 0x0c6b0400)];

/**
 * A hero without a list here isn't painted in that game. The ride's models stand under three
 * heroes, with indices that don't overlap: 0 to 17 for the motorcycle, 20 and 21 for Rui, and five
 * from 24 to 29 for Wes. A wrong index would put one hero's colours on another's texture.
 */
export const STORY_MODELS: Record<GameId, Partial<Record<CatalogueId, StoryModel[]>>> = {
  colosseum: {
    bike: only(
      [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17],
      [
        ...people(0x06af0400, 0x0c6b0400, 0x0c6c0400),
        ...from("s1_out.fsys", 0x0c6c0400),
        ...from("s2_out_3.fsys", 0x06af0400),
        ...from("world_map.fsys", 0x0c6c0400, 0x0c6b0400),
      ],
    ),
    rui: [
      ...from("field_common.fsys", 0x00f30400),
      ...from("m1_out.fsys", 0x08110400, 0x0d4e0400),
      ...people(0x08110400, 0x0d4e0400),
      ...battle("hizuki_a1"),
      ...only([20, 21], RIDE),
    ],
    wes: [
      ...from("field_common.fsys", 0x00f70400),
      ...from("name_entry_menu.fsys", 0x00f70400),
      ...people(0x0d1c0400, 0x06bd0400),
      ...battle("ken_a1"),
      ...from("s2_out_3.fsys", 0x06bd0400),
      ...from("s2_snatchroom_1.fsys", 0x06bd0400),
      ...from("title.fsys", 0x00f70400),
      ...from("topmenu.fsys", 0x00f70400),
      ...only([24, 26, 27, 28, 29], RIDE),
    ],
    brendan: [...battle("agb_m_a1"), ...people(0x0d220400)],
    may: [...battle("agb_f_a1"), ...people(0x031e0400)],
    red: [...battle("akami_m_a1"), ...people(0x0d270400)],
    leaf: [...battle("akami_f_a1"), ...people(0x0d260400)],
  },
  xd: {
    wes: battle("ken_a1"),
    brendan: battle("agb_m_a1"),
    may: battle("agb_f_a1"),
    red: battle("akami_m_a1"),
    leaf: battle("akami_f_a1"),
    michael: [
      ...battle("rinto_0101", "rinto_1101", "rinto_2101", "rinto_1102", "rinto_2102"),
      ...people(0x16c90400, 0x169e0400, 0x169f0400, 0x16a00400, 0x1edf0400, 0x20250400, 0x1ee20400),
    ],
  },
};

/**
 * A hero needs both models in this game and at least one chosen colour; an empty record counts as
 * none. The check before the worker is asked and the making of the pack both use this, so they
 * agree on who is painted.
 */
export const paintedHeroes = ({ colors }: Pick<Looks, "colors">, game: GameId): DiscHero[] =>
  discHeroesFor(game).filter(({ id }) => STORY_MODELS[game][id] && Object.keys(colors[id] ?? {}).length);
