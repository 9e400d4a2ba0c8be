import { s32, u32 } from "../../src/formats/bytes.ts";
import { loadShadowStory } from "../../src/generations/data-files.ts";
import { FIRST_PACK_ROW, isPackSpecies } from "../../src/generations/numbering.ts";
import { COLOSSEUM, XD } from "../../src/saves/layouts.ts";
import { newestCopy } from "../../src/saves/model/card.ts";
import type { SaveContext } from "../../src/saves/model/context.ts";
import { findPokemon } from "../../src/saves/model/places.ts";
import { modelOf } from "../../src/saves/model/read-model.ts";
import { everyPokemon, type ModelPokemon } from "../../src/saves/model/save-model.ts";
import { xdRecord } from "../../src/saves/model/shadows.ts";
import { type GameId, ids } from "../../src/settings/games.ts";
import type { SaveContent } from "../saves/saves.ts";
import type { RoomServer } from "../servers/room-server.ts";
import { type TradingPlayer, tradingPlayer } from "./trading-player.ts";

/** Players whose Pokémon are counted before and after their trades. */

const KADABRA = 64;

/** Every Pokémon has a personality of its own, by which it is counted whatever it becomes. */
function saveOf(player: number, game: GameId): SaveContent {
  let rnd = 1000 * (player + 1) + (game === "xd" ? 100 : 0);
  const one = (species: number, more = {}) => ({ species, level: 30, rnd: rnd++, ...more });
  /** With a heart of its own, by which its record is told from others. */
  const shadow = (id: number, received = false) => {
    const heart = (2 * player + (received ? 1 : 0) + (game === "xd" ? 5 : 1)) / 10;
    return one(150 + id, { shadow: { id, received, heart, full: fullHeart(game, id) } });
  };
  return {
    trainerId: rnd,
    party: [one(25), one(KADABRA), shadow(2)],
    boxes: { 0: [one(KADABRA), shadow(3, true)], 1: [one(FIRST_PACK_ROW + player)] },
  };
}

const fullHeart = (game: GameId, storyId: number): number =>
  loadShadowStory()[game][storyId]?.gauge ?? Number.NaN;

/** How closed its heart is, in tenths; no number where its record isn't its own. */
function heartOf(ctx: SaveContext, pokemon: ModelPokemon): number {
  const { game } = ctx;
  const record = xdRecord(ctx, pokemon.shadowId);
  const isOwn = game === "colosseum" || (record && u32(record, XD.record.rnd) === pokemon.rnd);
  const gauge = record
    ? s32(record, XD.record.heartGauge)
    : s32(findPokemon(ctx, pokemon, pokemon)!.bytes, COLOSSEUM.at.heartGauge);
  return isOwn ? Math.round((10 * gauge) / fullHeart(game, pokemon.storyId)) : Number.NaN;
}

function counted(ctx: SaveContext, pokemon: ModelPokemon): string {
  const { rnd, species, shadow } = pokemon;
  if (shadow) return `${rnd}, its heart ${heartOf(ctx, pokemon)}`;
  return isPackSpecies(species) ? `${rnd}, a pack's ${species}` : `${rnd}`;
}

export const countedPlayer = (player: number): TradingPlayer =>
  tradingPlayer({ colosseum: saveOf(player, "colosseum"), xd: saveOf(player, "xd") });

/** The newest first, so that what has just come is traded on. */
export function candidate(player: TradingPlayer, game: GameId, shadow: boolean, index: number) {
  const model = player.access(game)?.read()?.model;
  const all = model ? everyPokemon(model).filter((one) => one.shadow === shadow) : [];
  const found = all.toSorted(
    (a, b) => Number(a.area === "box") - Number(b.area === "box") || b.slot - a.slot,
  );
  if (!found.length) throw new Error("Nothing to trade.");
  return found[index % found.length]!;
}

export const unfinished = ({ desk }: TradingPlayer) => [
  ...desk.shadowtrade.entries,
  ...desk.online.steps.entries,
  ...desk.local.entries,
];

/** Starts every launcher again, and lets all trades end one way or the other. */
export async function settle(players: TradingPlayer[], server: RoomServer): Promise<void> {
  for (const player of players) {
    await player.quit();
    player.restart();
  }
  for (const room of server.trades.rooms.values()) room.expire();
  for (let round = 0; round < 3 && players.some((one) => unfinished(one).length); round++)
    for (const player of players) await player.syncAll();
  // What is still in the pool must be able to come home.
  for (const { desk } of players) {
    for (const { tradeId } of [...desk.shadowtrade.entries]) await desk.shadowtrade.cancel(tradeId);
  }
}

/** An arrival that outlived its Pokémon would now put it in a second time. */
export async function showAllArrivals(players: TradingPlayer[]): Promise<void> {
  for (const player of players) {
    for (const game of ids().filter((id) => player.desk.arrivals.pending(id).length)) {
      await player.play(game);
      player.place.tell("next-command");
      await player.showArrivals();
      await player.quit();
    }
  }
}

/** Lets all trades end and shows what came by them: gives the trades that didn't, and the census after. */
export async function allEnded(players: TradingPlayer[], server: RoomServer) {
  await settle(players, server);
  await showAllArrivals(players);
  return [players.flatMap(unfinished), census(players)];
}

/** Every Pokémon on the players' cards, as a trade may not change it. */
export const census = (players: TradingPlayer[], slot?: number): string[] =>
  players
    .flatMap((player) =>
      ids().flatMap((game) => {
        const { ctx, count } = newestCopy(player.card(game, slot), game)!;
        return everyPokemon(modelOf(ctx, count, "card")).map((pokemon) => counted(ctx, pokemon));
      }),
    )
    .sort();
