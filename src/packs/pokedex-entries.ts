/** Packs and later generations as the Pokédex shows them. */
import { u8, u16 } from "../formats/bytes.ts";
import { displayName } from "../formats/disc/messages.ts";
import { load } from "../generations/data-files.ts";
import { formFile } from "../generations/lookups.ts";
import {
  abilityNumber,
  generationOf,
  isGenerationSpecies,
  numberOf,
  TYPE_NAMES,
} from "../generations/numbering.ts";
import { describeBytes, overlappingLevels, platinumWay, type Way } from "../rules/evolution-ways.ts";
import { rowAbilities, rowStats } from "../rules/later/game-tables.ts";
import { FORM_LOOK } from "./models/form-looks.ts";
import type { Pack, PackPokemon } from "./pack-pokemon.ts";
import type { LoadedPacks } from "./pokemon-packs.ts";
import { ROW, rowEvolutions } from "./rows/row-layout.ts";
import type { PackTables } from "./tables.ts";

/**
 * The part of an entry that battle rules can change. applyBuiltToPokedex writes these fields on
 * the disc's entries and the packs' alike.
 */
type Ruled = { types: string[]; abilities: string[]; stats: number[]; hiddenAbility?: string };

export type PackDexEntry = Ruled & {
  pack: Pack & { folder: string; key: string };
  packId: number;
  national: number;
  /** The name of the game's Pokémon that stands in for it. */
  base: string;
  form: string | null;
  name: string;
  description: string;
  height: string;
  weight: string;
  catchRate: number;
  /** National numbers of the game's own Pokémon, and keys of others. */
  evolutions: (number | string)[];
  evolutionWays: Way[];
  formOf?: number;
  formName?: string;
  formLook?: string;
  hasModel: boolean;
  hasShinyModel: boolean;
  doll: boolean;
  status: { kind: "generation" | "pack"; label: string; locked: boolean; note: string };
};

/**
 * A single type stands twice in a row, so the set makes one name of [10, 10]. Numbers outside
 * TYPE_NAMES show as ???.
 */
const typeNames = (types: Iterable<number>): string[] =>
  [...new Set(types)].map((type) => TYPE_NAMES[type] ?? "???");

/** Tables that no build has added to name only the game's own abilities. */
const abilityName = ({ abilityNames }: PackTables, id: number): string =>
  abilityNames.get(id) ?? (id ? load(7).abilities[abilityNumber(id)]?.name : "") ?? "";

/**
 * Id 0 ends in an empty name unless the tables name it, and the filter drops it.
 */
const abilityNames = (tables: PackTables, ids: readonly number[]): string[] =>
  [...new Set(ids.map((id) => abilityName(tables, id)))].filter(Boolean);

type Numbered = Pick<PackPokemon, "generation" | "national">;

/** The data's name is whole where the game's ten letters aren't. */
export function wholeName({ generation, national, name }: Numbered & { name: string }): string {
  // Only a later generation's Pokémon is looked up in the data; a pack's own goes through
  // displayName with the name it was given.
  const entry = generation ? load(generation).species[national] : undefined;
  return entry ? (entry.gameName ?? entry.name) : displayName(name);
}

/** What sets a later generation's form apart; nothing for any other Pokémon. */
export function formOf({ generation, national }: Numbered): Partial<PackDexEntry> {
  const entry = generation ? formFile(national)?.species[national] : undefined;
  if (!entry?.formOf || !entry.folder) return {};
  const form = entry.folder === "10" ? "10%" : displayName(entry.folder.replace("-", " "));
  // With the entry's gameName, folder "10" gives "Zygarde (10%)" and "Alola" gives "Alolan
  // Raichu".
  const formName = form === "Alola" ? `Alolan ${entry.gameName}` : `${entry.gameName} (${form})`;
  // Carries a name too: pokedexEntries spreads this after its own fields, so the form's name
  // replaces the one from wholeName.
  return { form, formOf: entry.formOf, formName, name: formName, formLook: FORM_LOOK + entry.folder };
}

function statusOf({
  generation,
  national,
  form,
  pack,
  description,
  doll,
}: PackPokemon): PackDexEntry["status"] {
  const looks = doll ? "It is a Substitute doll until its model is made." : "";
  // Empty sentences are dropped before joining, so a pack without credits leaves no double space.
  // The doll's sentence comes last.
  const note = (...sentences: string[]) => [...sentences, looks].filter(Boolean).join(" ");
  if (generation) {
    const label = `Generation ${generationOf(national)}`;
    return { kind: "generation", label, locked: false, note: note("Added by Settings → Later generations.") };
  }
  const from = `From the pack ${pack.name}${pack.author && ` by ${pack.author}`}.`;
  const label = form ? `${form} form, from a pack` : "From a pack";
  return { kind: "pack", label, locked: false, note: note(description, from, pack.credits) };
}

