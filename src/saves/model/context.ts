import type { GameId } from "../../settings/games.ts";
import { sectionsOf, type XdSections } from "../files/xd-save.ts";
import { COLOSSEUM } from "../layouts.ts";
import type { SideData } from "./side-data.ts";

/** One copy of a save to read or change, in its plain bytes. A form with stats of its own is its row here. */
export type SaveContext = { plain: Uint8Array; side: SideData } & (
  | { game: "colosseum"; sections: { hero: number; pc: number; dayCare: number } }
  | { game: "xd"; sections: XdSections }
);

/** Null for an XD pack whose sections don't lie inside it. */
export function contextOf(game: GameId, plain: Uint8Array, side: SideData): SaveContext | null {
  if (game === "colosseum") return { game, plain, side, sections: COLOSSEUM.save };
  const sections = sectionsOf(plain);
  return sections && { game, plain, side, sections };
}
