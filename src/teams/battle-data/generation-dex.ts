/** The later generations' Pokémon as lists to pick from. */
import { givingWay, inTurns } from "../../main/tasks/give-way.ts";
import { type Gathered, gathering } from "../../packs/generation-pokemon.ts";
import { dollPictures, isMade, modelsFolder } from "../../packs/models/made-looks.ts";
import { modelLooks } from "../../packs/models/sources.ts";
import type { PackPokemon } from "../../packs/pack-pokemon.ts";
import { pokedexEntries } from "../../packs/pokedex-entries.ts";
import { targetOf } from "../../packs/rows/target.ts";
import { type PackTables, packTables } from "../../packs/tables.ts";
import { discList } from "../../pokedex/disc/kept-disc.ts";
import { withHdSprites } from "../../pokedex/hd-textures.ts";
import { listImageUrl } from "../../pokedex/list-images.ts";
import type { Built } from "../../rules/later/build.ts";
import { fairyIsOn } from "./fairy-data.ts";
import { buildingFor } from "./later-offer.ts";
import type { ListedPokemon } from "./offers.ts";

/** The disc's own Pokémon, with links to their pictures. */
export async function listDiscPokemon(rom: string): Promise<ListedPokemon[]> {
  const entries = await withHdSprites(rom, await discList(rom));
  return entries.map(({ id, name, national, types, abilities, stats, sprite, spriteShiny }) => ({
    id,
    name,
    national,
    types,
    abilities,
    stats,
    sprite,
    spriteShiny,
  }));
}

/** Pokémon that were read for a listing. One without a picture of its own shows the one of `disc` that stands in. */
export function listPackPokemon(
  pokemon: readonly PackPokemon[],
  tables: PackTables,
  disc: readonly ListedPokemon[],
): ListedPokemon[] {
  // Keyed by national number, so if two entries shared one, the later would stand in.
  const standIns = new Map(disc.map((entry) => [entry.national, entry]));
  // Entries and Pokémon are paired by position alone. `pokedexEntries` has to give one entry for
  // each Pokémon in the same order, or ids and pictures would go to the wrong names.
  return pokedexEntries(pokemon, tables).map(({ name, national, types, abilities, stats }, index) => {
    const { id, images, base } = pokemon[index]!;
    const { sprite = null, spriteShiny = null } = images.body
      ? { sprite: listImageUrl(images.body), spriteShiny: listImageUrl(images.bodyShiny) }
      : (standIns.get(base.national) ?? {});
    return { id, name, national, types, abilities, stats, sprite, spriteShiny };
  });
}

type Listed = ListedPokemon & { generation: number };

/**
 * One list is kept for each generation, together with the two things it was made from. A new build
 * or a new stamp replaces it.
 */
const generationDexCache = new Map<number, { built: Built; stamp: string; list: Listed[] }>();

/** The Pokémon that a party of this generation has beside the disc's. Pictures are read only when one may have changed. */
export async function generationDex(rom: string, generation: number): Promise<Listed[]> {
  const tables = packTables(rom);
  // `buildingFor` hands back the same object for the same tables and settings. The cache check
  // below compares builds by identity and relies on that.
  const built = await inTurns(buildingFor(tables, generation, fairyIsOn()));
  const { sources } = modelLooks();
  const made = built.species.filter(({ number }) => {
    const folder = sources && modelsFolder(sources, number);
    return folder && isMade(folder);
  });
  // As text, the stamp can be compared by value. It changes when the model sources, the doll
  // pictures or the set of species with a made model change.
  const stamp = JSON.stringify([sources, dollPictures(), made.map(({ id }) => id)]);
  const cached = generationDexCache.get(generation);
  if (cached?.built === built && cached.stamp === stamp) return cached.list;

  // Waiting before each species lets other work run during a long listing.
  const giveWay = givingWay();
  const target = targetOf(tables, built);
  const gathered: Gathered = { pokemon: [], problems: [] };
  const gather = gathering(gathered, target, { sources, listing: true });
  for (const species of built.species) {
    await giveWay();
    gather(species);
  }
  const listed = listPackPokemon(gathered.pokemon, target.tables, await listDiscPokemon(rom));
  const list = listed.map((entry) => ({ ...entry, generation }));
  // Stored only once the list is complete, so a listing that fails leaves the former entry as it
  // was.
  generationDexCache.set(generation, { built, stamp, list });
  return list;
}
