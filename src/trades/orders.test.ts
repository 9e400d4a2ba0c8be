/*
 * Drives two counted players into a trade, upsets it at one chosen moment, and checks that each
 * Pokémon is still in exactly one place. The makers in `TRADES` work in two steps: awaiting one
 * prepares the trade and gives a function that carries it out, so trouble can be set up in
 * between. `counted` takes its census first, and its `ends` closes each test by letting the trades
 * finish and comparing. All tests share one room server.
 */
import { cpSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { putSave } from "../../world/saves/cards.ts";
import { eventually } from "../../world/test-time.ts";
import { allEnded, candidate, census, unfinished } from "../../world/trading/counted-players.ts";
import { TRADES } from "../../world/trading/kinds.ts";
import { told, twoPlayers, withRoomServer } from "../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../world/trading/trading-player.ts";
import { cardFileName } from "../saves/files/card-files.ts";

/** Orders of events in which a Pokémon could be lost, or end up in two places. */

const server = withRoomServer();
// The server outlives each test, so a trade left in its pool would still be there for the next
// one.
afterEach(() => server().trades.pool.trades.clear());

/** Two players, and the check that once all trades have ended each of their Pokémon is in one place, as it was. */
function counted() {
  const players = twoPlayers();
  // Has to come before anything changes a save, as `ends` compares with it.
  const before = census(players);
  const ends = async () => expect(await allEnded(players, server())).toEqual([[], before]);
  const [own, other] = players;
  return { players, own, other, ends };
}

test("a trade that is off, while the disk is full, doesn't come back with the next start", async () => {
  const { own, other, ends } = counted();
  await own.play("xd");
  await told(own, "next-command unsaved");
  let mend = () => {};
  // Broken only once a command arrives, so what is written before that still succeeds.
  own.onCommand = () => {
    mend = own.breakJournal("local-trades");
  };
  // The inner await is the preparation, which has to succeed; only carrying the trade out may
  // reject.
  await expect((await TRADES["between the player's games"]!(own, other))()).rejects.toThrow();
  // Goes before `mend`, or the next command would break the journal again.
  own.onCommand = null;
  mend();
  await own.quit();
  await (await TRADES.online!(own, other))();
  await ends();
}, 60_000);

test("one that is traded on before it was shown doesn't come back, though its arrival couldn't be let go", async () => {
  const { players, own, other, ends } = counted();
  await (await TRADES.online!(own, other))();
  await eventually(() => expect(own.desk.arrivals.pending()).toHaveLength(1));
  // Only prepared: the function it gives is dropped, and `ready` is called by hand once the
  // arrivals can't be written.
  await TRADES.online!(own, other);
  const mend = own.breakJournal("arrivals");
  own.desk.online.ready();
  await eventually(() => expect(own.log.join()).toContain("state.json"));
  mend();
  const end = server().fail(/ack$/, { status: 500, body: null });
  for (let round = 0; round < 2; round++) for (const player of players) await player.syncAll();
  // Restarts while acks still fail, so it has to go on from what its journals hold.
  own.restart();
  end();
  await ends();
}, 60_000);

test("a Shadow Pokémon that was let go while its take waited isn't sent", async () => {
  const { own, ends } = counted();
  await own.play("xd");
  await told(own, "next-command released");
  await expect(own.desk.shadowtrade.offer(own.access("xd")!, candidate(own, "xd", true, 0))).rejects.toThrow(
    "That Pokémon isn't in the save any more.",
  );
  await ends();
}, 60_000);

test.each([
  ["called off", true],
  ["made", false],
])(
  "an item that changed hands while the game was waited for is there once: trade %s",
  async (_, calledOff) => {
    const { players, own, other, ends } = counted();
    await own.play("xd");
    const make = await TRADES[calledOff ? "online, called off" : "online"]!(own, other);
    await told(own, "menu");
    const { area, box, slot } = own.desk.online.view().room!.you!.offer!.place;
    // Not awaited yet: the game is in its menu, and the item has to change hands before the field
    // lets the trade go on.
    const making = make();
    await eventually(() => expect(unfinished(own)).toHaveLength(1));
    await told(own, `hold ${area} ${box} ${slot} 200`);
    own.place.tell("field");
    await making;
    await ends();
    const items = players.flatMap((one) => one.pokemon("xd").map(({ item }) => item));
    // Empty slots are filtered out first. A lost item would give [] and a doubled one [200, 200],
    // so both fail.
    expect(items.filter(Boolean)).toEqual([200]);
  },
  60_000,
);

/** Gives what puts XD's save as it is now in place of what it is by then. */
function restorer(own: TradingPlayer): () => Promise<void> {
  const [card, backup] = [own.card("xd"), join(own.place.home, "backup")];
  // Copies at once, so call `restorer` while the save is in the state to return to; the function
  // it gives only copies back.
  cpSync(card, backup, { recursive: true });
  return () => own.desk.settle("xd", true, async () => cpSync(backup, card, { recursive: true }));
}

test.each([
  ["traded", "as it was"],
  ["traded", "evolved"],
  ["taken back", "evolved"],
])(
  "a backup takes a save's place while the pool can't be reached: %s, a Pokémon that is %s there is in one place",
  async (end, state) => {
    const { own, other, ends } = counted();
    const restore = restorer(own);
    const { trades } = await own.desk.shadowtrade.offer(own.access("xd")!, candidate(own, "xd", true, 0));
    const reachable = server().fail(/./, { status: 503, body: null });
    await restore();
    reachable();
    if (state === "evolved") {
      await own.play("xd");
      // The restored save has the Shadow Pokémon again. As species 153 it keeps its personality
      // and trainer, by which `samePokemon` still knows it.
      await told(own, `become party 0 ${own.pokemon("xd").find(({ shadow }) => shadow)!.slot} 153`, "save");
      await own.quit();
    }
    if (end === "traded")
      await other.desk.shadowtrade.offer(other.access("xd")!, candidate(other, "xd", true, 0));
    else await own.desk.shadowtrade.cancel(trades[0]!.tradeId);
    await ends();
  },
  60_000,
);

/** What breaks a trade off, each giving what ends the trouble. */
const BREAKS: Record<string, (own: TradingPlayer) => () => void> = {
  "as what comes is put in": (own) => {
    own.onCommand = (name) => {
      if (!/give|restore/i.test(name)) return;
      // Cut and thrown from within the command, so the launcher never learns what came of it.
      own.cut();
      throw new Error("cut");
    };
    return () => {
      own.onCommand = null;
    };
  },
  "before the server knows": () => server().fail(/ack$/, { status: 500, body: null }),
  "as the server is told": () => server().fail(/ack$/, "late", 1),
};

test.each([
  ...Object.keys(TRADES).map((kind) => [kind, "as what comes is put in"]),
  ...["Shadowtrade", "online"].flatMap((kind) => [
    [kind, "before the server knows"],
    [kind, "as the server is told"],
  ]),
])(
  "%s: a backup from before the trade, in place of a save that was damaged %s, doubles nobody",
  async (kind, when) => {
    const { own, other, ends } = counted();
    const restore = restorer(own);
    const make = await TRADES[kind]!(own, other);
    const mend = BREAKS[when]!(own);
    void make().catch(() => {});
    // Holds once the launcher is dead or its first unfinished trade is "given". With no entry yet,
    // undefined differs from "given" and the wait goes on.
    await eventually(() => expect(own.alive && unfinished(own)[0]?.stage !== "given").toBe(false));
    if (when !== "as the server is told") own.restart();
    writeFileSync(join(own.card("xd"), cardFileName("xd")), "damaged");
    await restore();
    mend();
    await ends();
  },
  60_000,
);

test("a backup restored while the room seemed to have forgotten the trade doubles nobody once it goes on", async () => {
  const { players, own, other, ends } = counted();
  const restore = restorer(own);
  const make = await TRADES.online!(own, other);
  other.onCommand = () => other.cutAfter(1);
  void make().catch(() => {});
  await eventually(() => expect(own.desk.online.steps.entries).toMatchObject([{ deposited: true }]));
  own.restart();
  const end = server().fail(/deposit|status/, { status: 404, body: { error: "No such trade." } });
  await own.desk.online.sync();
  // Stuck has to be reached before the restore: a part both stuck and replaced claims nothing in
  // `claimsOf`.
  expect(own.desk.online.steps.entries).toMatchObject([{ stuck: true }]);
  await restore();
  end();
  other.onCommand = null;
  other.restart();
  for (let round = 0; round < 2; round++) for (const player of players) await player.syncAll();
  // Not returned means that the trade went through after all, rather than being called off.
  expect(own.desk.online.view().history).toMatchObject([{ returned: false }]);
  await ends();
}, 60_000);

test("one that comes as another of the game's saves is chosen isn't put into that one too", async () => {
  const { own, ends } = counted();
  // Both saves hold the same Pokémon, so identities alone can't tell which one the trade is about.
  cpSync(own.card("xd"), own.card("xd", 2), { recursive: true });
  const copy = own.pokemon("xd", 2);
  const make = await TRADES["between the player's games"]!(own, own);
  own.onCommand = (name, game) => {
    if (name === "tradeGive" && game === "xd") own.choose("xd", 2);
  };
  await make();
  own.onCommand = null;
  await own.play("xd");
  await own.showArrivals();
  await own.quit();
  expect(own.pokemon("xd", 2)).toEqual(copy);
  own.choose("xd", 1);
  await ends();
}, 60_000);

test.each(["Shadowtrade", "online"])(
  "%s: what comes for a deleted save waits for that one, though a new game has its slot by then",
  async (kind) => {
    const { own, other, ends } = counted();
    const make = await TRADES[kind]!(own, other);
    const reachable = server().fail(/offer|deposit|cancel/, { status: 503, body: null });
    void make().catch(() => {});
    // Taken with no doubt left: the Pokémon is out of the save and that is written down, so the
    // backup made below already lacks it.
    await eventually(() => expect(unfinished(own)).toMatchObject([{ stage: "taken", doubt: null }]));
    own.restart();
    const card = own.card("xd");
    const restore = restorer(own);
    await own.desk.settle("xd", false, async () => rmSync(card, { recursive: true }));
    own.deleted.add(card);
    putSave(card, "xd", { trainerId: 99 });
    const begun = own.pokemon("xd");
    reachable();
    // Own syncs again after the other, to pick up what the other's turn brought about.
    for (const player of [own, other, own]) await player.syncAll();
    expect(own.pokemon("xd")).toEqual(begun);
    await restore();
    await ends();
  },
  60_000,
);
