import { type AnyRecord, listOf, recordOf, textOf } from "../../../src/rules/values.ts";
import { type GameId, isGameId } from "../../../src/settings/games.ts";
import { POKEMON_SIZE } from "../../saves/pokemon.ts";
import type { Frame, Reply } from "./frame.ts";

/** Shadowtrade's pools: two Shadow Pokémon are swapped as soon as each one's save can take the other. */

type PoolPokemon = { data: string; record?: string };
export type Offering = { game: GameId; from: string; pokemon: PoolPokemon };

type Takes = {
  accepts: readonly unknown[];
  later: boolean;
  gen6: boolean;
  gen7: boolean;
  crossplay: boolean;
};
type Trade = Offering & { key: string; tradeId: string; takes: Takes; cancelled?: true; got?: Offering };

const AT = {
  colosseum: { rnd: 0x04, trainer: 0x14, nickname: 0x2e, level: 0x60, shadowId: 0xd8 },
  xd: { rnd: 0x28, trainer: 0x24, nickname: 0x4e, level: 0x11, shadowId: 0xba },
};

function factsOf({ game, pokemon }: Omit<Offering, "from">) {
  const bytes = Buffer.from(pokemon.data, "base64");
  const at = AT[game];
  const rnd = bytes.readUInt32BE(at.rnd);
  const mixed = rnd ^ bytes.readUInt32BE(at.trainer);
  const name = Buffer.from(bytes.subarray(at.nickname, at.nickname + 20)).swap16();
  return {
    rnd,
    species: bytes.readUInt16BE(0),
    storyId: bytes.readUInt16BE(at.shadowId),
    level: bytes[at.level],
    nickname: name.toString("utf16le").split("\0")[0],
    shiny: ((mixed ^ (mixed >>> 16)) & 0xffff) < 8,
  };
}

function wants({ game, takes }: Trade, other: Offering): boolean {
  const { species, storyId } = factsOf(other);
  const common = species - (other.game === "xd" && species > 414 ? 2 : 0);
  const generationFits = common < 413 || takes[common < 520 ? "later" : common < 792 ? "gen6" : "gen7"];
  const placeFits =
    other.game === game ? takes.accepts.includes(storyId) : takes.crossplay && takes.accepts.length > 0;
  return generationFits && placeFits;
}

function shown({ tradeId, cancelled, got, pokemon }: Trade) {
  if (cancelled) return { tradeId, status: "cancelled", returned: { pokemon } };
  if (!got) return { tradeId, status: "waiting" };
  return {
    tradeId,
    status: "received",
    received: { ...factsOf(got), game: got.game, from: got.from, pokemon: got.pokemon },
  };
}

const refusal = (status: number, error: string): Reply => ({ status, body: { error } });

/** `stock` gives what other players have left in the pool for a game's trade. */
export function serveShadowtrade(frame: Frame, stock?: (game: GameId) => Offering) {
  const trades = new Map<string, Trade>();
  /** Called off before they came: an offer that was only slow must not enter the pool after all. */
  const calledOff = new Set<unknown>();
  const pool = {
    trades,
    /** Without the stock a trade waits for another launcher's. */
    stocked: stock !== undefined,
  };

  const isOpen = (trade: Trade): boolean => !trade.got && !trade.cancelled;

  function match(trade: Trade): void {
    if (!isOpen(trade)) return;
    const other = [...trades.values()].find(
      (one) => isOpen(one) && one.key !== trade.key && wants(trade, one) && wants(one, trade),
    );
    if (other) other.got = trade;
    const found = other ?? (pool.stocked ? stock?.(trade.game) : undefined);
    if (found && wants(trade, found)) trade.got = found;
  }

  function own({ key, tradeId }: AnyRecord): Trade | undefined {
    const trade = trades.get(textOf(tradeId));
    return trade?.key === key ? trade : undefined;
  }

  frame.post(/^\/v1\/shadowtrade\/offer$/, ({ body }) => {
    const { pool: game, later, gen6, gen7, crossplay } = body;
    const [key, tradeId] = [textOf(body.key), textOf(body.tradeId)];
    const { data, record } = recordOf(body.pokemon);
    if (!isGameId(game) || Buffer.from(textOf(data), "base64").length !== POKEMON_SIZE[game]) {
      return refusal(400, "That isn't a Pokemon of this pool.");
    }
    if (!key || trades.has(tradeId) || calledOff.has(tradeId))
      return refusal(409, "That trade was made before.");
    const flags = { later: !!later, gen6: !!gen6, gen7: !!gen7, crossplay: !!crossplay };
    const trade: Trade = {
      ...{ key, tradeId, game, from: textOf(body.trainerName) },
      pokemon: { data: textOf(data), record: textOf(record) || undefined },
      takes: { accepts: listOf(body.accepts), ...flags },
    };
    trades.set(tradeId, trade);
    match(trade);
    return { body: { trade: shown(trade) } };
  });

  frame.post(/^\/v1\/shadowtrade\/status$/, ({ body }) => {
    const mine = [...trades.values()].filter(({ key }) => key === body.key);
    for (const trade of mine) {
      const accepts = recordOf(body.accepts)[trade.game];
      if (accepts) trade.takes.accepts = listOf(accepts);
      for (const flag of ["later", "gen6", "gen7"] as const)
        trade.takes[flag] = !!recordOf(body[flag])[trade.game];
      match(trade);
    }
    return { body: { trades: mine.map(shown) } };
  });

  frame.post(/^\/v1\/shadowtrade\/cancel$/, ({ body }) => {
    const trade = own(body);
    calledOff.add(body.tradeId);
    if (!trade) return refusal(404, "No such trade.");
    if (!trade.got) trade.cancelled = true;
    return { body: { trade: shown(trade) } };
  });

  frame.post(/^\/v1\/shadowtrade\/ack$/, ({ body }) => {
    const trade = own(body);
    if (!trade) return refusal(404, "No such trade.");
    if (isOpen(trade)) return refusal(409, "That trade is still waiting.");
    trades.delete(trade.tradeId);
    return { body: { ok: true } };
  });

  return pool;
}
