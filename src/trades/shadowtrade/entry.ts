import { randomBytes } from "node:crypto";
import { isRecord, textOf } from "../../rules/values.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import type { GameId } from "../../settings/games.ts";
import { fromBase64, holdsOnly, isTrade, Journal, type JournalPlace, toBase64 } from "../journal.ts";
import { type Part, renewStage, stageShown } from "../part.ts";
import type { ShadowBytes } from "./shadow-convert.ts";
import type {
  ShadowtradeHistoryEntry,
  ShadowtradeRow,
  ShadowtradeStage,
  ShadowtradeSummary,
} from "./shadowtrade-view.ts";

/** Shadowtrade's journal. */

export type ShadowText = { data: string; record: string | null };

export type Received = ShadowText & {
  from: string;
  summary: ShadowtradeSummary;
  /** The other game, when it came from that game's pool. */
  crossed?: GameId;
  /** Why such a one couldn't be made this game's. */
  problem?: string;
  /** The trade's own Pokémon, coming back. */
  returned?: boolean;
  /** A returned one that is the story's own, and needs no entry. */
  own?: boolean;
};

export type ShadowtradeEntry = Part & {
  tradeId: string;
  pool: string;
  stage: ShadowtradeStage;
  createdAt: number;
  trainerName: string;
  /** The story's Shadow ids that the save can take once this one has left. */
  accepts: number[];
  sent: ShadowText & {
    identity: PokemonIdentity;
    place: PokemonPlace;
    summary: ShadowtradeSummary;
    /** It came by Shadowtrade itself. */
    traded: boolean;
  };
  received?: Received;
  message: string | null;
  /** Why it wasn't sent, while the trade is being called off. */
  recall?: string;
};

type State = {
  /** By which the pool knows this launcher's trades. */
  key: string;
  journal: ShadowtradeEntry[];
  history: ShadowtradeHistoryEntry[];
};

export type ShadowtradeJournal = Journal<State>;

export const openJournal = (place: JournalPlace): ShadowtradeJournal =>
  new Journal<State>({
    ...place,
    name: "Shadowtrade's journal",
    empty: () => ({ key: randomBytes(32).toString("hex"), journal: [], history: [] }),
    accepts: ({ key, journal, history }) =>
      /^[0-9a-f]{64}$/.test(textOf(key)) &&
      holdsOnly(journal, isTrade) &&
      holdsOnly(history, ({ sent, received }) => isRecord(sent) && isRecord(received)),
    renew({ journal }) {
      for (const entry of journal) renewStage(entry, "relatives" in entry);
    },
  });

export const asText = ({ data, record }: ShadowBytes): ShadowText => ({
  data: toBase64(data),
  record: record && toBase64(record),
});

export const asBytes = ({ data, record }: ShadowText): ShadowBytes => ({
  data: fromBase64(data),
  record: record ? fromBase64(record) : null,
});

export const originOf = ({ from, crossed, returned }: Received) => ({
  from,
  crossed: crossed ?? null,
  returned: Boolean(returned),
});

const IN_BACKUP =
  "In the pool. If the backup you restored still has it, it leaves your save when another player's comes. Cancel to keep it.";

export function rowOf(entry: ShadowtradeEntry): ShadowtradeRow {
  const { tradeId, game, pool, sent, received, placed, message, createdAt } = entry;
  const restored = entry.stage === "waiting" && entry.replaced ? IN_BACKUP : null;
  return {
    tradeId,
    game,
    pool,
    stage: stageShown(entry),
    sent: sent.summary,
    received: received ? { ...received.summary, ...originOf(received) } : null,
    placedAt: placed?.place ?? null,
    message: message ?? restored,
    createdAt,
  };
}
