/** Puts the expansion file's chunks together. */
import { readFileSync, statSync } from "node:fs";
import { setImmediate } from "node:timers/promises";
import { givingWay } from "../../main/tasks/give-way.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { rowOf } from "../../rules/form-rows.ts";
import { readCry } from "../cry.ts";
import { withFile } from "../folder/pack-files.ts";
import { dollPictures, madeLooks, NO_LOOKS } from "../models/made-looks.ts";
import type { ModelSources } from "../models/sources.ts";
import type { Looks, PackPokemon, PackProblem } from "../pack-pokemon.ts";
import type { LoadedPacks } from "../pokemon-packs.ts";
import type { Chunk, Stored } from "./chunks.ts";
import { drawAhead } from "./draw-ahead.ts";
import { spritesOf } from "./sprite-art.ts";
import { type SpriteSet, spriteStore } from "./sprite-store.ts";
import { speciesChunks, tableChunks } from "./table-chunks.ts";

/** The Substitute doll's pictures stand under no species. */
const DOLL = 0;

/**
 * The chunks are in the order they were compiled, and `sprites` holds the sets behind the SPRT
 * chunks. A problem stands for one picture or cry that was left out, not for a failed compile.
 */
export type Compiled = { chunks: Chunk[]; sprites: SpriteSet[]; problems: PackProblem[] };

type Options = {
  /** For the looks of the game's own Pokémon. */
  sources?: ModelSources;
  /** Where drawn sprites are kept. */
  spriteFolder: string;
};

/**
 * Only the path and the size are taken here, so a model's bytes aren't held in memory. The size
 * must still be true when the chunks are written.
 */
const stored = (file: string): Stored => ({ file, length: statSync(file).size });

/**
 * The Pokémon's own look counts as form 0, and a file's place in the pair tells whether it is
 * shiny. With both files for form 0 and only `model` for form 2, this gives three chunks: 0 plain,
 * 0 shiny and 2 plain. An absent file gives none.
 */
const modelChunks = (species: number, assets: Looks["assets"], forms: Looks["forms"]): Chunk[] =>
  [{ ...assets, form: 0 }, ...forms].flatMap(({ form, model, modelShiny }) =>
    [model, modelShiny].flatMap((file, shiny) =>
      file ? { tag: "MODL", species, form, shiny: shiny === 1, body: stored(file) } : [],
    ),
  );

/**
 * What `readCry` returns isn't used: it runs so that a cry it can't read throws before a chunk is
 * made of it.
 */
function cryChunk(species: number, file: string): Chunk {
  return withFile(file, () => {
    const body = readFileSync(file);
    readCry(body);
    return { tag: "CRYW", species, body };
  });
}

/** Looks and whose they are. Only a Pokémon that is added to the game brings a `row`. */
type Shown = { species: number; looks: Looks; where: Omit<PackProblem, "message">; row?: PackPokemon };

/**
 * The order is later generations, packs, the doll, then the player's models for the game's own
 * species. Callers match sprites to these entries by index, so the list mustn't be reordered in
 * between.
 */
async function everyShown(loaded: LoadedPacks, sources?: ModelSources): Promise<Shown[]> {
  const giveWay = givingWay();
  const added = [...loaded.generationPokemon, ...loaded.pokemon];
  const shown = added.map(
    (one): Shown => ({
      species: one.id,
      looks: one,
      where: { pack: one.pack.id, entry: one.folder },
      row: one,
    }),
  );
  // One entry serves however many Pokémon have a doll.
  if (added.some(({ doll }) => doll)) {
    const looks = { ...NO_LOOKS, pictures: dollPictures() };
    shown.push({ species: DOLL, looks, where: { pack: "Substitute doll" } });
  }
  for (const { id, national, name } of loaded.tables.species) {
    await giveWay();
    const looks = sources && madeLooks(sources, national);
    if (looks) shown.push({ species: id, looks, where: { pack: "Your models", entry: name } });
  }
  return shown;
}

/**
 * The result has one entry for each of `shown`, at the same index, even where a Pokémon has no
 * pictures.
 */
async function spritesDrawn(shown: readonly Shown[], { tables }: LoadedPacks, folder: string) {
  const headers = await tables.headers();
  const all = shown.map(({ looks }) => spritesOf(looks.pictures, headers));
  await drawAhead(folder, all);
  return all;
}

/** Does the part of `compile` that takes seconds the first time, so that no play has to. */
export async function keepSprites(loaded: LoadedPacks, { sources, spriteFolder }: Options): Promise<void> {
  await spritesDrawn(await everyShown(loaded, sources), loaded, spriteFolder);
}

export async function compile(loaded: LoadedPacks, { sources, spriteFolder }: Options): Promise<Compiled> {
  await setImmediate();
  const compiled: Compiled = { chunks: tableChunks(loaded), sprites: [], problems: [] };
  await setImmediate();
  const shown = await everyShown(loaded, sources);
  // With no looks to add, the tables alone are the result.
  if (!shown.length) return compiled;
  const spritesOfEach = await spritesDrawn(shown, loaded, spriteFolder);

  const giveWay = givingWay();
  const store = spriteStore(spriteFolder);
  const rows = new Set(shown.map(({ row }) => row?.id));
  for (const [at, { species, looks, where, row }] of shown.entries()) {
    await giveWay();
    // A converter's bad picture or cry is left out alone: a save may hold that Pokémon.
    const orProblem = (add: () => void) => {
      // A failure costs only the step that it happens in: after a bad picture, the same Pokémon's
      // models are already in and its cry is still tried.
      try {
        add();
      } catch (error) {
        compiled.problems.push({ ...where, message: asError(error).message });
      }
    };
    if (row) compiled.chunks.push(...speciesChunks(row));
    // A form with a row of its own has its models there.
    const forms = looks.forms.filter(({ form }) => !rows.has(rowOf(species, form)));
    compiled.chunks.push(...modelChunks(species, looks.assets, forms));
    orProblem(() => {
      const sprites = spritesOfEach[at]!;
      if (!sprites.some(Boolean)) return;
      // This takes the file that `drawAhead` kept, or draws the sprites now. It comes before both
      // pushes, so a picture that throws leaves neither a set nor a chunk.
      const set = store(sprites);
      compiled.sprites.push(set);
      compiled.chunks.push({ tag: "SPRT", species, body: set.body });
    });
    orProblem(() => looks.cry && compiled.chunks.push(cryChunk(species, looks.cry.file)));
  }
  return compiled;
}
