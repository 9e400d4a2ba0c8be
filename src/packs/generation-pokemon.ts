/** The later generations' Pokémon, in the form that a pack's have. */
import { copy, dataView } from "../formats/bytes.ts";
import { generationOf } from "../generations/numbering.ts";
import { asError } from "../main/tasks/task-error.ts";
import type { Built, LaterSpecies } from "../rules/later/build.ts";
import { begunFolders, bodyImages, dollPictures, laterLooks } from "./models/made-looks.ts";
import type { LooksOptions } from "./models/sources.ts";
import type { BuiltRow, Pack, PackPokemon, PackProblem } from "./pack-pokemon.ts";
import { buildRow } from "./rows/build-row.ts";
import { ROW } from "./rows/row-layout.ts";
import { type Target, targetOf } from "./rows/target.ts";
import type { PackTables } from "./tables.ts";

export type Gathered = { pokemon: PackPokemon[]; problems: PackProblem[] };

const packOf = (generation: number, number: number): Pack => ({
  id: `generation-${generation}`,
  name: `Generation ${generationOf(number)}`,
  author: "",
  credits: "",
});

/**
 * The key is the species object alone, not the target: the first target that builds a species
 * decides its row for later calls too. Entries go once nothing else holds the species.
 */
const builtRows = new WeakMap<LaterSpecies, BuiltRow>();

/** Built once for as long as its build is kept; the row is the caller's to change. */
function rowOf(species: LaterSpecies, target: Target): BuiltRow {
  // When `buildRow` throws, nothing is stored, and the next call tries again.
  const built = builtRows.get(species) ?? buildRow(species.spec, target);
  builtRows.set(species, built);
  // `gathering` writes into the row of a doll. Without the copy, that Pokémon would stay without
  // its voice even after its looks are made.
  return { ...built, row: copy(built.row) };
}

/** Gives what adds one Pokémon after another to `into`, so that a long list can be made in turns. */
export function gathering(
  into: Gathered,
  target: Target,
  options: LooksOptions,
): (one: LaterSpecies) => void {
  // Made once and shared by all dolls of this run, so none of them may change it.
  const dollImages = options.listing && options.sources ? bodyImages(dollPictures()) : {};
  const begun = begunFolders();
  return (species) => {
    const { id, number, generation, spec } = species;
    // Outside the `try`, as the `catch` needs the pack's id as well.
    const pack = packOf(generation, number);
    try {
      const built = rowOf(species, target);
      const looks = laterLooks(options, number, spec.rowNational ?? number, begun);
      // A doll gets no voice. This must come before the push, which hands on this same row.
      if (looks.doll) dataView(built.row).setUint16(ROW.voice, 0);
      const images = looks.doll ? dollImages : bodyImages(options.listing ? looks.pictures : {});
      into.pokemon.push({
        key: `generation:${number}`,
        id,
        pack,
        folder: String(number),
        generation,
        images,
        ...built,
        ...looks,
      });
    } catch (error) {
      // A Pokémon that fails becomes a problem instead of an exception, so those after it are
      // still added.
      into.problems.push({
        pack: pack.id,
        entry: `#${number} ${spec.name}`,
        message: asError(error).message,
      });
    }
  };
}

/**
 * Does the whole list in one go, without giving way, in the order of `built.species`. All of them
 * share one target.
 */
export function generationPokemon(tables: PackTables, built: Built, options: LooksOptions = {}): Gathered {
  const gathered: Gathered = { pokemon: [], problems: [] };
  built.species.forEach(gathering(gathered, targetOf(tables, built), options));
  return gathered;
}
