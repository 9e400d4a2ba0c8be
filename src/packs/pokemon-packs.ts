/** Everything that the settings and the player's packs add to the game's Pokémon. */
import { setImmediate } from "node:timers/promises";
import { load } from "../generations/data-files.ts";
import { activeGame, supports } from "../main/preferences.ts";
import { givingWay, inTurns } from "../main/tasks/give-way.ts";
import { normalize } from "../rules/generations.ts";
import { type Built, building } from "../rules/later/build.ts";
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
  /** Shared by all who ask with these settings. */
  ownRows: readonly OwnRow[];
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

type KeptBuild = {
  tables: PackTables;
  settings: string;
  built: Built;
  target: Target;
  /** With the ids of the later Pokémon that they were made for. */
  own?: { later: string; rows: OwnRow[] };
};

let last: KeptBuild | null = null;

async function keptBuild(tables: PackTables, given: unknown): Promise<KeptBuild> {
  const settings = JSON.stringify(normalize(given));
  if (last?.tables === tables && last.settings === settings) return last;
  const built = await inTurns(building(tables, given));
  last = { tables, settings, built, target: targetOf(tables, built) };
  return last;
}

/** What names stand for under these settings, whatever the installed game can play. */
export const targetUnder = async (rom: string, settings: object): Promise<Target> =>
  (await keptBuild(packTables(rom), settings)).target;

async function keptOwnRows(kept: KeptBuild, pokemon: readonly PackPokemon[]): Promise<OwnRow[]> {
  const later = pokemon.map(({ id }) => id).join();
  if (kept.own?.later === later) return kept.own.rows;
  await setImmediate();
  kept.own = { later, rows: ownRows(kept.target, kept.built, pokemon) };
  return kept.own.rows;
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
  const kept = await keptBuild(tables, played);
  const { built, target } = kept;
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
    ownRows: await keptOwnRows(kept, later.pokemon),
    problems: [...own.problems, ...later.problems],
  };
}
