import type { Frame } from "./frame.ts";
import { serveShadowtrade } from "./shadowtrade-pool.ts";
import { TradeRoom } from "./trade-room.ts";
import { CORVIN, JUNIPER, seatTrader, shadowStock } from "./traders.ts";

/** Where Juniper waits to trade. */
export const RIVAL_TRADE_CODE = "TRD001";
const VISIT_AFTER = 8000;

/** The room server's trade rooms and its Shadowtrade pool; with `rivals`, somebody to trade with in both. */
export function serveTrades(frame: Frame, rivals: boolean) {
  const rooms = new Map<string, TradeRoom>();
  const service = {
    rooms,
    pool: serveShadowtrade(frame, rivals ? shadowStock() : undefined),
    /** Whether Corvin joins a room whose host has waited alone for some seconds. */
    visits: rivals,
  };

  function open(code: string): TradeRoom {
    const room = new TradeRoom(frame, code);
    rooms.set(code, room);
    return room;
  }

  frame.socket(/^\/v1\/trades\/new$/, (peer, { query }) => {
    const code = query.get("code");
    if (code !== null) {
      const known = rooms.get(code);
      return known ? known.admit(peer, query.get("key") ?? "") : peer.close(4404);
    }
    const room = open(frame.newCode());
    room.admit(peer, null);
    frame.later(VISIT_AFTER, () => {
      if (service.visits && room.seats.length === 1) seatTrader(frame, room, CORVIN);
    });
  });

  frame.socket(
    /^\/v1\/trades\/(\w{6})\/join$/,
    (peer, { parts: [code = ""], query }) => rooms.get(code)?.admit(peer, query.get("key")),
    ({ parts: [code = ""], query }) => {
      const room = rooms.get(code);
      return room !== undefined && (query.has("key") || (!room.closed && room.seats.length < 2));
    },
  );

  frame.post(
    /^\/v1\/trades\/(\w{6})\/(deposit|status|abort|ack)$/,
    ({ parts: [code = "", action = ""], body }) => {
      return rooms.get(code)?.answer(action, body) ?? { status: 404, body: { error: "No such trade." } };
    },
  );

  if (rivals) seatTrader(frame, open(RIVAL_TRADE_CODE), JUNIPER);
  return service;
}
