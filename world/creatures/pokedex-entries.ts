/** Pokédex entries for tests that need no disc. */
import type { DiscEntry, PackEntry, Status } from "../../src/pokedex/entries.ts";

/**
 * `kind` stands apart from the entry's fields because it only shapes the status.
 */
type Given<Entry> = Partial<Entry> & { kind?: Status["kind"] };

/**
 * Fills in a plausible entry around a number and a name. The given fields are spread last and
 * replace any default, `status` included. Each given evolution gets a matching way, so the two
 * lists stay equally long.
 */
export function discEntry(
  national: number,
  name: string,
  { kind = "hidden", ...given }: Given<DiscEntry> = {},
): DiscEntry {
  return {
    id: national,
    national,
    name,
    types: ["Normal"],
    abilities: [],
    height: `1'00"`,
    weight: "1.0 lbs",
    catchRate: 45,
    stats: [45, 49, 49, 65, 65, 45],
    evolutions: [],
    evolutionWays: (given.evolutions ?? []).map(() => ({ text: "Level 16" })),
    forms: [{ id: name.toLowerCase(), label: "Normal" }],
    sprite: null,
    spriteShiny: null,
    status: { kind, label: kind, locked: kind === "hidden" || kind === "battle", note: "" },
    ...given,
  };
}

/** A later generation's Pokémon, or with the kind "pack" one of the pack "mine". */
export function packEntry(
  national: number,
  name: string,
  { kind = "generation", ...given }: Given<PackEntry> = {},
): PackEntry {
  // Number 387 gets "generation:387", while a pack's own is keyed by name, as "mine/Name".
  const key = kind === "pack" ? `mine/${name}` : `generation:${national}`;
  // The disc entry's `id` is dropped, since a pack entry is known by its key.
  const { id: _, ...entry } = discEntry(national, name, { kind, ...given });
  const pack = { id: "mine", name: "Mine", key };
  // The given fields are spread again so that they also win over the key, pack and ids set here.
  return { ...entry, key: `pack:${key}`, pack, packId: national + 26, speciesId: national + 26, ...given };
}