/** In the order given. Evolutions into Pokémon that are neither the game's nor among these are left out. */
export function pokedexEntries(pokemon: readonly PackPokemon[], tables: PackTables): PackDexEntry[] {
  // A Pokémon given here replaces a species of the tables with the same id, because later pairs
  // win in a Map. The key is a National number for the tables' species and the Pokémon's own key
  // for the others.
  const known = new Map<number, { key: number | string; name: string }>([
    ...tables.species.map(({ id, national, name }) => [id, { key: national, name }] as const),
    ...pokemon.map((one) => [one.id, { key: one.key, name: wholeName(one) }] as const),
  ]);
  const speciesName = (id: number) => known.get(id)?.name;

  function evolutionsOf({ row, more, generation, national }: PackPokemon) {
    // Bytes 4 and 5 hold the target's id. Filtering first makes sure that the lookup below finds
    // it, and keeps targets and ways at matching indexes.
    const all = [...rowEvolutions(row), ...more.evolutions].filter((bytes) => known.has(u16(bytes, 4)));
    const targets = all.map((bytes) => known.get(u16(bytes, 4))!);
    const ways = all.map((bytes) => {
      const [way, into] = [describeBytes(bytes, 0, { speciesName }), u16(bytes, 4)];
      // The note is added only where both ends come from later generations; platinumWay takes
      // National numbers, not ids.
      const canon = generation && isGenerationSpecies(into) && platinumWay(national, numberOf(into));
      return canon ? { ...way, note: [way.note, canon].filter(Boolean).join(" ") } : way;
    });
    return {
      evolutions: targets.map(({ key }) => key),
      evolutionWays: overlappingLevels(
        ways,
        targets.map(({ name }) => name),
      ),
    };
  }

  return pokemon.map((one) => {
    const { row, key, folder, national, form, description, doll, assets } = one;
    // Height is feet times 100 plus inches, so 507 shows as 5'07". Weight is in tenths of a pound,
    // so 132 shows as 13.2 lbs.
    const height = u16(row, ROW.height);
    return {
      pack: { folder, key, ...one.pack },
      packId: one.id,
      national,
      base: one.base.name,
      form,
      name: wholeName(one),
      description,
      types: typeNames(row.subarray(ROW.types, ROW.types + 2)),
      abilities: abilityNames(tables, rowAbilities(row)),
      height: `${Math.floor(height / 100)}'${String(height % 100).padStart(2, "0")}"`,
      weight: `${(u16(row, ROW.weight) / 10).toFixed(1)} lbs`,
      catchRate: u8(row, ROW.catchRate),
      stats: rowStats(row),
      ...evolutionsOf(one),
      ...formOf(one),
      hasModel: Boolean(assets.model),
      hasShinyModel: Boolean(assets.modelShiny),
      doll,
      status: statusOf(one),
    };
  });
}

/** Lays the battle rules over the entries, in place. */
export function applyBuiltToPokedex(
  disc: readonly (Ruled & { national: number })[],
  packs: readonly (Ruled & { packId: number })[],
  { tables, built }: Pick<LoadedPacks, "tables" | "built">,
): void {
  // By National number: XD's own species numbers aren't all Colosseum's.
  const ids = new Map(tables.species.map(({ id, national }) => [national, id]));
  // Disc entries without a species in the tables all land on the key undefined, which no change
  // asks for, so they stay as they are.
  const entries = new Map<number | undefined, Ruled>([
    ...disc.map((entry) => [ids.get(entry.national), entry] as const),
    ...packs.map((entry) => [entry.packId, entry] as const),
  ]);
  // An id without an entry changes a throwaway object, so species that the lists don't hold are
  // passed over.
  const change = (id: number, changes: Partial<Ruled>) => Object.assign(entries.get(id) ?? {}, changes);
  for (const { id, types } of built.types?.species ?? []) change(id, { types: typeNames(types) });
  for (const { id, abilities } of built.rules?.species ?? [])
    change(id, { abilities: abilityNames(tables, abilities) });
  // Each change may hold only some of the fields: missing stats, or a hidden ability that is
  // missing or 0, leave the entry's value.
  for (const { id, stats, hidden } of built.speciesChanges) {
    // Copied, so that the entry doesn't share its array with the build, which keptBuild may hand
    // out again.
    if (stats) change(id, { stats: [...stats] });
    if (hidden) change(id, { hiddenAbility: abilityName(tables, hidden) });
  }
}
