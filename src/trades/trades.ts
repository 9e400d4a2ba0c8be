import { broadcast } from "../main/events.ts";
import { attempt } from "../main/files/files.ts";
import { dataFolder } from "../main/folders.ts";
import { launcherVersion } from "../main/launcher.ts";
import { log } from "../main/logs/log.ts";
import { activeGame } from "../main/preferences.ts";
import { askRoomServer } from "../main/room-server/request.ts";
import { asError } from "../main/tasks/task-error.ts";
import { backupsOf } from "../saves/backups/backup-list.ts";
import { slotDirectory } from "../saves/card-folders.ts";
import { slotInUse } from "../saves/cards.ts";
import { readCard } from "../saves/model/card.ts";
import type { FoundPokemon } from "../saves/model/places.ts";
import type { PokemonIdentity } from "../saves/pokemon/identity.ts";
import { liveGame } from "../saves/presence.ts";
import { listSlots } from "../saves/slots/slots.ts";
import { type GameId, ids } from "../settings/games.ts";
import { LOCAL_TRADE, reachSave, SHADOWTRADE, saveNow, tradeReceiver } from "./trade-access.ts";
import { openTradeDesk, type TradeDesk, type TradeKind } from "./trade-desk.ts";

/** The launcher's own trades, made on first use and kept for the run. */

const ARRIVAL_RETRY_MS = 60_000;

let opened: TradeDesk | null = null;
let arrivalRetryAt = 0;

/** Does the work once, when what runs now has returned to the event loop. */
function soon(work: () => void): () => void {
  let due = false;
  return () => {
    if (due) return;
    due = true;
    setImmediate(() => {
      due = false;
      attempt(work);
    });
  };
}

const deliverSoon = soon(deliverArrivals);

const AFTER_CHANGE: Record<TradeKind | "arrivals", () => void> = {
  shadowtrade: () => broadcast("shadowtrade", desk().shadowtrade.view()),
  "online-trades": () => broadcast("online-trades", desk().online.view()),
  // This view reads both saves, and a trade between two cards writes its journal ten times in one go.
  "local-trades": soon(() => broadcast("local-trades", desk().local.view(activeGame().id))),
  arrivals() {
    arrivalRetryAt = 0;
    deliverSoon();
  },
};

function canBeRestored(game: GameId, slot: number): boolean {
  const card = slotDirectory(game, slot);
  return backupsOf((source, backups) => (source === card ? backups : [])).length > 0;
}

export function desk(): TradeDesk {
  opened ??= openTradeDesk({
    dataFolder: dataFolder(),
    launcher: launcherVersion(),
    log,
    ask: askRoomServer,
    access: {
      shadowtrade: (game) => reachSave(game, SHADOWTRADE),
      "online-trades": (game) => reachSave(game),
      "local-trades": (game) => reachSave(game, LOCAL_TRADE),
    },
    receiverFor: tradeReceiver,
    saveNow,
    slotInUse,
    hasSave: (game, slot) => listSlots(game).some((one) => one.slot === slot && one.save),
    trainerIn: (game, slot) => attempt(() => readCard(slotDirectory(game, slot), game))?.trainerId,
    canBeRestored,
    describe: async (arrival) => (await import("./arrivals/arrival-card.ts")).describeArrival(arrival),
    // A view that can't be made is no reason to fail the step that changed it.
    onChange: (what) => void attempt(AFTER_CHANGE[what]),
    onSaveChanged: (game) => broadcast("pokemon-changed", game),
  });
  return opened;
}

export const inTradeRoom = (): boolean => opened?.online.inRoom ?? false;

/** Tells of trades that couldn't be read; null when all went well. */
export function unreadTrades(): string | null {
  const file = opened?.unreadFile();
  return file
    ? `Your trades couldn't be read, so a Pokémon on its way may not arrive. They are kept in ${file}.`
    : null;
}

/** Whether a Pokémon must not be edited now. */
export function tradeInProgress(): boolean {
  const { shadowtrade, online, local } = desk();
  return shadowtrade.busy !== null || online.underWay || local.entries.length > 0;
}

/** Whether an unfinished trade will look for this Pokémon in the save: as another, it would be given twice. */
export const isInTrade = (game: GameId, identity: PokemonIdentity): boolean =>
  desk().isClaimed({ game, identity });

/**
 * Of a change of form or an edit. One that gives another personality is told before it's written: an arrival that can't
 * find its Pokémon puts it in again.
 */
export const tellArrivals = (game: GameId, before: PokemonIdentity, now: FoundPokemon): Promise<void> =>
  desk().arrivals.changed(game, before, now);

/** Has the running game show the arrivals that wait for it, when it is at a moment for that. */
export function deliverArrivals(): void {
  const game = ids().find((id) => liveGame(id)?.current()?.head.safe);
  if (!game || performance.now() < arrivalRetryAt) return;
  const { arrivals } = desk();
  const waitAMinute = (): void => {
    arrivalRetryAt = performance.now() + ARRIVAL_RETRY_MS;
  };
  const deliver = async (): Promise<void> => {
    const due = arrivals.pending(game);
    const access = due.length && !arrivals.busy ? attempt(() => reachSave(game)) : null;
    if (!access) return;
    await arrivals.deliver(game, access);
    const left = arrivals.pending(game);
    // One that came meanwhile hasn't been tried.
    if (left.some((arrival) => !due.includes(arrival))) deliverSoon();
    else if (left.length) waitAMinute();
  };
  deliver().catch((error) => {
    waitAMinute();
    log(`Trades: ${asError(error).message}`);
  });
}
