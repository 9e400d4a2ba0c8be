import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { block } from "../bytes.ts";
import { cardSave, type SaveContent } from "./saves.ts";

/** A player's home with memory cards in it, as the games leave them. */
export function cardsHome() {
  const home = mkdtempSync(join(tmpdir(), "cards-"));
  const data = join(home, "data", "teko-port");
  const env = { HOME: home, XDG_DATA_HOME: join(home, "data") };
  return {
    home,
    /** For the functions that take a computer. */
    computer: { env, platform: "linux" },
    env,
    backups: join(home, "backups"),
    cards: { colosseum: data, xd: join(data, "xd") },
    remove: () => rmSync(home, { recursive: true, force: true }),
    /** Puts a save into a card folder and gives the folder. */
    save(folder: string, game: "colosseum" | "xd" = "colosseum", content: SaveContent = {}): string {
      mkdirSync(folder, { recursive: true });
      const name = game === "xd" ? "PokemonXD" : "pokemon_colosseum";
      writeFileSync(join(folder, `${name}.stat`), block(108).text(0, name).bytes);
      writeFileSync(join(folder, `${name}.dat`), cardSave(game, content));
      return folder;
    },
  };
}
