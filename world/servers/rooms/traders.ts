import { randomInt } from "node:crypto";
import { type AnyRecord, recordOf } from "../../../src/rules/values.ts";
import type { GameId } from "../../../src/settings/games.ts";
import { speciesOf } from "../../creatures/facts/facts.ts";
import { type SavedPokemon, savedPokemon, xdShadowRecord } from "../../saves/pokemon.ts";
import type { Frame, Peer } from "./frame.ts";
import type { Offering } from "./shadowtrade-pool.ts";
import type { TradeRoom } from "./trade-room.ts";

/** Players who are always there, so that one person alone can trade. */

type Trader = {
  name: string;
  id: number;
  game: GameId;
  wares: [national: number, level: number, item?: number][];
};

export const JUNIPER: Trader = {
  name: "JUNIPER",
  id: 0x51c3_2a70,
  game: "colosseum",
  wares: [
    [75, 33],
    [123, 35, 199],
    [133, 25],
    [117, 38, 201],
    [359, 40],
  ],
};
export const CORVIN: Trader = {
  name: "CORVIN",
  id: 0x0e77_b419,
  game: "xd",
  wares: [
    [93, 32],
    [61, 34, 187],
    [147, 28],
    [374, 30],
  ],
};

/** The stories' own: Shadow id, National number, level, full heart gauge. */
const SHADOWS: Record<GameId, [id: number, national: number, level: number, full: number][]> = {
  colosseum: [
    [4, 159, 30, 3000],
    [38, 227, 47, 13000],
    [41, 229, 48, 7000],
    [34, 243, 40, 13000],
  ],
  xd: [
    [62, 121, 41, 7500],
    [65, 143, 43, 9000],
    [80, 149, 55, 9000],
    [55, 78, 40, 6000],
  ],
};

const THINKS = 400;

const base64 = (bytes: Uint8Array): string => Buffer.from(bytes).toString("base64");

/** Never the same one twice: a save counts one that it has already as given. */
const caughtBy = ({ name, id }: Trader, national: number, level: number): SavedPokemon => ({
  species: speciesOf(national).id,
  level,
  otName: name,
  otId: id,
  rnd: randomInt(2 ** 32),
});

/** The pool's stock: one of the trade's own game, then one of the other, in turns. */
export function shadowStock(): (game: GameId) => Offering {
  let given = 0;
  return (own) => {
    const trader = (own === "xd") === (given % 2 === 0) ? CORVIN : JUNIPER;
    const { game, name } = trader;
    const [id, national, level, full] = SHADOWS[game][Math.floor(given++ / 2) % SHADOWS[game].length]!;
    const one = { ...caughtBy(trader, national, level), friendship: 0, shadow: { id, full, heart: 0.7 } };
    const record = game === "xd" ? base64(xdShadowRecord(one)) : undefined;
    return { game, from: name, pokemon: { data: base64(savedPokemon(game, one)), record } };
  };
}

/** Takes a seat, offers one Pokémon after another, accepts anything, and is ready whenever the player is. */
export function seatTrader(frame: Frame, room: TradeRoom, trader: Trader): void {
  const { name, game, wares } = trader;
  let key: unknown;
  let traded = 0;
  let judged: unknown;
  let thinking = (): void => {};
  const say = (message: AnyRecord) => peer.onMessage?.(message);

  function act(state: AnyRecord): void {
    const [you, other, trade] = [recordOf(state.you), recordOf(state.peer), recordOf(state.trade)];
    const [mine, theirs] = [recordOf(you.offer), recordOf(other.offer)];
    const { tradeId, stage, deposited } = trade;
    if (stage === "committed" && !recordOf(deposited).you)
      room.answer("deposit", { key, tradeId, pokemon: mine });
    else if (stage === "released" || stage === "returned") room.answer("ack", { key, tradeId });
    else if (tradeId || !other.here) return;
    else if (!mine.hash) {
      const [national, level, item = 0] = wares[traded++ % wares.length]!;
      const data = base64(savedPokemon(game, { ...caughtBy(trader, national, level), item }));
      say({ type: "offer", pokemon: { game, data } });
    } else if (theirs.hash && theirs.hash !== judged) {
      judged = theirs.hash;
      say({ type: "verdict", hash: judged, ok: true });
    } else if (other.ready && !you.ready) say({ type: "ready", mine: mine.hash, theirs: theirs.hash });
  }

  const peer: Peer = {
    send(sent) {
      const message = recordOf(sent);
      if (message.type === "room") key = message.key;
      if (message.type !== "state") return;
      thinking();
      thinking = frame.later(THINKS, () => act(message));
    },
    sendBytes() {},
    close() {},
  };
  room.admit(peer, null);
  say({ type: "hello", name, game });
}
