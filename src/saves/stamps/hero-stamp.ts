import { u8, u32 } from "../../formats/bytes.ts";
import { activeGame, supports } from "../../main/preferences.ts";
import { currentSaveDirectory } from "../cards.ts";
import { stampAt } from "../files/xd-save.ts";
import { COLOSSEUM, XD } from "../layouts.ts";
import { checkWord } from "./check-word.ts";
import { loadedPlain } from "./loaded-plain.ts";

/** The record in a save that names the hero it plays as. Only the game writes it. */

const HEROES = ["wes", "brendan", "may", "red", "leaf"] as const;
export type SaveHero = (typeof HEROES)[number] | "michael";

const SIZE = 16;
const MAGIC = 0x43504852;
const VERSION = 1;
const AT = { version: 4, hero: 5, check: 12 };
const HERO_STAMP_CHECK = 0x4845524f;

type Options = {
  at?: number;
  /** The hero of a save without a stamp. */
  none?: SaveHero;
};

export function stampedHero(
  plain: Uint8Array | null | undefined,
  { at = COLOSSEUM.save.heroStamp, none = "wes" }: Options = {},
): SaveHero {
  if (!plain || !(at >= 0 && at + SIZE <= plain.length)) return none;
  const words = [0, 4, 8].map((word) => u32(plain, at + word));
  const valid =
    words[0] === MAGIC &&
    u8(plain, at + AT.version) === VERSION &&
    u32(plain, at + AT.check) === checkWord(HERO_STAMP_CHECK, words);
  return (valid && HEROES[u8(plain, at + AT.hero)]) || none;
}

/** The hero that the chosen game's current save plays as. */
export function saveHero(): SaveHero {
  const game = activeGame().id;
  if (game === "colosseum" && !supports("customize")) return "wes";
  const plain = loadedPlain(currentSaveDirectory(game), game);
  if (game === "colosseum") return stampedHero(plain);
  return plain ? stampedHero(plain, { at: stampAt(plain) + XD.save.heroStamp, none: "michael" }) : "michael";
}
