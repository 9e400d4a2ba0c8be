/** Which numbers an edit may name, and which of them a play gets. */
import type { Item, StoryView } from "../story-data.ts";

type IdSets = Record<"species" | "moves" | "items", ReadonlySet<number>>;

export type Ids = {
  known: IdSets;
  /**
   * Like `known`, it has everything on the disc, but of the later entries only those marked
   * available.
   */
  available: IdSets;
  /** A pack Pokémon's key and its species, both ways. */
  packs: ReadonlyMap<string, number>;
  packOf: ReadonlyMap<number, string>;
  shadowMoves: ReadonlySet<number>;
  /**
   * The disc's items are put in last, so they win over a later item with the same number.
   */
  items: ReadonlyMap<number, Item>;
};

/**
 * Kept by the story object itself and released with it. Changed data must therefore come as a new
 * object, or the old sets are returned.
 */
const made = new WeakMap<StoryView, Ids>();

function makeIds(data: StoryView): Ids {
  const setsOf = (all: boolean): IdSets => {
    const of = (list: keyof IdSets) =>
      new Set(
        [...data[list], ...data.later[list].filter(({ available }) => all || available)].map(({ id }) => id),
      );
    return { species: of("species"), moves: of("moves"), items: of("items") };
  };
  const packs = new Map(data.later.species.flatMap(({ pack, id }) => (pack ? [[pack, id] as const] : [])));
  return {
    known: setsOf(true),
    available: setsOf(false),
    packs,
    packOf: new Map([...packs].map(([pack, id]) => [id, pack])),
    shadowMoves: new Set(data.moves.filter(({ shadow }) => shadow).map(({ id }) => id)),
    items: new Map([...data.later.items, ...data.items].map((item) => [item.id, item])),
  };
}

export function idsOf(data: StoryView): Ids {
  const ids = made.get(data) ?? makeIds(data);
  made.set(data, ids);
  return ids;
}
