import { isRecord, listOf } from "../../rules/values.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { holdsOnly, Journal, type JournalPlace, namesPokemon } from "../journal.ts";
import { type Part, renewDoubt, type Sent } from "../part.ts";
import type { LocalTradeStage } from "./local-view.ts";

/** The journal of trades between the player's games. Bytes are Base64, each in its side's own layout. */

/** With the Pokémon that this save sends. */
export type Side = Part &
  Sent & {
    trainer: string | null;
    taken: boolean;
    /** The other's Pokémon, or its own while the trade is `returning`. */
    given: boolean;
    evolvesInto: number;
  };

export type LocalTradeEntry = {
  tradeId: string;
  stage: LocalTradeStage;
  createdAt: number;
  message: string | null;
  /** Why it is `returning`; the message may meanwhile be about something else. */
  reason?: string;
  /** The running game's first. */
  sides: Side[];
};

export type PastSide = {
  game: GameId;
  trainer: string | null;
  sent: string;
  received: string | null;
  evolvesInto: number;
  evolved: boolean;
  shown?: boolean;
};

export type LocalHistoryItem = {
  tradeId: string;
  at: number;
  returned: boolean;
  reason: string | null;
  sides: PastSide[];
};

type State = { journal: LocalTradeEntry[]; history: LocalHistoryItem[] };
export type LocalJournal = Journal<State>;

export const otherGame = (game: GameId): GameId => (game === "xd" ? "colosseum" : "xd");

const twoSides = (sides: unknown, bytes: "data" | "sent"): boolean =>
  listOf(sides).filter((side) => isRecord(side) && isGameId(side.game) && typeof side[bytes] === "string")
    .length === 2;

export const openJournal = (place: JournalPlace): LocalJournal =>
  new Journal<State>({
    ...place,
    name: "The journal of trades between your games",
    empty: () => ({ journal: [], history: [] }),
    accepts: ({ journal, history }) =>
      holdsOnly(journal, ({ sides }) => twoSides(sides, "data") && holdsOnly(sides, namesPokemon)) &&
      holdsOnly(history, ({ sides }) => twoSides(sides, "sent")),
    renew({ journal }) {
      const sides: (Side & { taking?: boolean; giving?: boolean })[] = journal.flatMap(
        (entry) => entry.sides,
      );
      for (const side of sides) renewDoubt(side, Boolean(side.taking || side.giving));
    },
  });
