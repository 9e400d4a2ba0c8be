/*
 * Splits a trade into two steps, so that a test can step in between them. Awaiting a `Trade` does
 * what must come first, such as the other player's offer or a shared room, and the function it
 * gives then makes the remaining moves from the side of `own`.
 */
import { expect } from "vitest";
import { ids } from "../../src/settings/games.ts";
import { eventually } from "../test-time.ts";
import { candidate } from "./counted-players.ts";
import type { TradingPlayer } from "./trading-player.ts";

/** Gets a trade ready, and gives what makes it. */
export type Trade = (own: TradingPlayer, other: TradingPlayer) => Promise<() => Promise<unknown>>;

const sendShadow = (player: TradingPlayer) =>
  player.desk.shadowtrade.offer(player.access("xd")!, candidate(player, "xd", true, 0));

const online =
  (calledOff: boolean): Trade =>
  async (own, other) => {
    const room = ({ desk }: TradingPlayer) => desk.online.view().room;
    await own.desk.online.open("xd", null);
    // The room's code exists only once `own` has opened it, so the two can't open at the same
    // time.
    await other.desk.online.open("xd", room(own)!.code);
    for (const one of [own, other]) one.desk.online.offer(candidate(one, "xd", false, 0));
    await eventually(() => expect([own, other].map((one) => room(one)?.canReady)).toEqual([true, true]));
    other.desk.online.ready();
    await eventually(() => expect(room(own)?.peer?.ready).toBe(true));
    // This runs before the save is asked for the change, so throwing here leaves the other
    // player's save untouched by `tradeTake`.
    other.onCommand = (name) => {
      if (calledOff && name === "tradeTake") throw new Error("The disk is full.");
    };
    return async () => {
      const before = own.desk.online.view().history[0]?.tradeId;
      own.desk.online.ready();
      await eventually(() => {
        // A launcher that was cut gets no new history entry to wait for, so the check then passes
        // at once.
        if (own.alive) expect(own.desk.online.view().history[0]?.tradeId).not.toBe(before);
      });
    };
  };

/** Each kind of trade, between two counted players. */
export const TRADES: Record<string, Trade> = {
  Shadowtrade: async (own, other) => {
    await sendShadow(other);
    return () => sendShadow(own);
  },
  "Shadowtrade, taken back": async (own) => async () => {
    const { trades } = await sendShadow(own);
    await own.desk.shadowtrade.cancel(trades[0]!.tradeId);
  },
  online: online(false),
  "online, called off": online(true),
  "between the player's games": async (own) => {
    own.desk.local.open();
    for (const game of ids()) own.desk.local.pick(game, candidate(own, game, false, 0));
    return () => own.desk.local.trade();
  },
};
