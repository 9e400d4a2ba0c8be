import { isRecord } from "../../rules/values.ts";
import { holdsOnly, isTrade, Journal, type JournalPlace } from "../journal.ts";
import { type Part, renewStage, type Sent, stageShown } from "../part.ts";
import type { TradeSummary } from "../summary.ts";
import type { OnlineTradeHistoryItem, OnlineTradeRow, OnlineTradeStage, TradeRole } from "./online-view.ts";
import type { WirePokemon } from "./room-state.ts";

/** Online Trades' journal. It holds the player's keys to rooms. */

export type Offered = Sent & { summary: TradeSummary };

export type OnlineTradeEntry = Part & {
  tradeId: string;
  code: string;
  key: string;
  role: TradeRole;
  stage: OnlineTradeStage;
  createdAt: number;
  peerName: string | null;
  /** `offered`: its bytes as the players agreed on them. */
  sent: Offered & { offered?: string };
  /** The room has said that it holds this side's. */
  deposited?: true;
  message?: string | null;
  /** With `returned`, this side's own. No summary can be made of bytes that aren't a Pokémon. */
  received?: WirePokemon & {
    from: string | null;
    summary: TradeSummary | null;
    returned?: true;
    reason?: string | null;
  };
  evolvesInto?: number;
};

type State = { journal: OnlineTradeEntry[]; history: OnlineTradeHistoryItem[] };
export type OnlineJournal = Journal<State>;

export const openJournal = (place: JournalPlace): OnlineJournal =>
  new Journal<State>({
    ...place,
    name: "Online Trades' journal",
    empty: () => ({ journal: [], history: [] }),
    accepts: ({ journal, history }) =>
      holdsOnly(journal, isTrade) && holdsOnly(history, ({ sent }) => isRecord(sent)),
    renew({ journal }) {
      for (const entry of journal) renewStage(entry);
    },
  });

export function rowOf(entry: OnlineTradeEntry): OnlineTradeRow {
  const { tradeId, game, message = null, sent, received, evolvesInto = 0, createdAt } = entry;
  return {
    tradeId,
    game,
    stage: stageShown(entry),
    message,
    sent: sent.summary,
    received: received?.summary ?? null,
    from: received?.from ?? null,
    returned: Boolean(received?.returned),
    evolvesInto,
    createdAt,
  };
}
