/** Puts the expansion file's chunks together. */
import { readFileSync, statSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { givingWay } from "../../main/give-way.ts";
import { asError } from "../../main/task-error.ts";
import { rowOf } from "../../rules/form-rows.ts";
import { readCry } from "../cry.ts";
import { withFile } from "../folder/pack-files.ts";
import { dollPictures, madeLooks, NO_LOOKS } from "../models/made-looks.ts";
import type { ModelSources } from "../models/sources.ts";
import type { Looks, PackProblem } from "../pack-pokemon.ts";
import type { LoadedPacks } from "../pokemon-packs.ts";
import type { Chunk, Stored } from "./chunks.ts";
import { spritesOf } from "./sprite-art.ts";
import { type SpriteSet, spriteStore } from "./sprite-store.ts";
import { speciesChunks, tableChunks } from "./table-chunks.ts";

/** The Substitute doll's pictures stand under no species. */
const DOLL = 0;

export type Compiled = { chunks: Chunk[]; sprites: SpriteSet[]; problems: PackProblem[] };

type Options = {
  /** For the looks of the game's own Pokémon. */
  sources?: ModelSources;
  /** Where drawn sprites are kept. */
  spriteFolder: string;
};

const stored = (file: string): Stored => ({ file, length: statSync(file).size });

const modelChunks = (species: number, { assets, forms }: Looks): Chunk[] =>
  [{ ...assets, form: 0 }, ...forms].flatMap(({ form, model, modelShiny }) =>
    [model, modelShiny].flatMap((file, shiny) =>
      file ? { tag: "MODL", species, form, shiny: shiny === 1, body: stored(file) } : [],
    ),
  );

function cryChunk(species: number, file: string): Chunk {
  return withFile(file, () => {
    const body = readFileSync(file);
    readCry(body);
    return { tag: "CRYW", species, body };
  });
}

export async function compile(loaded: LoadedPacks, { sources, spriteFolder }: Options): Promise<Compiled> {
  const giveWay = givingWay();
  await setImmediate();
  const store = spriteStore(spriteFolder);
  const compiled: Compiled = { chunks: tableChunks(loaded), sprites: [], problems: [] };
  const added = [...loaded.generationPokemon, ...loaded.pokemon];
  const rows = new Set(added.map(({ id }) => id));

  /** A converter's bad picture or cry is left out alone: a save may hold that Pokémon. */
  function addLooks(species: number, looks: Looks, where: Omit<PackProblem, "message">): void {
    const orProblem = (add: () => void) => {
      try {
        add();
      } catch (error) {
        compiled.problems.push({ ...where, message: asError(error).message });
      }
    };
    // A form with a row of its own has its models there.
    const forms = looks.forms.filter(({ form }) => !rows.has(rowOf(species, form)));
    compiled.chunks.push(...modelChunks(species, { ...looks, forms }));
    const sprites = spritesOf(looks.pictures, loaded.tables.headers());
    orProblem(() => {
      if (!sprites.some(Boolean)) return;
      const set = store(sprites);
      compiled.sprites.push(set);
      compiled.chunks.push({ tag: "SPRT", species, body: set.body });
    });
    orProblem(() => looks.cry && compiled.chunks.push(cryChunk(species, looks.cry.file)));
  }

  for (const one of added) {
    await giveWay();
    compiled.chunks.push(...speciesChunks(one));
    addLooks(one.id, one, { pack: one.pack.id, entry: one.folder });
  }
  if (added.some(({ doll }) => doll))
    addLooks(DOLL, { ...NO_LOOKS, pictures: dollPictures() }, { pack: "Substitute doll" });
  for (const { id, national, name } of loaded.tables.species) {
    await giveWay();
    const looks = sources && madeLooks(sources, national);
    if (looks) addLooks(id, looks, { pack: "Your models", entry: name });
  }
  return compiled;
}
