import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import fc from "fast-check";
import { expect, test } from "vitest";
import { putSave } from "../../world/saves/cards.ts";
import { allEnded, candidate, census, countedPlayer } from "../../world/trading/counted-players.ts";
import { told, withRoomServer } from "../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../world/trading/trading-player.ts";
import { cardFileName } from "../saves/files/card-files.ts";
import { readCard } from "../saves/model/card.ts";
import { type GameId, ids, isGameId } from "../settings/games.ts";
import { fromBase64 } from "./journal.ts";
import { sentFrom } from "./part.ts";

/**
 * Two launchers trade in every way while things go wrong at random. `TRADE_RUNS=1000` runs it long, and
 * each time otherwise; `TRADE_SEED` repeats a run that failed.
 */

const RUNS = Number(process.env.TRADE_RUNS ?? 6);
const SEED = Number(process.env.TRADE_SEED ?? (process.env.TRADE_RUNS ? Date.now() : 1));

const EVOLVED = 65;
const JOURNALS = ["shadowtrade", "online-trades", "local-trades", "arrivals"];

const who = fc.constantFrom(0, 1);
const game = fc.constantFrom(...ids());
const pick = fc.nat(2);
const is = <const Kind extends string>(kind: Kind) => fc.constant(kind);

const trouble = fc.oneof(
  { weight: 4, arbitrary: fc.record({ kind: is("cut"), after: fc.integer({ min: 1, max: 16 }) }) },
  fc.record({
    kind: is("server"),
    how: fc.constantFrom("lose", "hang", "late", "twice", "refuse", "proxy", "page"),
    action: fc.constantFrom("offer|deposit", "cancel|status|abort", "ack", "\\w+"),
    times: fc.integer({ min: 1, max: 3 }),
  }),
  {
    weight: 2,
    arbitrary: fc.record({
      kind: is("game"),
      how: fc.constantFrom("silent", "unsaved", "quits", "link", "cut", "item"),
      command: fc.nat(2),
    }),
  },
  /** A journal or a card can't be written from some command on, and until the step has ended. */
  fc.record({ kind: is("disk"), file: fc.constantFrom(...JOURNALS, ...ids()), after: fc.nat(3) }),
  {
    weight: 2,
    arbitrary: fc.record({ kind: fc.constantFrom("restore", "damage", "delete"), back: fc.nat(5) }),
  },
  fc.record({ kind: fc.constantFrom("evolve", "import", "release") }),
);

const step = fc.record({
  who,
  game,
  /** Which game runs from here on; "copy" is the same save as it was at first, in another slot. */
  plays: fc.constantFrom("same", "same", "same", "this", "this", "none", "none", "copy"),
  does: fc.oneof(
    fc.record({ kind: is("shadowtrade"), pick }),
    fc.record({ kind: is("local"), picks: fc.tuple(pick, pick) }),
    fc.record({ kind: is("online"), picks: fc.tuple(pick, pick), other: game, hosts: fc.boolean() }),
    fc.record({ kind: fc.constantFrom("cancel", "arrivals", "title") }),
  ),
  trouble: fc.option(trouble, { freq: 4 }),
  /** Whether the timer gets to it before the player does the next thing. */
  syncs: fc.boolean(),
});
type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never;

const server = withRoomServer();
const seen = new Map<string, number>();

const outcomes = ({ desk }: TradingPlayer) =>
  Object.entries({
    shadowtrade: desk.shadowtrade.history,
    online: desk.online.steps.history,
    local: desk.local.steps.history,
  }).flatMap(([kind, history]) =>
    history.map(({ returned }) => `${kind} ${returned ? "called off" : "traded"}`),
  );

/** Plays the copy in the second slot, which no trade is about. */
async function visitCopy(player: TradingPlayer, game: GameId): Promise<void> {
  await player.quit();
  await player.desk.settle(game, false, async () => player.choose(game, 2));
  try {
    await player.play(game);
    await player.syncAll();
    await player.showArrivals();
  } finally {
    await player.quit();
    player.choose(game, 1);
  }
}

/** A game's save as it was before a step, and how many trades had ended by then. */
type Backup = { player: TradingPlayer; game: GameId; folder: string; ended: number };

function backUp(player: TradingPlayer, game: GameId): Backup {
  const folder = mkdtempSync(join(player.place.home, "backup-"));
  cpSync(player.card(game), folder, { recursive: true });
  return { player, game, folder, ended: outcomes(player).length };
}

