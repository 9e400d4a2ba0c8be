import { attempt } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import { asError, refused } from "../main/tasks/task-error.ts";
import type { Run } from "../play/run.ts";
import type { LiveChange, LiveGame } from "../saves/access/live-game.ts";
import { isRunning } from "../saves/presence.ts";
import type { GameId } from "../settings/games.ts";
import type { TradeKind } from "./trade-desk.ts";
import { deliverArrivals, desk } from "./trades.ts";

/** The moments at which unfinished trades move on by themselves. None of it ever fails: the log is told. */

const SHADOWTRADE_LIVE_SYNC_MS = 30_000;
const SHADOWTRADE_SYNC_MS = 120_000;
const TICKS_A_ROUND = SHADOWTRADE_SYNC_MS / SHADOWTRADE_LIVE_SYNC_MS;

let timer: NodeJS.Timeout | undefined;
let localSync: Promise<void> | null = null;

const logAs = (feature: string) => (error: unknown) => log(`${feature}: ${asError(error).message}`);

/** Shadowtrade's alone. Never stacks a sync behind an operation that runs: it waits for that one instead. */
export async function syncTrades(): Promise<void> {
  const { shadowtrade } = desk();
  await (shadowtrade.busy ?? shadowtrade.sync().catch(logAs("Shadowtrade")));
}

const syncOnlineTrades = (): Promise<void> => desk().online.sync().catch(logAs("Online Trades"));

export function syncLocalTrades(): Promise<void> {
  // Its queue has logged a failure.
  const ended = (): void => {
    localSync = null;
  };
  localSync ??= desk().local.sync().then(ended, ended);
  return localSync;
}

const SYNC: Record<TradeKind, () => Promise<void>> = {
  shadowtrade: syncTrades,
  "online-trades": syncOnlineTrades,
  "local-trades": syncLocalTrades,
};

/** The games of a kind's unfinished trades; null where its journal can't be read. */
const gamesOf = (kind: TradeKind): GameId[] | null =>
  attempt(() => desk().kinds[kind].steps.parts.map(({ game }) => game));

/** A journal that can't be read is synced too, so that the log says why. */
function syncIfDue(kind: TradeKind): void {
  if (gamesOf(kind)?.length !== 0) void SYNC[kind]();
}

/** At the start, and when a game has closed and its card can be changed again. */
export function syncWaitingTrades(): void {
  syncIfDue("shadowtrade");
  syncIfDue("online-trades");
  syncIfDue("local-trades");
}

export function tick(slow: boolean): void {
  if (slow || gamesOf("shadowtrade")?.some(isRunning)) syncIfDue("shadowtrade");
  if (slow) syncIfDue("online-trades");
  syncIfDue("local-trades");
  deliverArrivals();
  // Of a trade that is off nothing else may ever write the end down.
  desk().writer.write().catch(logAs("Trades"));
}

/** Starts the timer of all trades. */
export function startShadowtrade(): void {
  clearInterval(timer);
  // Counted, since by the clock a tick that comes a moment early would put the round off by a whole tick.
  let ticks = 0;
  timer = setInterval(() => tick(++ticks % TICKS_A_ROUND === 0), SHADOWTRADE_LIVE_SYNC_MS).unref();
  syncWaitingTrades();
}

const needsTheSave = (game: GameId): boolean =>
  Boolean(
    attempt(() =>
      desk().shadowtrade.entries.some(
        (entry) => entry.game === game && ["taking", "received"].includes(entry.stage),
      ),
    ),
  );

/** Gives what is done each time the picture of a running game's save changes. */
export function watchSave(game: GameId): (live: LiveGame, change: LiveChange) => void {
  /** By the connection on which each kind was synced: a game that links again may have left a command open. */
  const synced = new Map<TradeKind, unknown>();
  return (live, { whole }) => {
    const head = live.current()?.head;
    if (!head?.loaded) return;
    const sync = (kind: TradeKind, again = false): void => {
      if (!again && synced.get(kind) === live.link.socket) return;
      synced.set(kind, live.link.socket);
      void SYNC[kind]();
    };
    if (needsTheSave(game)) sync("shadowtrade", whole);
    if (!head.safe) return;
    if (gamesOf("online-trades")?.includes(game)) sync("online-trades");
    if (gamesOf("local-trades")?.includes(game)) sync("local-trades");
    deliverArrivals();
  };
}

/** A soft reset waits instead: the end of its last run has just started a sync, and the player is mid-game. */
export async function tradesIdle({ restarted }: Run): Promise<void> {
  const { shadowtrade } = desk();
  while (restarted && shadowtrade.busy) await shadowtrade.busy;
  if (shadowtrade.busy) throw refused("Shadowtrade is changing your save. Play again in a moment.");
}
