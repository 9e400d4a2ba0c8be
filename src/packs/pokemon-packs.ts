/** Everything that the settings and the player's packs add to the game's Pokémon. */
import { load } from "../generations/data-files.ts";
import { givingWay } from "../main/give-way.ts";
import { activeGame, supports } from "../main/preferences.ts";
import { normalize } from "../rules/generations.ts";
import { type Built, build } from "../rules/later/build.ts";
import { type Rows, rowsFor } from "./folder/kept-rows.ts";
import { readPacks } from "./folder/read-packs.ts";
import { type Gathered, gathering } from "./generation-pokemon.ts";
import { modelLooks } from "./models/sources.ts";
import { type PackPokemon, type PackProblem, pokemonPacksDirectory } from "./pack-pokemon.ts";
import { withFairyType } from "./playable-settings.ts";
import { type OwnRow, ownRows } from "./rows/own-rows.ts";
import { type Target, targetOf } from "./rows/target.ts";
import { type PackTables, packTables } from "./tables.ts";

export type LoadedPacks = {
  /** With the names of the moves, abilities and types that the settings bring. */
  tables: PackTables;
  built: Built;
  pokemon: PackPokemon[];
  generationPokemon: PackPokemon[];
  ownRows: OwnRow[];
  problems: PackProblem[];
  /** The rows of the packs' Pokémon, also of those that are away. */
  rows: Rows;
};

type Options = {
  /** False takes the settings as they are, whatever the installed game can play. */
  respectBinary?: boolean;
  /** Reads the bytes of the body pictures. */
  listing?: boolean;
  /** False leaves the player's packs out. */
  packs?: boolean;
  /** The checkout that will play them, when it isn't the chosen game's current one. */
  root?: string;
};

let last: { tables: PackTables; settings: string; built: Built; target: Target } | null = null;

function keptBuild(tables: PackTables, given: unknown): { built: Built; target: Target } {
  const settings = JSON.stringify(normalize(given));
  if (last?.tables !== tables || last.settings !== settings) {
    const built = build(tables, given);
    last = { tables, settings, built, target: targetOf(tables, built) };
  }
  return last;
}

/** `rom` is Colosseum's disc. Writes nothing. Fails where the disc, the data or the packs folder can't be read. */
export async function readPokemonPacks(
  rom: string,
  settings: object,
  options: Options = {},
): Promise<LoadedPacks> {
  const { respectBinary = true, listing = false, packs = supports("pokemonPacks"), root } = options;
  const giveWay = givingWay();
  const game = activeGame().id;
  const looks = { ...modelLooks(root), listing };
  const played = respectBinary ? withFairyType(settings, root) : settings;
  const tables = packTables(rom);
  await giveWay();
  // One at a time: reading them all would hold up everything else.
  for (const generation of normalize(played).generationPokemon) {
    load(generation);
    await giveWay();
  }
  const { built, target } = keptBuild(tables, played);
  await giveWay();
  const later: Gathered = { pokemon: [], problems: [] };
  const gather = gathering(later, target, looks);
  for (const species of built.species) {
    await giveWay();
    gather(species);
  }
  const own = packs
    ? await readPacks(pokemonPacksDirectory(), { target, looks, rowsFor: (keys) => rowsFor(game, keys) })
    : { pokemon: [], problems: [], rows: new Map() };
  return {
    ...own,
    tables: target.tables,
    built,
    generationPokemon: later.pokemon,
    ownRows: ownRows(target, built, later.pokemon),
    problems: [...own.problems, ...later.problems],
  };
}
