/*
 * Declares the typed requests that start or steer trades and the events that push their state
 * outward. A request answers with the whole view of its kind of trade, and the view events carry
 * the same types, so a listener can replace what it shows.
 */
import { event, request } from "../main/bridge.ts";
import type { PokemonIdentity, PokemonPlace } from "../saves/pokemon/identity.ts";
import type { GameId } from "../settings/games.ts";
import type { LocalTradeAction, LocalTradesView } from "./local/local-view.ts";
import type { OnlineTradeAction, OnlineTradesView } from "./online/online-view.ts";
import type { ShadowtradeView } from "./shadowtrade/shadowtrade-view.ts";

export const tradesChannels = {
  "shadowtrade-offer": request<[pokemon: PokemonIdentity & PokemonPlace], ShadowtradeView>(),
  "shadowtrade-sync": request<[], ShadowtradeView>(),
  "shadowtrade-cancel": request<[id: string], ShadowtradeView>(),
  "online-trade": request<
    [action: OnlineTradeAction, value?: string | PokemonPlace | null],
    OnlineTradesView
  >(),
  "local-trade": request<
    [action: LocalTradeAction, value?: { game: GameId; place?: PokemonPlace | null }],
    LocalTradesView
  >(),
};

/**
 * Unlike the view events, "shadowtrade-waiting" carries a game's id alone.
 */
export const tradesEvents = {
  shadowtrade: event<ShadowtradeView>(),
  "shadowtrade-waiting": event<GameId>(),
  "online-trades": event<OnlineTradesView>(),
  "local-trades": event<LocalTradesView>(),
};
