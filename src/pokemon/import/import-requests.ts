/*
 * Answers the import window's one channel by passing each action on to the import code.
 */
import type { Answers } from "../../main/bridge.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";

export const importRequests = {
  async "save-import"(sender, action, value) {
    // It brings the learnset tables along, which no start should wait for.
    const { importView, importOpen, importClose, importPokemon } = await import("./importing.ts");
    if (action === "view") return importView();
    // The value is passed on as it came, of unknown type: `importOpen` checks the kind, and
    // `importPokemon` makes places of what it gets.
    if (action === "open") return importOpen(sender, value);
    if (action === "close") return importClose();
    if (action === "import") return importPokemon(value);
    throw new Error("No such import action.");
  },
} satisfies Partial<Answers<typeof pokemonChannels>>;
