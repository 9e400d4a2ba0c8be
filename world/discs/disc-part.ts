import type { GameId } from "../../src/settings/games.ts";
import type { Entry } from "./fsys.ts";

type Placed = readonly [place: number, bytes: Uint8Array];

/**
 * What one subject puts on a game's full disc. Several may fill rows or fields of one table: zeros leave what is there,
 * and two that want different values in one byte are refused.
 */
export type DiscPart = {
  /** Whole files, by their path. */
  files?: Record<string, Uint8Array>;
  /** Entries of archives that several subjects share ("common.fsys", "pocket_menu.fsys"), by the archive's path. */
  entries?: Record<string, Entry[]>;
  /** Bytes at offsets of common_rel's data section. */
  places?: Placed[];
  /** XD's count words in that section; the greatest count for a word holds. */
  counts?: (readonly [place: number, count: number])[];
  /** Bytes at addresses of the main program. */
  program?: Placed[];
  /** Texts for common_rel's message tables. */
  messages?: (readonly [id: number, text: string])[];
  /** Rows of XD's list of archives, gsfsys.toc. */
  listed?: (readonly [file: string, number: number])[];
};

/** What every `*.disc.ts` of the world exports as `onDisc`. */
export type OnDisc = (game: GameId) => DiscPart | Promise<DiscPart>;
