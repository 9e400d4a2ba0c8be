/*
 * Plays trades between a Colosseum and an XD save from the picks in the window to the saves and
 * the history that result. Most tests put one Pokémon into the first box of each save and then
 * compare which species lies where, with Colosseum first. The harder ones cut the launcher off at
 * a chosen change, alter a save, a setting or the running game, and let a sync go on from the
 * journal. They hold the steps to one rule: each Pokémon ends up in one save, either traded or
 * back home.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { putSave } from "../../../world/saves/cards.ts";
import type { SavedPokemon } from "../../../world/saves/pokemon.ts";
import { firstCard } from "../../../world/saves/running.ts";
import { eventually } from "../../../world/test-time.ts";
import { inBox, playerWith, told } from "../../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../../world/trading/trading-player.ts";
import { type GameId, ids } from "../../settings/games.ts";

const PIKACHU = { species: 25, level: 30, rnd: 1 };
const EEVEE = { species: 133, level: 30, rnd: 2 };
const holding = (pokemon: SavedPokemon) => ({ boxes: { 0: [pokemon] } });

function picked(colosseum: SavedPokemon = PIKACHU, xd: SavedPokemon = EEVEE): TradingPlayer {
  const player = playerWith({ colosseum: holding(colosseum), xd: holding(xd) });
  player.desk.local.open();
  for (const game of ids()) player.desk.local.pick(game, inBox(0));
  return player;
}

/**
 * The first Pokémon of the box comes after two others in this list, which is why the tests look at
 * index 2.
 */
const third = (player: TradingPlayer, game: GameId) => player.pokemon(game)[2];
const whoIsWhere = (player: TradingPlayer) => ids().map((game) => third(player, game)?.species);
const view = ({ desk }: TradingPlayer) => desk.local.view("colosseum");

/** Cuts the launcher off as the save is about to be asked for its nth change. */
async function cutAt(player: TradingPlayer, command: number): Promise<void> {
  // In an undisturbed trade with no game running, changes 1 and 2 take from Colosseum and XD, and
  // 3 and 4 give to them in the same order. A cut at 2 therefore leaves Pikachu out of its save
  // and Eevee still in its own.
  let asked = 0;
  player.onCommand = () => {
    if (++asked < command) return;
    // The hook goes first, so that the restarted launcher isn't cut off as well. The error then
    // ends the trade of the launcher from before the restart.
    player.onCommand = null;
    player.restart();
    throw new Error("cut");
  };
  await expect(player.desk.local.trade()).rejects.toThrow();
}

test("the window shows what each pick becomes, in the viewer's numbers, and then the trade as done", async () => {
  // The same species has a number 2 higher in XD here: its 644 is Colosseum's 642, and Colosseum's
  // 614 arrives there as 616.
  const player = picked({ species: 614 }, { species: 644 });
  expect(view(player).picks).toMatchObject({
    colosseum: { evolvesInto: 615 },
    xd: { summary: { species: 642 }, evolvesInto: 643 },
  });
  player.takes.xd = { gen6Pokemon: false };
  expect(view(player).canTrade).toBe(false);
  await expect(player.desk.local.trade()).rejects.toThrow(
    "XD can't take it: Turn on Generation 5 and 6 Pokémon to take it.",
  );
  // The refused trade left the picks in place, so the next one needs no new pick.
  player.takes = {};
  const tradeId = await player.desk.local.trade();
  expect(view(player)).toMatchObject({
    canTrade: false,
    picks: { colosseum: null, xd: null },
    last: { tradeId },
  });
  expect(whoIsWhere(player)).toEqual([642, 616]);

  await player.play("xd");
  await player.showArrivals();
  expect(view(player).last?.sides).toMatchObject([
    { evolved: false, shown: false },
    { evolved: true, shown: true },
  ]);
  // Only XD was played, so its 616 has evolved to 617, while Colosseum still holds 642 and not the
  // 643 that the window foretold.
  expect(whoIsWhere(player)).toEqual([642, 617]);
});

