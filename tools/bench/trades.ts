/** What the journals cost a trade, and what the timer costs a launcher that has none. */
import fs, { mkdtempSync, readFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import { cardFileName } from "../../src/saves/files/card-files.ts";
import { findPokemon } from "../../src/saves/model/places.ts";
import { ids } from "../../src/settings/games.ts";
import { reachSave, saveDirectoryOf } from "../../src/trades/trade-access.ts";
import { tick } from "../../src/trades/trade-timer.ts";
import { desk } from "../../src/trades/trades.ts";
import { putSave } from "../../world/saves/cards.ts";
import { playedSave } from "../../world/saves/played.ts";
import { startRoomServer } from "../../world/servers/room-server.ts";
import { median, type Row } from "../measuring.ts";

const RUNS = 40;
/** The first free place of the played saves, so that what is given lands where the other was taken. */
const PLACE = { area: "box", box: 0, slot: 9 } as const;

/**
 * Unlike the `took` of the measuring module, this one awaits work that is asynchronous.
 */
async function took(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  // What was put off to the next turn counts too.
  await nextTurn();
  return performance.now() - start;
}

/** In turns, so that a busy moment slows both alike. */
async function tradeAgainstItsWrites(): Promise<number> {
  const { local } = desk();
  const [trading, writing] = [[] as number[], [] as number[]];
  for (let run = 0; run < RUNS; run++) {
    local.open();
    for (const game of ids()) local.pick(game, PLACE);
    // Whatever opening and picking put off to the next turn is done before the clock starts.
    await nextTurn();
    trading.push(await took(() => local.trade()));

    // The saves are read again after the trade, so the bare writes start from what it left.
    // Reading and finding the bytes happen before the clock starts. An unreadable save or an empty
    // place ends the benchmark with an error.
    const changes = ids().map((game) => {
      const access = reachSave(game);
      const { model, ctx } = access.read()!;
      const pokemon = model.boxes[PLACE.box]!.pokemon[PLACE.slot]!;
      return { access, pokemon, bytes: findPokemon(ctx, pokemon)!.bytes };
    });
    writing.push(
      await took(async () => {
        // All are taken before any is given, so that the place is free again. Each save gets back
        // its own Pokémon, which leaves the place filled for the next run.
        for (const { access, pokemon } of changes) await access.tradeTake(pokemon, PLACE);
        for (const { access, bytes } of changes) await access.tradeGive(bytes);
      }),
    );
  }
  return median(trading) / median(writing);
}

async function cardsReadBy(work: () => Promise<unknown>): Promise<number> {
  // Kept before the exchange: the imported name follows the module's export, so after the sync
  // below it would mean `counting`, which would then call itself without end.
  const original = readFileSync;
  let count = 0;
  const counting = (...given: Parameters<typeof original>) => {
    // A read counts when its path ends in the card file name of any game; other reads pass through
    // uncounted.
    if (ids().some((game) => String(given[0]).endsWith(cardFileName(game)))) count++;
    return original(...given);
  };
  Object.assign(fs, { readFileSync: counting });
  // Changing the property alone reaches only those who call `fs.readFileSync`. This carries the
  // change over to modules that imported the function by name.
  syncBuiltinESMExports();
  try {
    await work();
  } finally {
    Object.assign(fs, { readFileSync: original });
    syncBuiltinESMExports();
  }
  return count;
}

export async function trades(): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "bench-trades-"));
  // Its `requests` are added to the result at the end without being reset, so a request sent by
  // the trades above the tick would count as well.
  const server = await startRoomServer();
  // Home, card folder and server are all replaced before the first save is placed, so that the
  // trades work on made saves in a temporary folder.
  Object.assign(process.env, server.env, { HOME: home, XDG_DATA_HOME: join(home, "cards") });
  useFolders({ data: join(home, "launcher") });
  useConfig(readPreferences({}));
  try {
    for (const game of ids()) putSave(saveDirectoryOf(game), game, playedSave(game));
    const ratio = await tradeAgainstItsWrites();
    // Viewing a game's saves must read a card. If the count were zero even here, the zero hoped
    // for below would prove nothing.
    if (!(await cardsReadBy(async () => desk().local.view("xd"))))
      throw new Error("Reads of cards aren't counted.");
    const read = await cardsReadBy(async () => {
      for (const slow of [false, true]) tick(slow);
      // `tick` isn't awaited, so reads it starts later are given 200 ms while the counter is still
      // in place.
      await sleep(200);
    });
    return [
      {
        name: "A trade between the player's two cards, against its backups and card writes alone",
        value: ratio,
        goal: 2,
      },
      {
        name: "Cards read and requests sent by a tick with nothing to do",
        value: read + server.requests.length,
        goal: 0,
      },
    ];
  } finally {
    await server.close();
  }
}
