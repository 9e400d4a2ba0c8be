/** The loaded story, arranged for the page to look things up in. */
import type {
  Area,
  Card,
  Item,
  LaterItem,
  LaterMove,
  LaterSpecies,
  Move,
  Room,
  Shop,
  Species,
  StoryView,
  Trainer,
} from "../story-data.ts";

/** A room with `shops` has no cards. */
export type ShownRoom = Room & { shops?: Shop[] };
export type ShownArea = Omit<Area, "rooms"> & { number: number | null; rooms: ShownRoom[] };
export type RoomEntry = { area: ShownArea; room: ShownRoom };
/** `trainers`: those of all its battles, both sides. */
export type CardEntry = RoomEntry & { card: Card; trainers: Trainer[] };

export type AnySpecies = Species & Partial<LaterSpecies>;
export type AnyItem = Item & Partial<LaterItem>;
type AnyMove = Pick<Move, "id" | "name"> & Partial<Move & LaterMove>;

export type Catalogue = {
  data: StoryView;
  areas: ShownArea[];
  species: Map<number, AnySpecies>;
  moves: Map<number, AnyMove>;
  items: Map<number, AnyItem>;
  trainers: Map<string, Trainer>;
  rooms: Map<string, RoomEntry>;
  cards: Map<string, CardEntry>;
  /** Every card of a name. */
  people: Map<string, CardEntry[]>;
  /** By trainer key: the first card with a battle of that trainer. */
  homes: Map<string, CardEntry>;
  /** By trainer key: the other side of a battle that has an "Already snagged" one. */
  pairs: Map<string, { partner: Trainer; id: string }>;
  /** By Shadow id: the cards that battle with it, each with the first of its trainers who does. */
  met: Map<number, { entry: CardEntry; trainer: Trainer }[]>;
  shopAreas: Map<number, ShownArea>;
};

const byId = <Entry extends { id: number }>(...lists: Entry[][]) =>
  new Map(lists.flat().map((entry) => [entry.id, entry]));

export function addTo<Key, Value>(lists: Map<Key, Value[]>, key: Key, value: Value): void {
  lists.set(key, [...(lists.get(key) ?? []), value]);
}

function withShops(area: Area, position: number, all: readonly Shop[]): ShownArea {
  const shops = all.filter(({ locked, name }) => !locked && name.startsWith(area.name));
  const name = shops.length > 1 ? "Shops" : shops[0]?.name.slice(area.name.length).trim() || "Shop";
  const shopsRoom = shops.length ? [{ key: `${area.key}/#shops`, name, cards: [], shops }] : [];
  return { ...area, number: area.other ? null : position + 1, rooms: [...area.rooms, ...shopsRoom] };
}

function noteCard(catalogue: Catalogue, place: RoomEntry, card: Card): void {
  const sides = card.stages.map(({ keys }) => keys.flatMap((key) => catalogue.trainers.get(key) ?? []));
  const entry = { ...place, card, trainers: sides.flat() };
  catalogue.cards.set(card.key, entry);
  addTo(catalogue.people, card.name, entry);
  for (const [before, after] of sides) {
    if (!before || !after) continue;
    const id = `${before.key}/${after.key}`;
    catalogue.pairs.set(before.key, { partner: after, id }).set(after.key, { partner: before, id });
  }
  for (const trainer of entry.trainers) {
    if (!catalogue.homes.has(trainer.key)) catalogue.homes.set(trainer.key, entry);
    for (const id of trainer.team.flatMap((member) => member?.shadow ?? [])) {
      if (catalogue.met.get(id)?.at(-1)?.entry !== entry) addTo(catalogue.met, id, { entry, trainer });
    }
  }
}

export function prepare(data: StoryView): Catalogue {
  const { later } = data;
  const catalogue: Catalogue = {
    data,
    areas: data.places.map((area, position) => withShops(area, position, data.shops)),
    species: byId<AnySpecies>(later.species, data.species),
    moves: byId<AnyMove>(later.moves, data.moves),
    items: byId<AnyItem>(later.items, data.items),
    trainers: new Map(data.trainers.map((trainer) => [trainer.key, trainer])),
    rooms: new Map(),
    cards: new Map(),
    people: new Map(),
    homes: new Map(),
    pairs: new Map(),
    met: new Map(),
    shopAreas: new Map(),
  };
  for (const area of catalogue.areas) {
    for (const room of area.rooms) {
      catalogue.rooms.set(room.key, { area, room });
      for (const { id } of room.shops ?? []) catalogue.shopAreas.set(id, area);
      for (const card of room.cards) noteCard(catalogue, { area, room }, card);
    }
  }
  return catalogue;
}