test("the very Pokémon that was pressed is picked, wherever it lies by now", () => {
  const player = playerWith({ colosseum: { boxes: { 0: [PIKACHU, EEVEE] } }, xd: {} });
  const { key } = third(player, "colosseum")!;
  // The two change places after the key was read, so box place 0 now holds Eevee. The key must win
  // over the place, and the pick is found at 1.
  putSave(firstCard(player.place, "colosseum"), "colosseum", { boxes: { 0: [EEVEE, PIKACHU] } });
  player.desk.local.open();
  player.desk.local.pick("colosseum", { ...inBox(0), key });
  expect(view(player).picks.colosseum).toMatchObject({ place: inBox(1), summary: { species: 25 } });
  // With Pikachu gone, the pick must fail and not fall back on the Eevee that lies at the place
  // given.
  putSave(firstCard(player.place, "colosseum"), "colosseum", { boxes: { 0: [EEVEE] } });
  expect(() => player.desk.local.pick("colosseum", { ...inBox(0), key })).toThrow(
    "There is no Pokémon there.",
  );
});

test("the window shows the ability that a pick has in the other game", () => {
  const hidden = { species: 25, ability: 2, edited: true } as const;
  const player = picked({ ...hidden, rnd: 1 }, { ...hidden, rnd: 2 });
  // The setting belongs to the game that receives: XD's pick loses slot 2 on its way to Colosseum,
  // while Colosseum's keeps it in XD.
  player.takes.colosseum = { hiddenAbilities: false };
  expect(view(player).picks).toMatchObject({
    colosseum: { summary: { abilitySlot: 2 } },
    xd: { summary: { abilitySlot: 0 } },
  });
});

test.each([
  ["goes as it is by then", { level: 40, item: 0 }, [133, 25], 40],
  ["stays when it may not go any more, and the other comes back", { item: 510 }, [25, 133], 30],
])("a Pokémon that waited for its turn %s", async (_name, later, where, level) => {
  const player = picked(PIKACHU, { ...EEVEE, item: 200 });
  // Pikachu has left by now and Eevee hasn't, so a refusal of Eevee can no longer just drop the
  // trade.
  await cutAt(player, 2);
  putSave(firstCard(player.place, "xd"), "xd", holding({ ...EEVEE, ...later }));
  await player.desk.local.sync();
  expect(whoIsWhere(player)).toEqual(where);
  // Eevee is looked up by its `rnd`, as it lies in either save depending on the case.
  expect(
    ids()
      .map((game) => third(player, game))
      .find((one) => one?.rnd === 2),
  ).toMatchObject({ level, item: later.item });
  expect(view(player).history[0]?.returned).toBe(where[0] === 25);
});

test("the running game's Pokémon goes as the game took it, and a refusal there changes nothing", async () => {
  const player = picked();
  await player.play("xd");
  // The running game's side is taken first, so its failure comes before Colosseum's save is
  // touched, and the entry goes without a trace in the history.
  await told(player, "next-command unsaved");
  await expect(player.desk.local.trade()).rejects.toThrow("The game couldn't save, so nothing was traded.");
  expect([whoIsWhere(player), view(player).trade, view(player).history]).toEqual([[25, 133], null, []]);

  await told(player, "menu");
  const trading = player.desk.local.trade();
  // The item must change after the trade was begun and before the game gets to it. Waiting for the
  // entry to show ensures the first, and the menu the second.
  await eventually(() => expect(view(player).trade?.sides[0]).toMatchObject({ game: "xd", live: true }));
  await told(player, "hold box 0 0 200");
  player.place.tell("field");
  await trading;
  expect(third(player, "colosseum")).toMatchObject({ species: 133, item: 200 });
});

test("once a save may have the other's Pokémon, a change of the settings makes the trade wait", async () => {
  const player = picked({ species: 413, rnd: 1 });
  // Colosseum has Eevee by the fourth change, so sending both home is ruled out. With XD's setting
  // back, 413 arrives there as 415.
  await cutAt(player, 4);
  player.takes.xd = { laterPokemon: false };
  await player.desk.local.sync();
  expect(view(player).trade).toMatchObject({
    stage: "trading",
    message: expect.stringContaining("XD can't take it now"),
  });
  player.takes = {};
  await player.desk.local.sync();
  expect(whoIsWhere(player)).toEqual([133, 415]);
});

