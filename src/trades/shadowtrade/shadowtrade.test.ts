/*
 * Plays whole trades from a player's desk through a room server and back into the saves, including
 * lost answers, restarts and restored backups. Most checks pair the Shadow Pokémon left in the
 * save with the stages left in the journal: `[[], ["waiting"]]` means that it is out, `[["LEAF"],
 * []]` that it is home and the trade is over. The order of offers matters: the second player gets
 * the match at once, the first at the next `sync`.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { putSave } from "../../../world/saves/cards.ts";
import { firstCard } from "../../../world/saves/running.ts";
import { eventually } from "../../../world/test-time.ts";
import { boxed, inBox, playerWith, told, withRoomServer } from "../../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../../world/trading/trading-player.ts";
import { COLOSSEUM } from "../../saves/layouts.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { fromBase64, toBase64 } from "../journal.ts";
import { summary } from "../summary.ts";

const server = withRoomServer();
// A trade left in the pool could be matched with an offer of the next test.
afterEach(() => server().trades.pool.trades.clear());

/**
 * The first letter sets `rnd` (76 for LEAF, 84 for TWIG), so names used together should begin with
 * different letters to be different Pokémon.
 */
const saveWith = (nickname: string, more = {}) => ({
  boxes: {
    0: [{ species: 153, level: 30, nickname, rnd: nickname.charCodeAt(0), shadow: { id: 2 }, ...more }],
  },
});
const player = (nickname = "LEAF", more = {}) => playerWith({ colosseum: saveWith(nickname, more) });
function offer(who: TradingPlayer, slot = 0, game: GameId = "colosseum") {
  const access = who.access(game)!;
  return who.desk.shadowtrade.offer(access, boxed(access, slot));
}
const shadows = (who: TradingPlayer) =>
  who.pokemon("colosseum").flatMap((one) => (one.shadow ? [one.nickname] : []));
/**
 * A finished trade leaves the journal's entries, so an empty list means that nothing is open.
 */
const stages = (who: TradingPlayer) => who.desk.shadowtrade.entries.map(({ stage }) => stage);
/**
 * Ends the failure with the test, even when an expectation fails first. The returned function ends
 * it sooner.
 */
const fail: ReturnType<typeof server>["fail"] = (...given) => {
  const end = server().fail(...given);
  onTestFinished(end);
  return end;
};

test("a refused offer is told in the server's words, and the Pokémon is back at once", async () => {
  const wes = player();
  // Only the offer is refused. The cancel that follows gets through, which is why the Pokémon is
  // home before the promise rejects. `asClause` takes off the full stop and the capital and puts
  // the accent in.
  fail(/offer$/, { status: 409, body: { error: "That Pokemon is a copy." } });
  await expect(offer(wes)).rejects.toThrow(
    "LEAF couldn't be sent to Shadowtrade (that Pokémon is a copy), so the trade was called off and it's back in your save.",
  );
  expect(wes.pokemon("colosseum").at(-1)).toMatchObject({ nickname: "LEAF", ...inBox(0) });
  expect([shadows(wes), stages(wes)]).toEqual([["LEAF"], []]);
});

test("only the very Pokémon that was picked leaves, wherever it lies by now", async () => {
  const wes = player();
  const access = wes.access("colosseum")!;
  const picked = boxed(access);
  const [leaf, twig] = ["LEAF", "TWIG"].map((name) => saveWith(name).boxes[0]![0]!);
  const changeTo = (...pokemon: object[]) =>
    putSave(firstCard(wes.place, "colosseum"), "colosseum", { boxes: { 0: pokemon } });
  // TWIG now lies in the slot that was picked, so going by the place alone would send the wrong
  // one. Next LEAF lies behind it and is found there.
  changeTo(twig!);
  await expect(wes.desk.shadowtrade.offer(access, picked)).rejects.toThrow("There is no Pokémon there.");
  changeTo(twig!, leaf!);
  await wes.desk.shadowtrade.offer(access, picked);
  expect(shadows(wes)).toEqual(["TWIG"]);
});

