import { join } from "node:path";
import { attempt } from "../main/files/files.ts";
import { refused } from "../main/tasks/task-error.ts";
import { shortGameName } from "../port/running/game-note.ts";
import type { CommandDone } from "../saves/access/save-access.ts";
import type { SaveModel } from "../saves/model/save-model.ts";
import type { TradeReceiver } from "../saves/pokemon/problems.ts";
import type { GameId } from "../settings/games.ts";
import { type Arrival, type ArrivalCard, Arrivals, whoIs } from "./arrivals/arrivals.ts";
import { JournalWriter } from "./journal.ts";
import { LocalTrades } from "./local/local-trades.ts";
import { OnlineTrades } from "./online/online-trades.ts";
import { claimsOf, type Part } from "./part.ts";
import { samePokemon } from "./pokemon.ts";
import { Shadowtrade } from "./shadowtrade/shadowtrade.ts";
import type { AccessFor, AskServer, Claim, SaveSlot } from "./surroundings.ts";

/** Each is also its journal's folder. */
export type TradeKind = "shadowtrade" | "online-trades" | "local-trades";

/** All that the trades know of the launcher around them. */
export type DeskOptions = {
  dataFolder: string;
  launcher: string;
  log(text: string): void;
  ask: AskServer;
  access: Record<TradeKind, AccessFor>;
  receiverFor(game: GameId): TradeReceiver;
  saveNow(game: GameId): SaveModel | null;
  slotInUse(game: GameId): number;
  hasSave(game: GameId, slot: number): boolean;
  /** The id of the trainer in a slot's save, as far as it can be read. */
  trainerIn(game: GameId, slot: number): number | undefined;
  canBeRestored(game: GameId, slot: number): boolean;
  describe(arrival: Arrival): Promise<ArrivalCard>;
  onChange(what: TradeKind | "arrivals"): void;
  onSaveChanged(game: GameId): void;
};

type Kind = {
  steps: { parts: Part[]; replace(game: GameId): Promise<void> };
  sync(): Promise<unknown>;
  reach: AccessFor;
};

export type TradeDesk = ReturnType<typeof openTradeDesk>;

/** The three kinds of trade and their arrivals, joined up. Nothing is read before it is asked for. */
export function openTradeDesk(options: DeskOptions) {
  const { dataFolder, access, log, ask, receiverFor, saveNow, slotInUse, onChange, onSaveChanged } = options;

  const writer = new JournalWriter();
  const replacing = new Set<GameId>();

  const isClaimed = ({ game, identity }: Claim, but?: Part): boolean =>
    Object.values(kinds)
      .flatMap(({ steps }) => steps.parts)
      .filter((part) => part.game === game && part !== but)
      .some((part) => claimsOf(part).some((claim) => samePokemon(claim, identity)));

  /** One whose save is gone for good goes on with the save that there is. */
  function elsewhere({ game, slot, saveTrainer }: SaveSlot): string | null {
    if (slot === undefined) return null;
    // A new game may have been saved in its place.
    const isAnother =
      saveTrainer !== undefined && (options.trainerIn(game, slot) ?? saveTrainer) !== saveTrainer;
    const isThere = options.hasSave(game, slot) && !isAnother;
    if (isThere ? slot === slotInUse(game) : !options.canBeRestored(game, slot)) return null;
    const then = isThere ? "played again" : "restored";
    return `This trade began with ${shortGameName(game)}'s save ${slot}: it goes on once that save is ${then}.`;
  }

  /** Does what no trade may see half done: an operation keeps the card that it began with. */
  const alone = <T>(work: () => Promise<T>): Promise<T> =>
    shadowtrade.queue.run(() => online.queue.run(() => local.queue.run(work)));

  /**
   * Has another save played in this one's place, or with `replaced` written over it, once no trade has a change of this
   * one in doubt. One that can't be read settles nothing, and may be restored.
   */
  async function settle<T>(game: GameId, replaced: boolean, change: () => Promise<T>): Promise<T> {
    const unsettled = () =>
      Object.values(kinds).filter(
        ({ steps, reach }) =>
          steps.parts.some((part) => part.game === game && part.doubt && !elsewhere(part)) &&
          attempt(() => reach(game).read()),
      );
    if (replaced) replacing.add(game);
    try {
      await Promise.allSettled(unsettled().map(({ sync }) => sync()));
      return await alone(async () => {
        if (unsettled().length) {
          throw refused(
            "A trade hasn't finished with this save yet. The Pokémon page says what it waits for.",
          );
        }
        if (replaced) for (const { steps } of Object.values(kinds)) await steps.replace(game);
        return change();
      });
    } finally {
      replacing.delete(game);
    }
  }

  async function shown(arrival: Arrival, result: CommandDone): Promise<void> {
    const { kind, tradeId, game } = arrival;
    log(`Trades: the game showed ${whoIs(arrival)}${result.evolved ? ", which evolved" : ""}.`);
    if (tradeId && kind === "trade") await online.steps.arrived(tradeId, result);
    if (tradeId && kind === "local") await local.steps.arrived(tradeId, result);
    onSaveChanged(game);
  }

  const arrivals: Arrivals = new Arrivals({
    folder: join(dataFolder, "arrivals"),
    writer,
    log,
    onChange: () => onChange("arrivals"),
    describe: options.describe,
    onDone: shown,
    // The trainer is compared with the running game's, which is nearer than the card.
    elsewhere: ({ game, slot }) => elsewhere({ game, slot }),
    onRestored: ({ game }) => onSaveChanged(game),
    isClaimed,
    isInDoubt: (game) =>
      Object.values(kinds).some(({ steps }) => steps.parts.some((part) => part.doubt && part.game === game)),
  });

  const around = (kind: TradeKind) => ({
    folder: join(dataFolder, kind),
    writer,
    onChange: () => onChange(kind),
    accessFor: access[kind],
    log,
    receiverFor,
    arrivals,
    isClaimed,
    slotInUse,
    elsewhere,
    isBeingReplaced: (game: GameId) => replacing.has(game),
  });
  const shadowtrade: Shadowtrade = new Shadowtrade({ ...around("shadowtrade"), ask });
  const local: LocalTrades = new LocalTrades(around("local-trades"));
  const online: OnlineTrades = new OnlineTrades({
    ...around("online-trades"),
    ask,
    name: (game) => saveNow(game)?.trainer || "Trainer",
    launcher: options.launcher,
  });
  const kinds: Record<TradeKind, Kind> = {
    shadowtrade: { steps: shadowtrade, sync: () => shadowtrade.sync(), reach: access.shadowtrade },
    "online-trades": { steps: online.steps, sync: () => online.sync(), reach: access["online-trades"] },
    "local-trades": { steps: local.steps, sync: () => local.sync(), reach: access["local-trades"] },
  };
  /** Where the first journal that couldn't be read is kept. */
  const unreadFile = (): string | null =>
    [shadowtrade, online.steps, local.steps, arrivals].find((one) => one.unreadFile)?.unreadFile ?? null;
  return { shadowtrade, online, local, kinds, arrivals, isClaimed, settle, writer, unreadFile };
}
