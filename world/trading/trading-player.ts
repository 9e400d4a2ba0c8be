import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { attempt } from "../../src/main/files/files.ts";
import { askRoomServer } from "../../src/main/room-server/request.ts";
import { cardAccess } from "../../src/saves/access/card-access.ts";
import { liveAccess } from "../../src/saves/access/live-access.ts";
import type { SaveAccess } from "../../src/saves/access/save-access.ts";
import { slotName } from "../../src/saves/card-folders.ts";
import { cardFileName } from "../../src/saves/files/card-files.ts";
import { readCard } from "../../src/saves/model/card.ts";
import { everyPokemon } from "../../src/saves/model/save-model.ts";
import type { TradeReceiver } from "../../src/saves/pokemon/problems.ts";
import { type GameId, ids } from "../../src/settings/games.ts";
import { takingAll } from "../../src/trades/pokemon.ts";
import { openTradeDesk } from "../../src/trades/trade-desk.ts";
import { installedGames } from "../port/installed-game.ts";
import { firstCard, runningStory } from "../saves/running.ts";
import type { SaveContent } from "../saves/saves.ts";

/**
 * A launcher's trades without the launcher around them, so that several can meet in one process: real cards,
 * journals, games and connections. `TEKO_TELEMETRY_URL` names their room server.
 */

export type TradingPlayer = ReturnType<typeof tradingPlayer>;
type Story = Awaited<ReturnType<typeof runningStory>>;

const CHANGES = ["take", "give", "restore", "tradeTake", "tradeGive", "evolve", "arrive"] as const;

/** A folder where a file is to be written. */
function putInTheWay(path: string): () => void {
  mkdirSync(path, { recursive: true });
  return () => rmSync(path, { recursive: true, force: true });
}

