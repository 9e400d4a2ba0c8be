import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { block } from "../bytes.ts";
import type { Furnish } from "../home/furnishing.ts";
import { cardSave, gciFile } from "./saves.ts";

export const furnish: Furnish = ({ cards, downloads }) => {
  for (const [game, name] of [
    ["colosseum", "pokemon_colosseum"],
    ["xd", "PokemonXD"],
  ] as const) {
    mkdirSync(cards[game], { recursive: true });
    writeFileSync(join(cards[game], `${name}.stat`), block(108).text(0, name).bytes);
    writeFileSync(join(cards[game], `${name}.dat`), cardSave(game));
  }
  writeFileSync(join(downloads, "Colosseum save.gci"), gciFile(cardSave("colosseum")));
  return {};
};
