import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Furnish } from "../home/furnishing.ts";
import { putSave } from "./cards.ts";
import { playedSave } from "./played.ts";
import { cardSave, gciFile } from "./saves.ts";

export const furnish: Furnish = ({ cards, downloads }) => {
  for (const game of ["colosseum", "xd"] as const) putSave(cards[game], game, playedSave(game));
  writeFileSync(join(downloads, "Colosseum save.gci"), gciFile(cardSave("colosseum")));
  return {};
};
