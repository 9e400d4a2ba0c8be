/** The thread that reads heroes for the Customize page, and trainers for the Story editor's portraits. */
import { log } from "../../main/logs/log.ts";
import { keptWorker } from "../../main/workers/workers.ts";
import type { PosedModel } from "../../pokedex/entries.ts";
import type { GameId } from "../../settings/games.ts";
import type { ReaderOperations } from "./hero-look.worker.ts";

export const reader = keptWorker<ReaderOperations>({
  name: "hero-look",
  ended: "Customize was closed.",
  failed: ({ message }) => log(`Customize: ${message}`),
});

/** Drops all that it has read; the next request starts it again. */
export const heroStopWorker = (): void => reader.end();

/** The battle model in an archive of the disc, held at the first frame of its idle. */
export const trainerModel = (rom: string, game: GameId, file: string): Promise<PosedModel> =>
  reader.ask("trainer", rom, game, file);
