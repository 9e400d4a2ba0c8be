/** The party in the team builder, and the changes that can be made to it as a whole. */
import { closeList } from "../../page/parts/list-field.ts";
import { defaultSet, type TeamSet } from "../../rules/team-sets.ts";
import { PARTY_SIZE } from "../../saves/layouts.ts";
import type { PartyOffer } from "../party-offer.ts";
import { focusOn } from "./set/editing.ts";

export type Picker = {
  replacing: boolean;
  search: string;
  active: number;
  /** The rows in sight. Measuring lays the dialog out, so it is done again only after a scroll or a resize. */
  sight?: { first: number; count: number };
};

export type Builder = {
  sets: TeamSet[];
  /** The slot whose set is shown. */
  current: number;
  /** The species picker while it is open, for one more Pokémon or in place of the current one. */
  picker: Picker | null;
  /** The level that stats are shown and texts are written at. */
  level: number;
  /** Null until the battle data is read. */
  offer: PartyOffer | null;
  root: HTMLElement;
  redraw(): void;
};

export const SEARCH_LABEL = "Search by name, number or type";

export const pickerFor = (replacing: boolean): Picker => ({ replacing, search: "", active: 0 });

export const focusSlot = ({ root }: Builder, slot: number): void =>
  root.querySelectorAll<HTMLElement>(".team-slot")[slot]?.focus();

export function showSet(builder: Builder, slot: number): void {
  closeList();
  builder.current = slot;
  builder.picker = null;
  builder.redraw();
}

export function openPicker(builder: Builder, replacing: boolean): void {
  closeList();
  builder.picker = pickerFor(replacing);
  builder.redraw();
  builder.root.querySelector(".species-rows")?.scrollTo(0, 0);
  focusOn(builder.root, SEARCH_LABEL);
}

export function pickSpecies(builder: Builder, species: number): void {
  const { sets, current, offer } = builder;
  const old = builder.picker?.replacing ? sets[current] : undefined;
  if (old) {
    const { item, nature, evs, ivs, friendship, ball } = old;
    const learnset = offer?.learnset(species);
    const moves = old.moves.filter((move) => learnset?.has(move));
    sets[current] = { ...defaultSet(species), item, nature, evs, ivs, friendship, ball, moves };
  } else if (sets.length < PARTY_SIZE) sets.push(defaultSet(species));
  showSet(builder, old ? current : sets.length - 1);
  focusOn(builder.root, "Move 1");
}

export function moveSet(builder: Builder, from: number, to: number): void {
  const { sets } = builder;
  if (!sets[from] || !sets[to]) return;
  sets.splice(to, 0, ...sets.splice(from, 1));
  showSet(builder, to);
}

export function removeSet(builder: Builder): void {
  const { sets, current } = builder;
  sets.splice(current, 1);
  if (sets.length) {
    showSet(builder, Math.min(current, sets.length - 1));
    focusSlot(builder, builder.current);
  } else openPicker(builder, false);
}
