/** What the Pokémon page holds, and the few things that every part of it does: read again, draw. */
import { teko } from "../../page/bridge.ts";
import { isReadingDex, knowLater, readDex } from "../../page/dex.ts";
import { errorText } from "../../page/errors.ts";
import { showError } from "../../page/message-bar.ts";
import { chosenGame, current } from "../../page/record.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { LocalTradesView } from "../../trades/local/local-view.ts";
import type { OnlineTradesView } from "../../trades/online/online-view.ts";
import type { PagePokemon, PokemonPageView } from "../model/page-view.ts";

/** Which part of a save a grid shows. */
export type Shelf = { area: PokemonPlace["area"]; box: number };

type Held = {
  shown: boolean;
  view: PokemonPageView | null;
  online: OnlineTradesView | null;
  local: LocalTradesView | null;
  shelf: Shelf;
  selection: PokemonPlace | null;
  /** Why the save couldn't be read, while there is none to show. */
  unread: string | null;
};

export const held: Held = {
  shown: false,
  view: null,
  online: null,
  local: null,
  shelf: { area: "party", box: 0 },
  selection: null,
  unread: null,
};

let drawPage = (): void => {};

export function drawWith(draw: () => void): void {
  drawPage = draw;
}

export function redraw(): void {
  if (held.shown) drawPage();
}

export function selectedPokemon(): PagePokemon | null {
  const { view, selection } = held;
  if (!view?.model || !selection) return null;
  const { party, boxes } = view.model;
  return (selection.area === "party" ? party : boxes[selection.box]?.pokemon)?.[selection.slot] ?? null;
}

/** The running game takes and gives a Pokémon only at a quiet moment. */
export function waitsForField(): boolean {
  const live = held.view?.source === "live" ? held.view.live : null;
  return live !== null && !(live.safe && live.canSave);
}

/** A disc's first reading takes seconds, and the save is shown meanwhile; a quick one spares a flash of numbers. */
const NAMES_WAIT_MS = 200;

async function read(): Promise<void> {
  const chosen = chosenGame(current()).id;
  const isLate = () => chosen !== chosenGame(current()).id;
  const view = await teko.pokemonPage();
  if (isLate()) return;
  const before = held.view;
  const tradesBefore = before?.trades;
  const names = readDex(view.game);
  knowLater(view.laterSpecies);
  if (isReadingDex()) {
    await Promise.race([names, new Promise((late) => setTimeout(late, NAMES_WAIT_MS))]);
    if (isReadingDex()) void names.then(redraw);
  }
  if (isLate()) return;
  // A view of the trades that was pushed while the names were read is the newer.
  if (before && before.trades !== tradesBefore) view.trades = before.trades;
  Object.assign(held, { view, unread: null });
  if (view.game !== before?.game) held.shelf.box = 0;
  if (view.game !== before?.game || !selectedPokemon()) held.selection = null;
  redraw();
}

function tellFailure(error: unknown): void {
  if (held.view) showError(error);
  else held.unread = errorText(error);
  redraw();
}

let reading: Promise<void> | null = null;
let askedAgain = false;

async function readUntilCurrent(): Promise<void> {
  do {
    askedAgain = false;
    await read().catch(tellFailure);
  } while (askedAgain);
  reading = null;
}

/** Never fails. Calls during a reading share one more after it: its answer may be older than their change. */
export function refresh(): Promise<void> {
  askedAgain = true;
  reading ??= readUntilCurrent();
  return reading;
}
