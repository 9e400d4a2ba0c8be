/*
 * Carries out changes on the card's own files. Single changes go through `change` and a batch
 * through `tradeGiveAll`; both hand `editCard` a callback that works on one copy of the save at a
 * time, and both answer with what happened on the newest copy, which therefore has to come first.
 * `read` and `has` look at the newest copy alone.
 */
import type { GameId } from "../../settings/games.ts";
import { editCard, newestCopy } from "../model/card.ts";
import { giveTo, putAllInto, putInto, takeFrom } from "../model/changes.ts";
import type { SaveContext } from "../model/context.ts";
import { holds } from "../model/places.ts";
import { modelOf } from "../model/read-model.ts";
import { type CommandResult, poolFor, type SaveAccess } from "./save-access.ts";

type TradeBackup = "before-shadowtrade" | "before-trade";

type CardOptions = {
  game: GameId;
  saveDir: string;
  /** Called under the card's lock before each change that is written; its failure is the change's. */
  backup?: (reason: TradeBackup) => unknown;
};

const changedIt = (result: CommandResult): boolean => result.ok && !result.already;

/** A save reached on its card. Every change fails while its game runs. */
export function cardAccess({ game, saveDir, backup }: CardOptions): SaveAccess {
  async function change(
    reason: TradeBackup,
    work: (ctx: SaveContext) => CommandResult,
  ): Promise<CommandResult> {
    let newest: CommandResult | undefined;
    const onEveryCopy = (ctx: SaveContext) => {
      const result = work(ctx);
      // The first copy to get here sets the answer and `??=` keeps it, so an older copy that lacks
      // the Pokémon can't turn a success into a failure.
      newest ??= result;
      // Null for a copy that refused or was already as asked, so that it brings on neither a write
      // nor a backup.
      return changedIt(result) ? result : null;
    };
    await editCard(saveDir, game, onEveryCopy, { backUp: backup && (() => backup(reason)) });
    return newest!;
  }

  async function tradeGiveAll(pokemon: readonly Uint8Array[]): Promise<CommandResult[]> {
    let results: CommandResult[] | undefined;
    let taken: Uint8Array[] = [];
    function onEveryCopy(ctx: SaveContext): CommandResult[] | null {
      // The older copies get only those that the newest took.
      if (results) return putAllInto(ctx, taken);
      results = putAllInto(ctx, pokemon);
      // Results stand in the order of `pokemon`, so the index leads back to the bytes: with A new,
      // B already there and C refused, `taken` is [A], and older copies are offered neither B nor
      // C.
      taken = results.flatMap((result, index) => (changedIt(result) ? [pokemon[index]!] : []));
      return taken.length ? results : null;
    }
    await editCard(saveDir, game, onEveryCopy, { backUp: backup && (() => backup("before-trade")) });
    return results!;
  }

  return {
    game,
    mode: "card",
    pool: poolFor(game),
    read() {
      const newest = newestCopy(saveDir, game);
      return newest && { model: modelOf(newest.ctx, newest.count, "card"), ctx: newest.ctx };
    },
    has(identity) {
      const newest = newestCopy(saveDir, game);
      // "No" would tell a trade that its Pokémon has left.
      if (!newest) throw new Error("There is no save to change yet.");
      return holds(newest.ctx, identity);
    },
    take: (identity, place) => change("before-shadowtrade", (ctx) => takeFrom(ctx, identity, place)),
    give: (data, record, place) => change("before-shadowtrade", (ctx) => giveTo(ctx, data, record, place)),
    restore: (data, place) => change("before-shadowtrade", (ctx) => putInto(ctx, data, place)),
    tradeTake: (identity, place) => change("before-trade", (ctx) => takeFrom(ctx, identity, place)),
    tradeGive: (data, place) => change("before-trade", (ctx) => putInto(ctx, data, place)),
    tradeGiveAll,
  };
}