export function tradingPlayer(saves: Partial<Record<GameId, SaveContent>>) {
  const place = installedGames();
  const journals = join(place.home, "journals");
  const linkFile = join(place.home, "link");
  mkdirSync(journals);
  place.open();
  for (const game of ids()) place.save(firstCard(place, game), game, saves[game]);
  let playing: { game: GameId; story: Story | null } | null = null;
  let lives = 0;
  let writesLeft = Number.POSITIVE_INFINITY;

  const slots = { colosseum: 1, xd: 1 };
  const card = (game: GameId, slot = slots[game]): string => join(place.cards[game], slotName(slot));

  function reach(game: GameId): SaveAccess | null {
    if (playing?.game !== game) return cardAccess({ game, saveDir: card(game) });
    const live = playing.story?.live;
    // The link outlives a cut here, and keeps its picture until it hears of the end; a new launcher has none.
    if (live?.link.socket?.destroyed) return null;
    return live?.current()?.head.loaded ? liveAccess({ game, live }) : null;
  }

  /** One run of the launcher. Once it is cut, nothing it still tries reaches a file, a game or the server. */
  function start() {
    const door = join(place.home, `run-${++lives}`);
    let alive = true;
    symlinkSync(journals, door);

    function cut(): void {
      if (!alive) return;
      alive = false;
      writesLeft = Number.POSITIVE_INFINITY;
      rmSync(door);
      writeFileSync(door, "");
      desk.online.room?.session.socket.drop();
      playing?.story?.live.link.socket?.destroy();
      desk.online.leave();
    }
    const wrote = (): void => {
      player.lastChange = Date.now();
      if (alive && --writesLeft <= 0) cut();
    };
    const mustLive = (): void => {
      if (!alive) throw new Error("The launcher is gone.");
    };

    function accessFor(game: GameId): SaveAccess {
      const access = alive && reach(game);
      if (!access) throw new Error(`No ${game} save now.`);
      for (const name of CHANGES) {
        const change: ((...given: never[]) => Promise<unknown>) | undefined = access[name];
        const guarded = async (...given: never[]) => {
          mustLive();
          if (access.mode === "card" && playing?.game === game) throw new Error("The game has its card.");
          player.onCommand?.(name, game);
          return change?.(...given).finally(wrote);
        };
        if (change) Object.assign(access, { [name]: guarded });
      }
      return access;
    }

    const desk = openTradeDesk({
      dataFolder: door,
      launcher: "1.0.0",
      log: (line) => alive && player.log.push(line),
      async ask(path, { body }) {
        mustLive();
        return askRoomServer(path, { body, limit: player.patience }).finally(wrote);
      },
      access: { shadowtrade: accessFor, "online-trades": accessFor, "local-trades": accessFor },
      receiverFor: (game) => ({ ...takingAll(game), ...player.takes[game] }),
      saveNow: (game) => reach(game)?.read()?.model ?? null,
      slotInUse: (game) => slots[game],
      hasSave: (game, slot) => existsSync(card(game, slot)),
      trainerIn: (game, slot) => attempt(() => readCard(card(game, slot), game))?.trainerId,
      canBeRestored: (game, slot) => player.deleted.has(card(game, slot)),
      describe: async () => ({ lines: [], art: [] }),
      onChange: wrote,
      onSaveChanged() {},
    });
    return { desk, accessFor, cut, isAlive: () => alive };
  }
  let run = start();

  const player = {
    place,
    journals,
    /** The save of each game that is reached on its card. */
    slots,
    card,
    /** Has a game play another of its saves. */
    choose(game: GameId, slot: number): void {
      slots[game] = slot;
      writeFileSync(join(place.cards[game], "card-slot"), `${slot}\n`);
    },
    /** The cards whose saves are deleted, and can be restored. */
    deleted: new Set<string>(),
    log: [] as string[],
    /** What the settings turn off. */
    takes: {} as Partial<Record<GameId, Partial<TradeReceiver>>>,
    /** For the server's answers, in milliseconds. */
    patience: 15_000,
    lastChange: 0,
    /** Called as a save is about to be asked for a change. */
    onCommand: null as ((name: (typeof CHANGES)[number], game: GameId) => void) | null,
    get desk() {
      return run.desk;
    },
    get alive() {
      return run.isAlive();
    },
    get playing(): GameId | null {
      return playing?.game ?? null;
    },
    get story(): Story {
      return playing!.story!;
    },
    access: (game: GameId) => attempt(() => run.accessFor(game)),
    /** On the card, in the party and the boxes. */
    pokemon: (game: GameId, slot?: number) => everyPokemon(readCard(card(game, slot), game)!),

    /** Cuts the launcher off after so many more writes, answers and changes of a view. */
    cutAfter(writes: number): void {
      writesLeft = writes;
    },
    cut: (): void => run.cut(),
    /** These keep a journal or a card from being written, until what they give is called. */
    breakJournal: (folder: string) => putInTheWay(join(journals, folder, "state.json.tmp")),
    breakCard: (game: GameId) => putInTheWay(join(card(game), `${cardFileName(game)}.${process.pid}.new`)),
    restart(): void {
      run.cut();
      run = start();
    },

    async play(game: GameId, env: Record<string, string> = {}): Promise<void> {
      await player.quit();
      const now: NonNullable<typeof playing> = { game, story: null };
      playing = now;
      // A change of the card that is under way ends first.
      await nextTurn();
      now.story = await runningStory(place, game, { TEKO_LINK_FILE: linkFile, ...env });
      writeFileSync(linkFile, now.story.live.link.environment().TEKO_LINK);
    },
    /** Ends the game where it stands, without saving. */
    async quit(): Promise<void> {
      const ending = playing;
      await ending?.story?.stop();
      if (playing === ending) playing = null;
    },
    async syncAll(): Promise<void> {
      const { shadowtrade, online, local } = run.desk;
      await Promise.allSettled([shadowtrade.sync(), online.sync(), local.sync()]);
    },
    showArrivals: async (): Promise<void> =>
      playing ? run.desk.arrivals.deliver(playing.game, player.access(playing.game)) : undefined,
    async remove(): Promise<void> {
      run.cut();
      await player.quit();
      place.remove();
    },
  };
  return player;
}