test("no Pokémon leaves while the server can't be reached, which couldn't give it back either", async () => {
  const wes = player();
  // The pattern covers every Shadowtrade request, so the failure shows before anything is taken
  // from the save.
  const end = fail(/shadowtrade/, { status: 503, body: {} });
  await expect(offer(wes)).rejects.toThrow(
    "The Shadowtrade server can't be reached, so nothing was sent: The Shadowtrade server answered 503.",
  );
  expect([shadows(wes), stages(wes)]).toEqual([["LEAF"], []]);
  end();
  // One that only has nothing to say of this launcher's trades takes them.
  fail(/status$/, { status: 400, body: {} });
  // A 400 to the status request is still an answer from the server, so the offer goes ahead.
  await offer(wes);
  expect([shadows(wes), stages(wes)]).toEqual([[], ["waiting"]]);
});

test("a server that stops answering holds nothing up, and the Pokémon comes back once it does", async () => {
  const wes = player();
  wes.patience = 50;
  // With the cancel hanging too, nobody knows whether the pool holds the Pokémon. The entry stays
  // `taken` and the save without it until `sync` gets an answer.
  const end = fail(/offer|cancel/, "hang");
  await expect(offer(wes)).rejects.toThrow(
    "It couldn't be sent (the room server didn't answer), so it's coming back",
  );
  expect([shadows(wes), stages(wes), wes.desk.shadowtrade.busy]).toEqual([[], ["taken"], null]);
  end();
  wes.patience = 15_000;
  await wes.desk.shadowtrade.sync();
  expect([shadows(wes), stages(wes)]).toEqual([["LEAF"], []]);
});

test.each(ids())(
  "one that comes back to another story in %s brings its Shadow along, as a received one",
  async (game) => {
    const wes = playerWith({ [game]: saveWith("LEAF") });
    const { trades } = await offer(wes, 0, game);
    // The card now holds another trainer's save, which knows nothing of this Shadow, so its state
    // has to come along with the Pokémon.
    putSave(firstCard(wes.place, game), game, { trainerId: 77 });
    await wes.desk.shadowtrade.cancel(trades[0]!.tradeId);
    expect(wes.pokemon(game).at(-1)).toMatchObject({
      nickname: "LEAF",
      snagged: true,
      storyId: 2,
      traded: true,
    });
  },
);

test("a proxy that knows no such page doesn't speak for the pool", async () => {
  const wes = player();
  const { trades } = await offer(wes);
  // A bare 404 must not pass for the pool's own "not found": `callOff` would then bring the
  // Pokémon back while the pool still offers it. The failure lasts for one request, so the second
  // cancel gets through.
  server().fail(/cancel$/, { status: 404, body: null }, 1);
  const cancel = () => wes.desk.shadowtrade.cancel(trades[0]!.tradeId);
  await expect(cancel()).rejects.toThrow("The Shadowtrade server can't be reached");
  expect([shadows(wes), stages(wes)]).toEqual([[], ["waiting"]]);
  await cancel();
  expect([shadows(wes).length, stages(wes)]).toEqual([1, []]);
});

test("a match whose acknowledgement was lost is finished by the 404 of the next", async () => {
  const [wes, rui] = [player(), player("FLAME")];
  await offer(rui);
  // The match is already in the save, but its acknowledgement went unconfirmed, so the entry stays
  // `given` and can't be cancelled any more.
  fail(/ack$/, "lose", 1);
  const { trades } = await offer(wes);
  expect(trades).toMatchObject([{ stage: "given", received: { nickname: "FLAME", from: "WES" } }]);
  await expect(wes.desk.shadowtrade.cancel(trades[0]!.tradeId)).rejects.toThrow(
    "That trade can't be cancelled now.",
  );
  // The repeated acknowledgement meets a trade that the server has dropped, and `unlessForgotten`
  // lets that count as done.
  for (const { desk } of [wes, rui]) await desk.shadowtrade.sync();
  expect([wes, rui].map((one) => [shadows(one), stages(one)])).toEqual([
    [["FLAME"], []],
    [["LEAF"], []],
  ]);
  expect(wes.desk.arrivals.pending()).toMatchObject([{ kind: "shadowtrade" }]);
});

test("a later species waits for the card when the running game can't take it", async () => {
  const [wes, rui] = [player(), player("TWIG", { species: 413 })];
  await offer(rui);
  await wes.play("colosseum", { WORLD_GAME_CAPS: "shadowtrade.2" });
  // The trade itself is complete by now; only the placing waits, until the game is closed and
  // `sync` can write to the card.
  expect((await offer(wes)).trades[0]?.message).toBe("Close the game and TWIG arrives in your save.");
  await wes.quit();
  await wes.desk.shadowtrade.sync();
  expect(shadows(wes)).toEqual(["TWIG"]);
});

