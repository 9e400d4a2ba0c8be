/** The evolutions that the later generations add. The entries given are changed in place. */
import type { RowEvolution } from "../../formats/disc/species-table.ts";
import { numberOf } from "../../generations/numbering.ts";
import {
  describeBytes,
  overlappingLevels,
  platinumOnly,
  platinumWay,
  regionalOnly,
} from "../../rules/evolution-ways.ts";
import { evolveNote } from "../disc/classify.ts";
import { type DiscEntry, evolutionKey, type PackEntry } from "../entries.ts";
import { withSentence } from "./availability.ts";

type Entries = { species: readonly DiscEntry[]; packs: readonly PackEntry[] };

/** All evolution entries of one of the game's own Pokémon, in Colosseum's numbering. */
export type OwnEvolutions = { national: number; evolutions: readonly RowEvolution[] };

const isLater = ({ status }: PackEntry): boolean => status.kind === "generation";

/**
 * Index n of `evolutions` and of `evolutionWays` speak of the same evolution, so both grow
 * together. A second way to a target already listed becomes an "Also:" note on the first instead
 * of another entry, and one with the same text is dropped.
 */
function addOwnEvolution(entry: DiscEntry, target: PackEntry, way: DiscEntry["evolutionWays"][number]): void {
  const listed = entry.evolutions.indexOf(target.key);
  // For a new target `indexOf` gives −1, which reads as undefined here and leads on to adding it.
  const first = entry.evolutionWays[listed];
  if (first) {
    if (first.text === way.text) return;
    entry.evolutionWays = entry.evolutionWays.with(listed, {
      ...first,
      note: withSentence(first.note, `Also: ${way.text}.`),
    });
    return;
  }
  const later = isLater(target) && platinumWay(entry.national, target.national);
  entry.evolutions = [...entry.evolutions, target.key];
  entry.evolutionWays = [
    ...entry.evolutionWays,
    later ? { ...way, note: withSentence(way.note, later) } : way,
  ];
  if (["shadow", "gift", "evolve"].includes(entry.status.kind)) {
    // `availability` looks for this very sentence before it adds its own, so it isn't told twice.
    target.status = { ...target.status, note: withSentence(target.status.note, evolveNote(entry.name)) };
  }
}

/** Feebas evolves by Beauty, which can't be raised, until a Prism Scale can be had. */
function unblock(entry: DiscEntry, into: number, way: DiscEntry["evolutionWays"][number]): void {
  if (way.blocked) return;
  // Only a blocked way to this same Pokémon is replaced, at its own index, so the pairing with
  // `evolutions` holds.
  entry.evolutionWays = entry.evolutionWays.map((own, at) =>
    own.blocked && entry.evolutions[at] === into ? way : own,
  );
}

function addBlockedWays({ species, packs }: Entries): void {
  const later = packs.filter(isLater);
  // The last entry of a number wins in a Map, so the disc's entries stand after the later ones to
  // be preferred.
  const byNational = new Map<number | undefined, DiscEntry | PackEntry>(
    [...later, ...species].map((entry) => [entry.national, entry]),
  );
  for (const target of later) {
    for (const way of [...platinumOnly(target.national), ...regionalOnly(target.national)]) {
      const entry = byNational.get(way.from);
      if (!entry || entry.evolutions.map(evolutionKey).includes(target.key)) continue;
      // A later Pokémon's list holds pack keys and a disc entry's holds list keys, which is why
      // the check above compares through `evolutionKey`.
      entry.evolutions = [...entry.evolutions, "key" in entry ? target.pack.key : target.key];
      entry.evolutionWays = [...entry.evolutionWays, way];
    }
  }
}

/**
 * The order counts: the disc rows come first, then the gender pass over what they added, and last
 * the ways from the rules, which skip any target already listed.
 */
export function addPackEvolutions(
  { species, packs }: Entries,
  ownRows: readonly OwnEvolutions[],
  speciesName: (id: number) => string | undefined,
): void {
  const byNational = new Map(species.map((entry) => [entry.national, entry]));
  // Reversed so that the first pack entry with an id wins, since a Map keeps the last.
  const byId = new Map(packs.toReversed().map((entry) => [entry.packId, entry]));
  for (const { national, evolutions } of ownRows) {
    const entry = byNational.get(national);
    for (const { into, bytes } of evolutions) {
      if (!entry) continue;
      const [target, way] = [byId.get(into), describeBytes(bytes, 0, { speciesName })];
      if (target) addOwnEvolution(entry, target, way);
      else unblock(entry, numberOf(into), way);
    }
  }
  // An unknown target gives an empty name rather than being left out, which keeps the names in
  // step with the ways.
  const nameOf = (into: number | string) =>
    (typeof into === "number" ? byNational.get(into) : packs.find(({ key }) => key === into))?.name ?? "";
  for (const entry of species) {
    if (entry.evolutionWays.some(({ gender }) => gender)) {
      entry.evolutionWays = overlappingLevels(entry.evolutionWays, entry.evolutions.map(nameOf));
    }
  }
  addBlockedWays({ species, packs });
}
