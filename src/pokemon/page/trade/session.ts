/** What the two trade windows keep, and what they ask of the main process. */
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import type { GameId } from "../../../settings/games.ts";
import type { LocalTradesView } from "../../../trades/local/local-view.ts";
import { held, redraw, type Shelf } from "../page-state.ts";
import { keepOnline } from "./traded-pair.ts";

type Session = {
  shelf: Shelf;
  /** Why the tile last pressed can't be traded. */
  refusal: string | null;
  /** The finished trade whose overlay was put away. */
  dismissed: string | null;
  /** Whose save the picker shows between the player's games. */
  localSide: GameId | null;
  /** Trade was pressed there, and hasn't answered yet. */
  localBusy: boolean;
  /** Of each window's last request. */
  failure: { online: string | null; local: string | null };
};

export const session: Session = {
  shelf: { area: "party", box: 0 },
  refusal: null,
  dismissed: null,
  localSide: null,
  localBusy: false,
  failure: { online: null, local: null },
};

/** The window between the player's games, while it shows: a trade room goes first. */
export const localShown = (): LocalTradesView | null =>
  held.local?.open && !held.online?.room ? held.local : null;

export function showSave(game: GameId | null): void {
  Object.assign(session, { localSide: game, shelf: { area: "party", box: 0 }, refusal: null });
}

export function dismiss(tradeId: string): void {
  session.dismissed = tradeId;
  redraw();
}

async function ask(kind: "online" | "local", request: () => Promise<unknown>): Promise<void> {
  session.failure[kind] = null;
  redraw();
  try {
    await request();
  } catch (error) {
    session.failure[kind] = errorText(error);
  }
  redraw();
}

export function askOnline(...request: Parameters<typeof teko.onlineTrade>): Promise<void> {
  const keep = async () => keepOnline(await teko.onlineTrade(...request));
  return ask("online", keep);
}

export function askLocal(...request: Parameters<typeof teko.localTrade>): Promise<void> {
  const keep = async () => {
    held.local = await teko.localTrade(...request);
  };
  return ask("local", keep);
}