/** Puts one in the save's place, unless a trade has ended since: nobody can help a player who wants both. */
async function restore({ player, game, folder, ended }: Backup): Promise<void> {
  await player.quit();
  await player.desk.settle(game, true, async () => {
    if (outcomes(player).length === ended) cpSync(folder, player.card(game), { recursive: true });
  });
}

/** The same for a save that is damaged, which no trade can settle with. */
async function restoreDamaged(backup: Backup): Promise<void> {
  const { player, game } = backup;
  await player.quit();
  const file = join(player.card(game), cardFileName(game));
  const whole = readFileSync(file);
  writeFileSync(file, "damaged");
  await restore(backup).catch(() => {});
  if (readFileSync(file).length < whole.length) writeFileSync(file, whole);
}

const NEW_TRAINER = 9;

/** The same for one that was deleted, and the copy played since, and a new game begun in its slot. */
async function restoreDeleted(backup: Backup): Promise<void> {
  const { player, game } = backup;
  await player.quit();
  const card = player.card(game);
  const last = await player.desk.settle(game, false, async () => {
    player.deleted.add(card);
    const { folder } = backUp(player, game);
    rmSync(card, { recursive: true });
    return folder;
  });
  await visitCopy(player, game).catch(() => {});
  putSave(card, game, { trainerId: NEW_TRAINER });
  await player.syncAll();
  await restore(backup).catch(() => {});
  if (readCard(card, game)?.trainerId === NEW_TRAINER) cpSync(last, card, { recursive: true });
  player.deleted.clear();
}

const RESTORES = { restore, damage: restoreDamaged, delete: restoreDeleted };

/** Has the running game evolve one of its party. */
async function evolve(player: TradingPlayer): Promise<void> {
  const party = player.playing && player.access(player.playing)?.read()?.model.party;
  const found = party?.find((one) => one && !one.shadow && one.species !== EVOLVED);
  if (found) await told(player, `become party 0 ${found.slot} ${EVOLVED}`, "save");
}

/** Brings each Pokémon that a trade has once more, as it was when it left. One that went for another may be. */
async function importAgain({ desk, access }: TradingPlayer): Promise<void> {
  for (const part of Object.values(desk.kinds).flatMap(({ steps }) => steps.parts)) {
    const { identity, data } = sentFrom(part);
    const isGone = part.received && !part.received.returned;
    if (!isGone && !desk.isClaimed({ game: part.game, identity }))
      await access(part.game)?.tradeGive(fromBase64(data));
  }
}

/** Gives up when nothing happens any more: a trade that is stuck is for the syncs to finish. */
async function until(players: TradingPlayer[], reached: () => unknown): Promise<void> {
  const since = Date.now();
  while (!reached() && players.every(({ alive }) => alive)) {
    if (Date.now() - Math.max(since, ...players.map(({ lastChange }) => lastChange)) > 200) return;
    await sleep(2);
  }
}

async function meet(players: TradingPlayer[], games: GameId[], picks: number[]): Promise<void> {
  const rooms = () => players.map(({ desk }) => desk.online.view().room);
  await players[0]!.desk.online.open(games[0]!, null);
  await players[1]!.desk.online.open(games[1]!, rooms()[0]?.code ?? "");
  for (const [i, player] of players.entries())
    player.desk.online.offer(candidate(player, games[i]!, false, picks[i]!));
  await until(players, () => rooms().every((room) => room?.canReady));
}

/** Sets a trouble up; gives what ends it. */
function arm(player: TradingPlayer, trouble: Step["trouble"]): () => void {
  if (trouble?.kind === "server") {
    const { how, action, times } = trouble;
    player.patience = 100;
    return server().fail(
      new RegExp(`/(${action})$`),
      how === "refuse" || how === "proxy" ? { status: how === "proxy" ? 404 : 503, body: null } : how,
      times,
    );
  }
  if (trouble?.kind === "cut") player.cutAfter(trouble.after);
  if (trouble?.kind === "release" && player.playing) player.place.tell("next-command released");
  let mend = () => {};
  if (trouble?.kind === "disk") {
    let commands = trouble.after;
    const breakIt = () => {
      if (commands-- !== 0) return;
      const { file } = trouble;
      mend = isGameId(file) ? player.breakCard(file) : player.breakJournal(file);
      if (player.playing) player.place.tell("next-command unsaved");
    };
    breakIt();
    player.onCommand = breakIt;
  }
  if (trouble?.kind === "game") {
    let commands = trouble.command;
    player.onCommand = () => {
      if (!player.playing || commands-- !== 0) return;
      if (trouble.how === "quits") void sleep(2).then(player.quit);
      else if (trouble.how === "cut") setImmediate(() => player.cutAfter(1));
      else if (trouble.how === "link")
        setImmediate(() => player.playing && player.story.live.link.socket?.destroy());
      else if (trouble.how === "item")
        player.place.tell("menu", "hold party 0 1 200", "hold box 0 0 200", "field");
      else player.place.tell(`next-command ${trouble.how}`);
    };
  }
  return () => mend();
}

