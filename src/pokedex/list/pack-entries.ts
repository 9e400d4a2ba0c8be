/** The packs' and later generations' Pokémon in the list. */
import { u16 } from "../../formats/bytes.ts";
import { SPECIES } from "../../formats/disc/game-tables.ts";
import { evolutionsIn } from "../../formats/disc/species-table.ts";
import { speciesFromColosseum } from "../../generations/numbering.ts";
import { config } from "../../main/preferences.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { FORM_FEMALE, type PackPokemon, problemText } from "../../packs/pack-pokemon.ts";
import { applyBuiltToPokedex, pokedexEntries } from "../../packs/pokedex-entries.ts";
import { readPokemonPacks } from "../../packs/pokemon-packs.ts";
import { packsDisc } from "../../packs/tables.ts";
import { criesOn, gamePlaysPackCries } from "../cries.ts";
import { type DiscEntry, type Look, PACK_KEY, type PackEntry } from "../entries.ts";
import { listImageUrl } from "../list-images.ts";
import { DOLL_LOOK } from "../look-models.ts";
import { looksOfFiles, usumFormLooks } from "../own-looks.ts";
import type { Registered } from "../pack-registry.ts";
import { addPackEvolutions } from "./pack-evolutions.ts";

/**
 * The caller makes this and keeps hold of it, so the entries and records finished before an error
 * can still be listed and registered.
 */
export type Merged = { packs: PackEntry[]; problems: string[]; registry: Map<string, Registered> };

/**
 * What the registry keeps of a pack's Pokémon, so that its models and cry can be found by key
 * later. `national` is null unless it comes from a later generation, and only with a number can it
 * have 3DS form looks.
 */
function recordOf(
  pokemon: PackPokemon,
  voices: ReadonlyMap<number, number>,
  playsCries: boolean,
): Registered {
  const { base, generation, national, assets, forms, row, cry } = pokemon;
  // The female models are those of the female form, not of the Pokémon itself. Without such a form
  // both stay undefined, and `looksOfFiles` then lists no female look.
  const female = forms.find(({ form }) => form === FORM_FEMALE);
  return {
    base: base.national,
    national: generation ? national : null,
    files: { ...assets, modelFemale: female?.model, modelFemaleShiny: female?.modelShiny },
    // Its row is Colosseum's, whose sound ids mean nothing to XD.
    cry: config.game === "colosseum" ? u16(row, SPECIES.voice) : (voices.get(base.national) ?? null),
    ownCry: playsCries ? (cry?.file ?? null) : null,
  };
}

/**
 * Its own model comes first, then the doll, and only then the looks of its base. A base that isn't
 * on the disc leaves the list empty.
 */
function looksOf({ doll }: PackPokemon, { files }: Registered, base: DiscEntry | undefined): Look[] {
  if (files.model) return looksOfFiles(files);
  return doll ? [{ id: DOLL_LOOK, label: "Substitute doll" }] : (base?.forms ?? []);
}

/**
 * The base's shiny picture stands in only while the normal one is the base's too. With a `body`
 * but no usable `bodyShiny` the shiny sprite is null, as the base's would show a different Pokémon
 * beside it.
 */
function spritesOf({ images: { body, bodyShiny } }: PackPokemon, base: DiscEntry | undefined) {
  return {
    sprite: listImageUrl(body) ?? base?.sprite ?? null,
    spriteShiny: listImageUrl(bodyShiny) ?? (body ? null : (base?.spriteShiny ?? null)),
  };
}

/** Fills `merged` as far as it gets, and lays the battle rules and the new evolutions over the disc's entries. */
export async function mergePacks(merged: Merged, rom: string, species: readonly DiscEntry[]): Promise<void> {
  const loaded = await readPokemonPacks(packsDisc(rom), config.settings, {
    respectBinary: false,
    listing: true,
  });
  const giveWay = givingWay();
  const byNational = new Map(species.map((entry) => [entry.national, entry]));
  // XD has its own Bonsly and Munchlax.
  const later = loaded.generationPokemon.filter(({ national }) => !byNational.has(national));
  // This order carries through: `pokedexEntries` is read by index against this array, so the two
  // must stay the same length and in step.
  const pokemon = [...loaded.pokemon, ...later];
  const [playsCries, withUsumForms] = [gamePlaysPackCries(), usumFormLooks()];
  const { voices } = criesOn(rom);
  await giveWay();
  merged.problems = loaded.problems.map(problemText);
  for (const [at, entry] of pokedexEntries(pokemon, loaded.tables).entries()) {
    await giveWay();
    const one = pokemon[at]!;
    // The same key names the list entry and the registry record. A look asked for by the page is
    // found through it.
    const [key, base, record] = [
      PACK_KEY + one.key,
      byNational.get(one.base.national),
      recordOf(one, voices, playsCries),
    ];
    const looks = looksOf(one, record, base);
    merged.registry.set(key, record);
    // New fields stand first: V8 is many times slower at adding them to an object that began as a copy.
    merged.packs.push({
      key,
      forms: one.generation ? withUsumForms(looks, one.national) : looks,
      speciesId: speciesFromColosseum(config.game, one.id),
      ...spritesOf(one, base),
      ...entry,
    });
  }
  // Only after the loop is every pack entry there. An evolution may lead to any of them, whatever
  // its place in the list, so its target has to exist before the evolutions are laid over the
  // entries.
  const { packs } = merged;
  await giveWay();
  applyBuiltToPokedex(species, packs, loaded);
  // Changes `species` and `packs` in place. The names for the evolution texts come from the built
  // tables first, then from the pack entries by `packId`; an id in neither has no name.
  addPackEvolutions(
    { species, packs },
    loaded.ownRows.map(({ national, evolutions }) => ({
      national,
      evolutions: evolutions.flatMap(evolutionsIn),
    })),
    (id) =>
      (loaded.tables.species.find((one) => one.id === id) ?? packs.find(({ packId }) => packId === id))?.name,
  );
}
