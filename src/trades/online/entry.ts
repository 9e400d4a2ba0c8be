import { isRecord, recordOf } from "../../rules/values.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { holdsOnly, isIdentity, isReceived, Journal } from "../journal.ts";
import type { TradeSummary } from "../summary.ts";
import type { WirePokemon } from "./room-state.ts";
import type { OnlineTradeHistoryItem, OnlineTradeRow, OnlineTradeStage, TradeRole } from "./view.ts";

/** Online Trades' journal. It holds the player's keys to rooms. */

export type Offered = { data: string; identity: PokemonIdentity; place: PokemonPlace; summary: TradeSummary };

export type OnlineTradeEntry = {
  tradeId: string;
  code: string;
  key: string;
  role: TradeRole;
  game: GameId;
  /** The save that it began with. */
  slot?: number;
  stage: OnlineTradeStage;
  createdAt: number;
  peerName: string | null;
  sent: Offered;
  /** While a take or give is in doubt: how many relatives its Pokémon had in the save before. */
  relatives?: number;
  message?: string | null;
  /** With `returned`, this side's own. No summary can be made of bytes that aren't a Pokémon. */
  received?: WirePokemon & {
    from: string | null;
    summary: TradeSummary | null;
    returned?: true;
    reason?: string | null;
  };
  placed?: { identity: PokemonIdentity; place: PokemonPlace | null; data: string };
  evolvesInto?: number;
};

type State = { journal: OnlineTradeEntry[]; history: OnlineTradeHistoryItem[] };
export type OnlineJournal = Journal<State>;

export const openJournal = (folder: string, onChange: () => void): OnlineJournal =>
  new Journal<State>({
    folder,
    name: "Online Trades' journal",
    empty: () => ({ journal: [], history: [] }),
    accepts: ({ journal, history }) =>
      holdsOnly(
        journal,
        ({ game, sent, received }) =>
          isGameId(game) && isIdentity(recordOf(sent).identity) && isReceived(received),
      ) && holdsOnly(history, ({ sent }) => isRecord(sent)),
    onChange,
  });

export function rowOf(entry: OnlineTradeEntry): OnlineTradeRow {
  const { tradeId, game, stage, message = null, sent, received, evolvesInto = 0, createdAt } = entry;
  return {
    tradeId,
    game,
    stage,
    message,
    sent: sent.summary,
    received: received?.summary ?? null,
    from: received?.from ?? null,
    returned: Boolean(received?.returned),
    evolvesInto,
    createdAt,
  };
}