async function carryOut(players: TradingPlayer[], { who, game, does, trouble }: Step): Promise<void> {
  const [player, other] = [players[who]!, players[1 - who]!];
  const { shadowtrade, local } = player.desk;
  if (does.kind === "online") {
    const order = <T>(both: T[]): T[] => (does.hosts ? both : both.toReversed());
    await meet(order([player, other]), order([game, does.other]), does.picks);
  }
  if (does.kind === "local") {
    local.open();
    for (const [i, game] of ids().entries()) local.pick(game, candidate(player, game, false, does.picks[i]!));
  }
  const calm = arm(player, trouble);
  try {
    if (does.kind === "shadowtrade")
      await shadowtrade.offer(player.access(game)!, candidate(player, game, true, does.pick));
    else if (does.kind === "cancel") await shadowtrade.cancel(shadowtrade.entries[0]?.tradeId ?? "");
    else if (does.kind === "local") await local.trade();
    else if (does.kind === "title" && player.playing) player.place.tell("title", "continue");
    else if (does.kind === "online") {
      for (const { desk } of players) desk.online.ready();
      await until(players, () => players.every(({ desk }) => desk.online.view().room?.last));
    }
    await player.showArrivals();
  } finally {
    calm();
  }
}

async function holds(steps: Step[]): Promise<void> {
  const players = [0, 1].map(countedPlayer);
  try {
    const before = census(players);
    for (const player of players) {
      for (const game of ids()) cpSync(player.card(game), player.card(game, 2), { recursive: true });
    }
    const backups: Backup[] = [];
    for (const step of steps) {
      const player = players[step.who]!;
      backups.unshift(backUp(player, step.game));
      if (step.plays === "none") await player.quit();
      else if (step.plays === "copy") await visitCopy(player, step.game).catch(() => {});
      else if (step.plays === "this" && player.playing !== step.game) await player.play(step.game);
      // Refusals are part of it: only where the Pokémon end up counts.
      await carryOut(players, step).catch(() => {});
      if (step.trouble?.kind === "import") await importAgain(player);
      if (step.trouble?.kind === "evolve") await evolve(player);
      if (step.trouble && "back" in step.trouble) {
        const { kind, back } = step.trouble;
        const own = backups.filter((one) => one.player === player && one.game === step.game);
        const [newest] = own;
        const chosen = own.filter(({ ended }) => ended === outcomes(player).length)[back] ?? newest!;
        await RESTORES[kind](chosen).catch(() => {});
      }
      for (const one of players) {
        Object.assign(one, { patience: 15_000, onCommand: null }).cutAfter(Number.POSITIVE_INFINITY);
        if (!one.alive) one.restart();
        if (step.syncs) await one.syncAll();
        one.desk.online.leave();
      }
    }
    expect(await allEnded(players, server())).toEqual([[], before]);
    expect(census(players, 2)).toEqual(before);
    for (const outcome of players.flatMap(outcomes)) seen.set(outcome, (seen.get(outcome) ?? 0) + 1);
  } finally {
    for (const player of players) await player.remove();
    server().trades.pool.trades.clear();
    server().trades.rooms.clear();
  }
}

test("whatever goes wrong, every Pokémon ends up in exactly one place", {
  timeout: 60_000 + RUNS * 40_000,
}, async () => {
  const steps = fc.array(step, { minLength: 1, maxLength: 14, size: "max" });
  await fc.assert(fc.asyncProperty(steps, holds), { numRuns: RUNS, seed: SEED, endOnFailure: RUNS < 100 });
  if (!process.env.TRADE_RUNS) return;
  console.log(seen);
  // Runs in which nothing was traded would hold too; a few short ones may well be such.
  expect(seen.size).toBeGreaterThan(0);
});
