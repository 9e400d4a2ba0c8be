import { normalize, type RoomRules } from "../../rules/formats.ts";
import type { ReplaySession } from "../replays/replay-session.ts";
import type { Pair, Side } from "./battle-start.ts";
import type { Outcome } from "./outcomes.ts";
import type { Session } from "./session.ts";

/** The launcher's one battle: a room hosted or joined, a battle watched, or a replay that plays. */

type Role = "host" | "joiner" | "watcher" | "replay";

type BattleStatus =
  | "connecting"
  | "waiting"
  | "picking"
  | "battling"
  | "watch-waiting"
  | "watching"
  | "between"
  | "ended"
  | "replay";

export type Preview = {
  players: Pair<{ name: string; party: number[] }>;
  /** How many each player picks. */
  size: number;
  picked: number[] | null;
  /** Milliseconds since the epoch. */
  deadline: number;
};

export type WatchedReplay = {
  file: string;
  name: string;
  version: string;
  sameBuild: boolean;
  set: { wins: Pair<number> } | null;
};

export type BattleRecord = {
  /** None while its room is being looked up, and the party made for it. */
  session: Session | ReplaySession | null;
  status: BattleStatus;
  role: Role;
  /** Bare; none for a replay, and until a host's room is made. */
  code: string | null;
  rules: RoomRules;
  bestOf: number;
  /** The game of the set, from 1; 0 before the first. */
  game: number;
  /** By side. */
  wins: Pair<number>;
  side: Side | null;
  opponent: string | null;
  /** Only a joiner learns it. */
  opponentVersion: string | null;
  players: (string | null)[] | null;
  preview: Preview | null;
  /** False while nobody's connection is lost. A spectator is told whose: mind that side 0 is falsy. */
  peerLost: boolean | Side;
  /** This launcher's own connection to the room is lost. */
  offline: boolean;
  watchers: number;
  /** Its next game waits until the launcher has finished another task. */
  taskFirst: boolean;
  replay?: WatchedReplay;
  /** The game that runs is this battle's own. */
  playing: boolean;
};

export type BattleResult = Outcome & { opponent: string | null };

export const current: {
  battle: BattleRecord | null;
  /** How the last battle ended. */
  result: BattleResult | null;
} = { battle: null, result: null };

export const inBattle = (): boolean => current.battle !== null;

export function beginBattle(given: Pick<BattleRecord, "role"> & Partial<BattleRecord>): BattleRecord {
  current.result = null;
  current.battle = {
    session: null,
    status: "connecting",
    code: null,
    rules: normalize({}),
    bestOf: 1,
    game: 0,
    wins: [0, 0],
    side: null,
    opponent: null,
    opponentVersion: null,
    players: null,
    preview: null,
    peerLost: false,
    offline: false,
    watchers: 0,
    taskFirst: false,
    playing: false,
    ...given,
  };
  return current.battle;
}
