/** Under which names and numbers the discs keep a species' model, pictures and cry. */
import type { GameId } from "../../src/settings/games.ts";
import type { Species } from "./facts/facts.ts";

const UNOWN = 201;
/** XD's own species have higher National numbers. */
const LAST_SHARED = 386;
const UNOWN_STEMS = [..."abcdefghijklmnopqrstuvwxyz", "ex", "qu"].map((letter) => `unknown_${letter}`);

/** Its model archives are `pkx_<stem>.fsys`: its own first, then its other forms'. */
export function stemsOf({ national, name }: Species, game: GameId): string[] {
  if (national === UNOWN) return UNOWN_STEMS;
  if (national > LAST_SHARED && game !== "xd") return [];
  if (national === 351) return ["powalen", "powalen_f", "powalen_w", "powalen_i"];
  if (national === 386 && game === "xd") return ["deoxys", "deoxys_atk", "deoxys_def", "deoxys_sp"];
  return [
    name
      .toLowerCase()
      .replace("♀", "_f")
      .replace("♂", "_m")
      .replace(/[^a-z0-9_]/g, ""),
  ];
}

/** The id of the entry in a model's archive; `look` counts the species' archives. */
export const modelEntry = (id: number, look = 0): number => 0x0a000000 + id * 0x10000 + look * 0x400;
export const spriteEntry = (id: number, shiny: boolean): number =>
  0x0c000000 + id * 0x10000 + (shiny ? 0x1200 : 0x200);

/** What follows "body" and "face" in the names of its pictures. */
export const pictureName = ({ id }: Species): string =>
  String(id).padStart(3, "0") + (id === UNOWN ? "a" : "");

export const crySound = ({ national, id }: Species, game: GameId): number =>
  (game === "xd" ? 1099 : 799) + (national > LAST_SHARED ? id - 26 : national);