test("a Pokémon that the other save has already isn't traded, as it would be gone", async () => {
  const twin = { ...PIKACHU, otId: 5 };
  const player = playerWith({ colosseum: holding(twin), xd: { boxes: { 0: [EEVEE, twin] } } });
  player.desk.local.open();
  for (const game of ids()) player.desk.local.pick(game, inBox(0));
  await expect(player.desk.local.trade()).rejects.toThrow(
    "XD can't take it: that save has this very Pokémon",
  );
  expect(whoIsWhere(player)).toEqual([25, 133]);
});

test("a trade is called off when the very Pokémon came into the other save while it waited", async () => {
  const twin = { ...PIKACHU, otId: 5 };
  const player = picked(twin);
  await cutAt(player, 2);
  // The twin comes in after `trade` made its check, so the one in `take` must find it, before
  // Eevee leaves.
  putSave(firstCard(player.place, "xd"), "xd", { boxes: { 0: [EEVEE, twin] } });
  await player.desk.local.sync();
  expect([whoIsWhere(player), view(player).history[0]?.returned]).toEqual([[25, 133], true]);
});

test("one of two that are the very same isn't traded, as it couldn't come back", async () => {
  const player = picked();
  // The copy appears after the pick, so it is the second look at the save, in `trade`, that has to
  // notice it.
  putSave(firstCard(player.place, "xd"), "xd", { boxes: { 0: [EEVEE] }, dayCare: EEVEE });
  await expect(player.desk.local.trade()).rejects.toThrow("exact copy");
});

test("one that evolves while its take is asked again stays, and the other comes back", async () => {
  const player = picked();
  await cutAt(player, 2);
  await player.play("xd");
  await told(player, "menu");
  // The hook fires as the command goes out, when the checks on the save have passed. Evolving
  // Eevee any sooner would test those checks and not the game's own refusal.
  const asked = new Promise((resolve) => {
    player.onCommand = resolve;
  });
  const syncing = player.desk.local.sync();
  await asked;
  await told(player, "become box 0 0 134", "save");
  player.place.tell("field");
  await syncing;
  expect([whoIsWhere(player), view(player).history[0]?.returned]).toEqual([[25, 134], true]);
});

test("one that is traded on before it was shown doesn't evolve while its take is in doubt", async () => {
  const player = picked(PIKACHU, { species: 64, level: 30, rnd: 2 });
  await player.desk.local.trade();
  player.desk.local.open();
  for (const game of ids()) player.desk.local.pick(game, third(player, game)!);
  // The second trade sends both back where they came from, and is cut at its first take, from
  // Colosseum, before the arrival of 64 was shown there.
  await cutAt(player, 1);
  await player.play("colosseum");
  await player.showArrivals();
  await player.syncAll();
  await player.quit();
  // The whole rest of each list is compared, so a second copy would fail the test as much as a
  // lost Pokémon.
  expect(
    ids().map((game) =>
      player
        .pokemon(game)
        .slice(2)
        .map(({ rnd }) => rnd),
    ),
  ).toEqual([[PIKACHU.rnd], [2]]);
});

test("only the thirty newest trades are remembered", async () => {
  const player = picked();
  await player.desk.local.trade();
  const file = join(player.journals, "local-trades", "state.json");
  const saved = JSON.parse(readFileSync(file, "utf8"));
  const older = Array.from({ length: 30 }, (_, age) => String(age));
  const history = older.map((tradeId) => ({ ...saved.history[0], tradeId }));
  writeFileSync(file, JSON.stringify({ ...saved, history }));
  // The journal keeps its state in memory once read, so the edited file counts only after a
  // restart.
  player.restart();
  player.desk.local.open();
  for (const game of ids()) player.desk.local.pick(game, third(player, game)!);
  const newest = await player.desk.local.trade();
  // With the new trade there are 31, and the one named 29, the last in the list, drops out.
  expect(view(player).history.map(({ tradeId }) => tradeId)).toEqual([newest, ...older.slice(0, 29)]);
});
