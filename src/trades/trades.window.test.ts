/*
 * Runs the launcher in a world of its own and drives all three kinds of trade through the page's
 * `teko` bridge. The helper `opened` builds that world and returns functions that ask the
 * launcher, read the card files and play whole trades. What the launcher answers is then compared
 * with what the cards hold. The tests cover trades on the card alone, trades through a running
 * game with a link that drops, and trades that wait, are cancelled or block the start of the game.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { RIVAL_TRADE_CODE } from "../../world/servers/rooms/trades.ts";
import type { Teko } from "../page/bridge.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { readCard } from "../saves/model/card.ts";
import { everyPokemon, pokemonAt } from "../saves/model/save-model.ts";
import { type GameId, ids } from "../settings/games.ts";
import { otherGame } from "./local/entry.ts";

const box = (box: number, slot: number) => ({ area: "box" as const, box, slot });
/**
 * These lie in box 1, while `boxed` reads box 0, so the offers to the pool don't use up the
 * Pokémon of the other trades.
 */
const [KADABRA, MACHOKE, HAUNTER] = [box(1, 0), box(1, 1), box(1, 2)];

type Call =
  "onlineTrade" | "localTrade" | "shadowtradeOffer" | "shadowtradeSync" | "shadowtradeCancel" | "state";

async function opened(game: GameId) {
  const folder = mkdtempSync(join(tmpdir(), "trades-"));
  // Finish hooks run in reverse order: the launcher closes first, then the world, and the folder
  // goes last, when neither needs it.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game });
  onTestFinished(world.close);
  const { page, close } = await openLauncher(world);
  onTestFinished(close);
  await page.getByText("Ready to play", { exact: true }).filter({ visible: true }).first().waitFor();
  // The call travels as source text with its arguments as JSON, so only values that survive JSON
  // can be given.
  const ask = <Name extends Call>(name: Name, ...given: Parameters<Teko[Name]>) =>
    page.evaluate<Awaited<ReturnType<Teko[Name]>>>(`teko.${name}(...${JSON.stringify(given)})`);
  // Reads the card file anew at each call, so it shows what was written and not what the launcher
  // says of it.
  const saved = (of: GameId) => everyPokemon(readCard(world.cards[of], of)!);
  const boxed = (slot: number) => pokemonAt(readCard(world.cards[game], game)!, box(0, slot))!;
  // The logs come as one JSON string, in which quotes and line breaks are escaped; a text to look
  // for should hold neither.
  const log = () => page.evaluate<string>("teko.state().then((state) => JSON.stringify(state.logs))");

  async function play(): Promise<void> {
    // `void` keeps evaluate from waiting for the launch's promise. The poll below tells when the
    // launcher reads from the running game.
    await page.evaluate("void teko.launchGame()");
    await expect.poll(async () => (await ask("localTrade", "view")).saves[game].source).toBe("live");
  }

  /** Gives Juniper a Pokémon for the one she offers. */
  async function tradeWithRival(place: typeof KADABRA): Promise<void> {
    const room = async () => (await ask("onlineTrade", "view")).room;
    await ask("onlineTrade", "open", RIVAL_TRADE_CODE.toLowerCase());
    // An update's restart waits for the room.
    expect((await ask("state")).inTradeRoom).toBe(true);
    await ask("onlineTrade", "offer", place);
    // The rival's side moves in its own time, so readiness and outcome are polled and not taken
    // from the replies.
    await expect.poll(async () => (await room())?.canReady).toBe(true);
    await ask("onlineTrade", "ready");
    await expect.poll(async () => (await room())?.last?.outcome).toBe("traded");
    // A finished trade doesn't end the room, and a local trade is refused until it is left.
    // Leaving must therefore come before tradeBetweenGames.
    await expect(ask("localTrade", "open")).rejects.toThrow("Leave the trade room first.");
    await ask("onlineTrade", "leave");
  }

  async function tradeBetweenGames() {
    await ask("localTrade", "open");
    await ask("localTrade", "pick", { game, place: MACHOKE });
    expect((await ask("localTrade", "pick", { game: otherGame(game), place: HAUNTER })).canTrade).toBe(true);
    return ask("localTrade", "trade");
  }

  return { world, page, ask, saved, boxed, log, play, tradeWithRival, tradeBetweenGames };
}

