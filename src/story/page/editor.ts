/** What the Story editor's page has loaded, what it shows of it, and what it reads from the two together. */
import * as storage from "../../page/storage.ts";
import { itemPrice, sameList } from "../edit-rules.ts";
import type { Member, Shop, StoryView, Trainer } from "../story-data.ts";
import type { EditorState, ShownVersion } from "../versions/editor-state.ts";
import type { AnySpecies, CardEntry, Catalogue, ShownRoom } from "./catalogue.ts";
import { type Slot, shadowOf, teamOf, teamsMatch, trainerEdited } from "./teams.ts";

export type View = "places" | "shadows" | "shops";
export type Loaded = EditorState & { catalogue: Catalogue };

/** What is shown of one disc, and forgotten with it. */
export const freshSights = () => ({
  room: null as string | null,
  shadowId: null as number | null,
  shopId: null as number | null,
  /** The member whose fields are shown. */
  open: null as { card: string; trainer: string; k: number } | null,
  cardStates: new Map<string, { stage: number; after: boolean }>(),
  /** The pairs that the player edits separately. */
  unlinked: new Set<string>(),
});

export const editor = {
  state: null as Loaded | null,
  /** The version that is shown, which is the one being edited. */
  currentId: null as string | null,
  view: "places" as View,
  search: "",
  openAreas: new Set<string>(),
  showing: "disc" as "disc" | "run",
  shopPick: null as number | null,
  ...freshSights(),
};

/** For what is drawn, or can be pressed, only once a story is loaded. */
export function loaded(): Loaded {
  if (!editor.state) throw new Error("The Story editor hasn't read your disc yet.");
  return editor.state;
}
export const catalogue = (): Catalogue => loaded().catalogue;
export const story = (): StoryView => catalogue().data;

export const current = (): ShownVersion | null =>
  editor.state?.versions.find(({ id }) => id === editor.currentId) ?? null;

type Remembered = "editor" | "room" | "show";
const storageKey = (what: Remembered): string => `quarn-story-${what}-${loaded().game}`;

export const recall = (what: Remembered): string | null => storage.recall(storageKey(what));
export const remember = (what: Remembered, value: string): void => storage.remember(storageKey(what), value);

/** The run's teams, while they are the ones shown. */
export function shownRun() {
  const { teams } = loaded();
  return editor.showing === "run" && teams.state === "ok" ? teams : null;
}

export const shownTeam = (trainer: Trainer): (Member | null)[] =>
  shownRun()?.trainers[trainer.key] ?? teamOf(story(), current(), trainer);

export const shownShadow = (id: number): Member | null =>
  shownRun()?.shadows[id] ?? shadowOf(story(), current(), id);

/** A Pokémon of a pack that is away is known by its key alone: its number may be another's now. */
export function speciesOf({ species, pack }: Member): AnySpecies | undefined {
  const found = catalogue().species.get(species);
  if (!pack || found?.pack === pack) return found;
  return {
    id: species,
    name: pack.split("/").at(-1) ?? pack,
    abilities: [],
    learnset: [],
    sprite: null,
    pack,
    available: false,
  };
}

export const nameOf = (member: Member | null | undefined): string =>
  (member && speciesOf(member)?.name) ?? "?";
export const itemName = (id: number): string => catalogue().items.get(id)?.name ?? `Item ${id}`;

/** The other side of a trainer's pair, while a change goes to both. */
export function linkedSide(trainer: Trainer): Trainer | null {
  const pair = catalogue().pairs.get(trainer.key);
  return pair && !editor.unlinked.has(pair.id) && teamsMatch(story(), current(), trainer, pair.partner)
    ? pair.partner
    : null;
}

export function linkedSlot({ trainer, k }: Slot): Slot | null {
  const partner = linkedSide(trainer);
  return partner && !trainer.team[k]?.shadow && !partner.team[k]?.shadow ? { trainer: partner, k } : null;
}

export const shopItems = ({ id, items }: Shop): number[] => current()?.shops[id] ?? items;
export const ownPrices = (id: number) => itemPrice(null, id, catalogue().items.get(id));

export const shopEdited = (shop: Shop): boolean =>
  !sameList(shopItems(shop), shop.items) || shopItems(shop).some((id) => current()?.prices[id]);

export function cardEdited(entry: CardEntry | undefined): boolean {
  const version = current();
  return entry?.trainers.some((trainer) => trainerEdited(story(), version, trainer)) ?? false;
}

export const roomEdited = ({ shops, cards }: ShownRoom): boolean =>
  shops ? shops.some(shopEdited) : cards.some(({ key }) => cardEdited(catalogue().cards.get(key)));
