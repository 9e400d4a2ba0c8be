import { afterAll, beforeAll, onTestFinished, vi } from "vitest";
import type { SaveAccess } from "../../src/saves/access/save-access.ts";
import { pokemonAt } from "../../src/saves/model/save-model.ts";
import type { PokemonPlace } from "../../src/saves/pokemon/identity.ts";
import { type RoomServer, startRoomServer } from "../servers/room-server.ts";
import { eventually } from "../test-time.ts";
import { countedPlayer } from "./counted-players.ts";
import { type TradingPlayer, tradingPlayer } from "./trading-player.ts";

/** What the tests of the trades share. */

export const inBox = (slot: number): PokemonPlace => ({ area: "box", box: 0, slot });
export const boxed = (access: SaveAccess, slot = 0) => pokemonAt(access.read()!.model, inBox(slot))!;

/** A room server for as long as a file's tests run. */
export function withRoomServer(): () => RoomServer {
  let server: RoomServer;
  beforeAll(async () => {
    server = await startRoomServer();
    vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
  });
  afterAll(() => server.close());
  return () => server;
}

/** For the length of one test. */
export function playerWith(...saves: Parameters<typeof tradingPlayer>): TradingPlayer {
  const player = tradingPlayer(...saves);
  onTestFinished(player.remove);
  return player;
}

/** Whose Pokémon can all be counted, before and after. */
export function twoPlayers(): [TradingPlayer, TradingPlayer] {
  const players: [TradingPlayer, TradingPlayer] = [countedPlayer(0), countedPlayer(1)];
  for (const player of players) onTestFinished(player.remove);
  return players;
}

/** Tells the running game, and waits until it has done all of it. */
export async function told(player: TradingPlayer, ...lines: string[]): Promise<void> {
  const mark = `done ${Math.random()}`;
  player.place.tell(...lines, "wait 10", `say ${mark}`);
  await eventually(() => {
    if (!player.story.output().includes(mark)) throw new Error("The game hasn't got there.");
  });
}
