/** Pokémon packs, as a player's hands make them. */
import { creatureFiles } from "../creatures/creature-files.ts";
import { type Files, under } from "../files.ts";
import { wavFile } from "../sound/wav-file.ts";

/** A creature's models, pictures and cry under the names that packs and converters give them. */
export function creatureFolder(...creature: Parameters<typeof creatureFiles>): Files {
  const { model, modelShiny, body, bodyShiny, face, faceShiny, cry } = creatureFiles(...creature);
  return {
    "model.pkx": model,
    "model-shiny.pkx": modelShiny,
    "body.png": body,
    "body-shiny.png": bodyShiny,
    "face.png": face,
    "face-shiny.png": faceShiny,
    "cry.wav": wavFile(new Uint8Array(cry.samples.buffer), { rate: cry.rate }),
  };
}

/** A Pokémon's folder in a pack. */
export const packPokemon = (key: string, json: object, files: Files = {}): Files =>
  under(key, { "pokemon.json": JSON.stringify(json, null, 2), ...files });

/** Two Pokémon with looks of their own, one evolving into the other. */
export const orrePack = (): Files => ({
  "orre-wilds/pack.json": JSON.stringify({ name: "Orre Wilds", author: "Rui" }),
  ...packPokemon(
    "orre-wilds/duneling",
    {
      base: "Sandshrew",
      name: "Duneling",
      description: "It sleeps under the dunes by day, with only its ears out.",
      types: ["Ground", "Fire"],
      moves: [
        [1, "Scratch"],
        [6, "Ember"],
        [14, "Sand Tomb"],
        [23, "Flame Wheel"],
      ],
      evolutions: [{ into: "duneflare", level: 28 }],
    },
    creatureFolder(27, { form: 1, types: ["Ground", "Fire"] }),
  ),
  ...packPokemon(
    "orre-wilds/duneflare",
    {
      base: "Sandslash",
      name: "Duneflare",
      description: "The sand it runs over turns to glass.",
      types: ["Ground", "Fire"],
      stats: { hp: 75, attack: 105, defense: 90, spAttack: 85, spDefense: 60, speed: 85 },
      abilities: ["Sand Veil", "Flame Body"],
    },
    creatureFolder(28, { form: 1, types: ["Ground", "Fire"] }),
  ),
});