test("what is sent is the Pokémon as the game took it, however long that was waited for", async () => {
  const wes = player("LEAF", { item: 200 });
  await wes.play("colosseum");
  await told(wes, "menu");
  const offered = offer(wes);
  await eventually(() => expect(stages(wes)).toEqual(["taking"]));
  // The item is taken off between the pick and the take, so item 0 in the pool shows that the
  // bytes were read at the take and not at the pick.
  await told(wes, "hold box 0 0 0");
  wes.place.tell("field");
  await offered;
  const [sent] = server().trades.pool.trades.values();
  expect(summary("colosseum", fromBase64(sent!.pokemon.data))).toMatchObject({ nickname: "LEAF", item: 0 });
});

test("one that evolves while its take waits for the game stays, and isn't sent as well", async () => {
  const wes = player();
  await wes.play("colosseum");
  await told(wes, "menu");
  const offered = offer(wes);
  await eventually(() => expect(stages(wes)).toEqual(["taking"]));
  // It is no longer the one that was picked, so the take finds nothing. The empty pool shows that
  // no offer was made from the earlier bytes.
  await told(wes, "become box 0 0 154");
  wes.place.tell("field");
  await expect(offered).rejects.toThrow("That Pokémon isn't in the save any more.");
  expect([stages(wes), server().trades.pool.trades.size]).toEqual([[], 0]);
});

test("one of two that are the very same isn't taken, as it couldn't come back", async () => {
  const [leaf] = saveWith("LEAF").boxes[0];
  const wes = playerWith({ colosseum: { boxes: { 0: [leaf!, leaf!] } } });
  // If the offer did go out, this refusal would call for the Pokémon back, beside its double. The
  // expected sentence comes from the check made before that.
  fail(/offer$/, { status: 409, body: { error: "That Pokemon is a copy." } });
  const refusal = await offer(wes).catch(({ message }) => message);
  expect([shadows(wes), refusal]).toEqual([["LEAF", "LEAF"], expect.stringContaining("exact copy")]);
});

test("a match that the save has a copy of waits until that one has gone for good", async () => {
  const twig = { species: 153, level: 30, nickname: "TWIG", rnd: 7, shadow: { id: 3 } };
  const wes = playerWith({ colosseum: { boxes: { 0: [...saveWith("LEAF").boxes[0]!, twig] } } });
  // It differs from the other TWIG only in level, which doesn't keep it from counting as a copy.
  const rui = playerWith({ colosseum: { boxes: { 0: [{ ...twig, level: 50 }] } } });
  const offerTwig = () => offer(wes, 1);
  await offer(rui);
  expect((await offer(wes)).trades).toMatchObject([
    { stage: "received", message: expect.stringContaining("exact copy") },
  ]);

  // With the pool emptied, the player's own TWIG finds no match and waits. It could still come
  // home, so the received one must not be placed yet.
  server().trades.pool.trades.clear();
  const [, waiting] = (await offerTwig()).trades;
  await wes.desk.shadowtrade.sync();
  await wes.desk.shadowtrade.cancel(waiting!.tradeId);
  // Level 30 is the player's own, back by the cancel, and the match at level 50 is still held.
  expect([wes.pokemon("colosseum").at(-1)?.level, stages(wes)]).toEqual([30, ["received"]]);

  // This time TWIG is traded for FLAME and can't come back, so the next `sync` may place the other
  // one.
  await offer(player("FLAME"));
  await offerTwig();
  await wes.desk.shadowtrade.sync();
  expect([shadows(wes).sort(), wes.pokemon("colosseum").map(({ level }) => level), stages(wes)]).toEqual([
    ["FLAME", "TWIG"],
    expect.arrayContaining([50]),
    [],
  ]);
});

test("a damaged match, which never comes, doesn't keep a backup from bringing the player's own back", async () => {
  const [wes, rui] = [player(), player("FLAME")];
  const access = wes.access("colosseum")!;
  await offer(rui);
  // The damage is done in the pool itself, as an offer made from a save would carry a sound ball.
  // 99 is beyond `LAST_BALL`, and no setting mends that.
  for (const { pokemon } of server().trades.pool.trades.values()) {
    const data = fromBase64(pokemon.data);
    data[COLOSSEUM.at.ball] = 99;
    pokemon.data = toBase64(data);
  }
  expect((await offer(wes)).trades).toMatchObject([{ message: "The Pokémon received is damaged." }]);
  await wes.desk.settle("colosseum", true, async () =>
    putSave(firstCard(wes.place, "colosseum"), "colosseum", saveWith("LEAF")),
  );
  // The restored LEAF can be offered again, although the trade it first left in is still listed as
  // `received`.
  await wes.desk.shadowtrade.offer(access, boxed(access));
  expect([shadows(wes), stages(wes)]).toEqual([[], ["received", "waiting"]]);
});

