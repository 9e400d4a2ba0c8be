import type { GameId } from "../../settings/games.ts";
import { editCard, newestCopy } from "../model/card.ts";
import { giveTo, putInto, takeFrom } from "../model/changes.ts";
import type { SaveContext } from "../model/context.ts";
import { holds } from "../model/places.ts";
import { modelOf } from "../model/read-model.ts";
import { type CommandResult, failed, poolFor, type SaveAccess } from "./save-access.ts";

type TradeBackup = "before-shadowtrade" | "before-trade";

type CardOptions = {
  game: GameId;
  saveDir: string;
  /** Called under the card's lock before each change that is written; its failure is the change's. */
  backup?: (reason: TradeBackup) => unknown;
};

/** A save reached on its card. Every change fails while its game runs. */
export function cardAccess({ game, saveDir, backup }: CardOptions): SaveAccess {
  async function change(
    reason: TradeBackup,
    work: (ctx: SaveContext) => CommandResult,
  ): Promise<CommandResult> {
    let newest: CommandResult | undefined;
    const onEveryCopy = (ctx: SaveContext) => {
      const result = work(ctx);
      newest ??= result;
      return result.ok && !result.already ? result : null;
    };
    await editCard(saveDir, game, onEveryCopy, { beforeWrite: () => backup?.(reason) });
    return newest!;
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
    give: (data, record) => change("before-shadowtrade", (ctx) => giveTo(ctx, data, record)),
    restore: (data) => change("before-shadowtrade", (ctx) => putInto(ctx, data)),
    tradeTake: (identity, place) => change("before-trade", (ctx) => takeFrom(ctx, identity, place)),
    tradeGive: (data) => change("before-trade", (ctx) => putInto(ctx, data)),
    // A trade evolution waits for the game's own scene.
    evolve: async () => failed("later"),
  };
}