test.each(ids())(
  "%s trades in all three ways on its card, and the game then shows what came",
  async (game) => {
    const { world, page, ask, saved, boxed, log, play, tradeWithRival, tradeBetweenGames } =
      await opened(game);
    // Taken before the first trade, as what came is later found by its absence from this list.
    const before = saved(game);
    await page.evaluate(
      `pushed = new Set(); for (const name of ["Shadowtrade", "OnlineTrades", "LocalTrades", "PokemonChanged"]) teko["on" + name](() => pushed.add(name))`,
    );

    // The pool's stock gives one of this game, then one of the other.
    await ask("shadowtradeOffer", boxed(0));
    const { trades, history } = await ask("shadowtradeOffer", boxed(1));
    // The history has the newest trade first, so the second offer's Pokémon, from the other game,
    // leads. No open trades means that both offers were met at once.
    expect([trades, history.map(({ crossed }) => crossed)]).toEqual([[], [otherGame(game), null]]);
    await tradeWithRival(KADABRA);
    // Sorted, so that it doesn't matter which game's side comes first.
    expect((await tradeBetweenGames()).last?.sides.map(({ evolvesInto }) => evolvesInto).sort()).toEqual([
      68, 94,
    ]);

    // Four trades each take one and give one: four new keys, but as many Pokémon as before. The
    // two from the pool are shadow Pokémon and come first in the card's order.
    const came = saved(game).filter(({ key }) => !before.some((one) => one.key === key));
    expect(saved(game)).toHaveLength(before.length);
    expect(came.map(({ shadow }) => shadow)).toEqual([true, true, false, false]);
    // A set counts a name once however often its event fires, so 4 means that each of the four
    // events came at least once.
    expect(await page.evaluate("pushed.size")).toBe(4);
    // The backup list may hold older ones, so only those made since this test process began are
    // counted.
    const backups = listBackups(join(world.home, "Teko Launcher Backups"));
    expect(
      backups.filter(({ createdAt }) => Date.parse(createdAt) >= performance.timeOrigin).length,
    ).toBeGreaterThanOrEqual(10);

    await play();
    await expect
      .poll(async () => (await ask("localTrade", "view")).history[0]?.sides.some(({ evolved }) => evolved))
      .toBe(true);
    expect((await ask("onlineTrade", "view")).history).toMatchObject([
      { from: "JUNIPER", evolved: true, shown: true },
    ]);
    // Matched by rnd, which stays the same when a Pokémon evolves. slice(2) drops the two from the
    // pool, leaving those from the room and from the other game.
    expect(
      saved(game)
        .filter(({ rnd }) => came.some((one) => one.rnd === rnd))
        .slice(2)
        .map(({ species }) => species),
    ).toEqual([76, 94]);
    const said = await log();
    for (const line of [
      "show species Graveler",
      "show evolved-species Golem",
      "show types Rock Ground",
      "art slot=1",
    ]) {
      expect(said).toContain(line);
    }
    expect(said).not.toMatch(/show (ability \?|move Move #)/);
    world.tell("exit 0");
  },
);

test.each(ids())("%s trades in all three ways through the running game", async (game) => {
  const { world, page, ask, saved, boxed, log, play, tradeWithRival, tradeBetweenGames } = await opened(game);
  const before = saved(game);
  await play();
  await page.evaluate("teko.onShadowtradeWaiting((game) => (waitsFor = game)); waitsFor = null");
  // The text in the log proves that the game has reached the menu. Without that wait the offer
  // could come too early and go through at once.
  world.tell("menu", "say in a menu");
  await expect.poll(log).toContain("in a menu");
  // Not awaited here: the offer settles only after the game is back in the field, which is told
  // two steps below, so waiting now would block for good.
  const offered = ask("shadowtradeOffer", boxed(0));
  await expect.poll(() => page.evaluate("waitsFor")).toBe(game);
  world.tell("field");
  expect((await offered).history).toHaveLength(1);
  await tradeWithRival(KADABRA);
  expect((await tradeBetweenGames()).last?.sides[0]).toMatchObject({ game, live: true });
  // One line for each of the three trades. Before the first, match gives null and the poll goes
  // on.
  await expect.poll(async () => (await log()).match(/Trades: the game showed/g)?.length).toBe(3);
  expect(saved(game).filter(({ rnd }) => !before.some((one) => one.rnd === rnd))).toHaveLength(3);

  // The link ends in the middle of a take; the game links again, and the Pokémon comes home by itself.
  const second = before.find(({ area, box, slot }) => area === "box" && box === 0 && slot === 1)!;
  // The text confirms that the game has taken the order to leave its next command unanswered
  // before the offer sends one.
  world.tell("next-command silent", "say about to drop");
  await expect.poll(log).toContain("about to drop");
  await expect(ask("shadowtradeOffer", second)).rejects.toThrow("brings the Pokémon back if it left.");
  await expect.poll(log).toContain(`Shadowtrade: ${second.nickname} from`);
  // The key is there exactly once and the total is unchanged, so the broken take neither lost nor
  // doubled a Pokémon.
  expect(saved(game).filter(({ key }) => key === second.key)).toHaveLength(1);
  expect(saved(game)).toHaveLength(before.length);
  world.tell("exit 0");
});

test("a trade waits in the pool until it is cancelled, and Play waits for Shadowtrade", async () => {
  const { world, page, ask, saved, boxed } = await opened("colosseum");
  const { rooms } = world.services;
  const keys = () => saved("colosseum").map(({ key }) => key);
  const before = keys();
  // With no stock in the pool, the offer finds no partner and stays at "waiting".
  rooms.trades.pool.stocked = false;
  const { trades } = await ask("shadowtradeOffer", boxed(0));
  expect(trades).toMatchObject([{ stage: "waiting" }]);
  expect((await ask("shadowtradeCancel", trades[0]!.tradeId)).history).toMatchObject([{ returned: true }]);
  // The comparison keeps the order, so the Pokémon must be back in its old place too.
  expect(keys()).toEqual(before);
  // Plain objects inherit a "constructor", so a bare lookup by name would find something. It is
  // sent as text because the typed `ask` wouldn't allow it.
  await expect(page.evaluate(`teko.onlineTrade("constructor")`)).rejects.toThrow("No such trade action.");

  // The offer gets no answer, so it stays unfinished after the Pokémon has left the card. The poll
  // waits for that moment, as only then is Play sure to meet a save in change.
  rooms.fail(/offer$/, "hang");
  await page.evaluate(`void teko.shadowtradeOffer(${JSON.stringify(boxed(0))})`);
  await expect.poll(keys).not.toEqual(before);
  await expect(page.evaluate("teko.launchGame()")).rejects.toThrow("Shadowtrade is changing your save.");
});
