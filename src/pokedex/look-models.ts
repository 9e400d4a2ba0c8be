/** The model of one look of one Pokémon: where it is, its motions, and its files. */
import { readFileSync } from "node:fs";
import { copy } from "../formats/bytes.ts";
import { withDisc } from "../formats/disc/disc.ts";
import { DOLL_ARCHIVE } from "../formats/disc/model-archives.ts";
import { parseClip, parseModel } from "../formats/models/hsd-model.ts";
import type { BakedClip } from "../formats/models/model-data.ts";
import { discModelFiles, madeModelName } from "../formats/models/model-file.ts";
import { FORM_LOOK } from "../packs/models/form-looks.ts";
import { chosenDisc } from "./chosen-disc.ts";
import { SHINY_FILTER } from "./disc/disc-forms.ts";
import { lookArchive, pkxIn } from "./disc/kept-disc.ts";
import type { LookModel } from "./entries.ts";
import { withHdTextures } from "./hd-textures.ts";
import { ownLookFile } from "./own-looks.ts";
import { isPackKey, PACK_MODELS, registered } from "./pack-registry.ts";

/**
 * Shared with the pack entries, which list this id for a Pokémon that has the doll for a model.
 */
export const DOLL_LOOK = "doll";

/** A file that the launcher or a pack made, or an archive of the chosen game's disc. */
type Place = { pkx: Uint8Array } | { rom: string; archive: string };

/**
 * Looks of the player's own models are tried first. One whose file is missing throws in
 * `ownLookFile`, so it never turns into a disc model unnoticed; only a look that isn't of that
 * kind goes on to the disc's archives.
 */
async function ownPlace(national: number, look: string): Promise<Place> {
  const file = ownLookFile(national, look);
  if (file) return { pkx: readFileSync(file) };
  const rom = chosenDisc();
  return { rom, archive: await lookArchive(rom, national, look) };
}

/**
 * A disc Pokémon's key is its National number as text. For a pack's, the order of the checks
 * decides whose model is meant: its own forms, the doll, its own files, and last its base's looks.
 * So "pikachu" asked of a pack Pokémon based on number 25 ends at Pikachu's archive on the disc.
 */
async function pokedexLook(key: string, look: string): Promise<Place> {
  if (!isPackKey(key)) return ownPlace(Number(key), look);
  const pokemon = registered(key);
  if (!pokemon) throw new Error("That Pokémon isn't in your packs any more.");
  // A form belongs to the Pokémon's own number, and must be caught before the last step would look
  // it up under the base.
  if (pokemon.national && look.startsWith(FORM_LOOK)) return ownPlace(pokemon.national, look);
  if (look === DOLL_LOOK) return { rom: chosenDisc(), archive: DOLL_ARCHIVE };
  const model = PACK_MODELS.find((id) => id === look);
  if (!model) return ownPlace(pokemon.base, look);
  const file = pokemon.files[model];
  if (!file) throw new Error("That Pokémon has no such model.");
  return { pkx: readFileSync(file) };
}

async function pkxOf(key: string, look: string): Promise<Uint8Array> {
  const place = await pokedexLook(key, look);
  return "pkx" in place ? place.pkx : pkxIn(place.rom, place.archive);
}

/**
 * `shinyFilter` comes from the look's id, not from the model file.
 */
export async function lookModel(key: string, look: string): Promise<LookModel> {
  const model = await withHdTextures(parseModel(await pkxOf(key, look)));
  return { ...model, shinyFilter: look.startsWith(SHINY_FILTER) };
}

export const lookClip = async (key: string, look: string, index: number): Promise<BakedClip> =>
  parseClip(await pkxOf(key, look), index);

/** What Save model offers. */
export async function lookFiles(key: string, look: string, label: string) {
  // A made file is offered as it is, under a name made from the label; a disc look gives the files
  // that belong to its archive.
  const place = await pokedexLook(key, look);
  if ("pkx" in place) return [{ name: madeModelName(label), data: copy(place.pkx) }];
  return withDisc(place.rom, (disc) =>
    discModelFiles(disc, label || "That Pokémon", { file: place.archive }),
  );
}