test("one that waits in the pool while a backup brings it back says so, and Cancel keeps it", async () => {
  const wes = player();
  await offer(wes);
  await wes.desk.settle("colosseum", true, async () =>
    putSave(firstCard(wes.place, "colosseum"), "colosseum", saveWith("LEAF")),
  );
  const [waiting] = wes.desk.shadowtrade.view().trades;
  expect(waiting?.message).toContain("If the backup you restored still has it, it leaves your save");
  await wes.desk.shadowtrade.cancel(waiting!.tradeId);
  // One LEAF and not two: the backup's copy stands for the one that was called off.
  expect([shadows(wes), stages(wes)]).toEqual([["LEAF"], []]);
});

test("a match of the other game waits while its generation is off, and comes once that is on again", async () => {
  // 415 in XD's numbers is the species that Colosseum has as 413.
  const [wes, michael] = [player(), playerWith({ xd: saveWith("TWIG", { species: 415 }) })];
  await offer(wes);
  await offer(michael, 0, "xd");
  // Turned off before the match is fetched, so the conversion fails. `madeOwn` then keeps the
  // Pokémon as it came, with the reason, and it can be converted later.
  wes.takes.colosseum = { laterPokemon: false };
  await wes.desk.shadowtrade.sync();
  expect([shadows(wes), stages(wes)]).toEqual([[], ["received"]]);
  wes.takes = {};
  await wes.desk.shadowtrade.sync();
  expect(wes.pokemon("colosseum").at(-1)).toMatchObject({ nickname: "TWIG", species: 413 });
});

test("a take in doubt keeps its Pokémon from a second trade", async () => {
  const wes = player();
  // The offer is cut off partway, and whether it rejects doesn't matter. What counts is what the
  // restarted launcher makes of the journal.
  wes.cutAfter(2);
  await offer(wes).catch(() => {});
  wes.restart();
  await expect(offer(wes)).rejects.toThrow("That Pokémon's last trade isn't finished yet.");
  await wes.desk.shadowtrade.sync();
  expect([shadows(wes), stages(wes)]).toEqual([["LEAF"], []]);
});

test("its journal outlasts a cut before the rename, a lock, and damage", async () => {
  const wes = player();
  const folder = join(wes.journals, "shadowtrade");
  const file = join(folder, "state.json");
  await offer(wes);
  // Only the owner may read it, as the state holds the key that is sent with each request. The
  // mask leaves out the bits for the file's type.
  expect(statSync(file).mode & 0o777).toBe(0o600);

  // A file that can't be opened.
  renameSync(file, `${file}.tmp`);
  // A folder in the file's place makes reading fail without the journal being missing or damaged.
  // That has to be an error, since starting empty would forget a Pokémon that is out.
  mkdirSync(file);
  wes.restart();
  await expect(wes.desk.shadowtrade.sync()).rejects.toThrow();
  rmdirSync(file);
  // Only the `.tmp` file is left, as after a cut before the rename, and the trade is read from it.
  // There was no restart in between, so the failed reading wasn't held on to.
  expect(stages(wes)).toEqual(["waiting"]);

  const whole = readFileSync(file, "utf8");
  // Cut short, of another version, and with an entry that lacks its `sent`.
  const damaged = [
    whole.slice(0, 200),
    whole.replace('"version": 1', '"version": 2'),
    whole.replace('"sent"', '"x"'),
  ];
  for (const text of damaged) {
    writeFileSync(file, text);
    wes.restart();
    expect(stages(wes)).toEqual([]);
    // The last offer took LEAF out of the save, so each round needs it put back.
    putSave(firstCard(wes.place, "colosseum"), "colosseum", saveWith("LEAF"));
    await offer(wes);
  }
  const aside = readdirSync(folder).filter((name) => name.includes("damaged"));
  // Each damaged text is kept whole under a name of its own, and the names have to list in the
  // order in which the damage was met.
  expect(aside.map((name) => readFileSync(join(folder, name), "utf8"))).toEqual(damaged);
});
