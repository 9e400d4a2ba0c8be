import type { GameId } from "../../settings/games.ts";
import { sectionsOf, type XdSections } from "../files/xd-save.ts";
import { COLOSSEUM } from "../layouts.ts";

/** What lies beside a save in files of its own, each as the file's bytes; null where the save has none. */
export type SideData = {
  /** The PC boxes past the GameCube game's. */
  boxes: Uint8Array | null;
  /** The entries of Shadow Pokémon received by Shadowtrade. */
  shadows: Uint8Array | null;
};

/** One copy of a save to read or change, in its plain bytes. */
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
