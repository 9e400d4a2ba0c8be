/** Gives a story the other heroes' models. What can't be made is logged and left out: the game then uses the disc's. */
import { join } from "node:path";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { taskProgress } from "../../main/tasks/task-slots.ts";
import { jobWorker } from "../../main/workers/workers.ts";
import type { Run } from "../../play/run.ts";
import { recordOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { markerOf } from "../made-once.ts";
import type { HeroFileOperations } from "./hero-files.worker.ts";
import { knownFolder } from "./known-folders.ts";

const builder = jobWorker<HeroFileOperations>({
  name: "hero-files",
  ended: "The work stopped before it was done.",
});

const FIELD_MODELS = {
  xd: { root: "hero-field", variable: "TEKO_HERO_FIELD", what: "field models for XD" },
  colosseum: { root: "hero-snag", variable: "TEKO_HERO_SNAG", what: "Snag Machine motions" },
};

function withoutThem(what: string, error: unknown): null {
  log(`The heroes' ${what} couldn't be made: ${asError(error).message}`);
  return null;
}

function madeFolder(
  operation: keyof HeroFileOperations,
  rom: string,
  game: GameId,
  root: string,
): Promise<string> {
  const job = { rom, game, root: join(dataFolder(), root) };
  return knownFolder(job, () => {
    // For the first play of a disc, and after an update of the launcher.
    taskProgress("Preparing the heroes…");
    return builder.ask(operation, job);
  });
}

function makeFieldModels(rom: string, game: GameId): Promise<string | null> {
  const { root, what } = FIELD_MODELS[game];
  return madeFolder("fieldModels", rom, game, root).catch((error) => withoutThem(what, error));
}

/** Says which of someone's rides are missing, from the failures that their folder's marker keeps. */
function logRideFailures(who: string, failures: unknown): void {
  const each = Object.entries(recordOf(failures)).map(([ride, why]) => `${ride}: ${why}`);
  if (each.length) log(`${who}'s rides between places couldn't all be made: ${each.join("; ")}`);
}

async function makeVehicles(rom: string, game: GameId): Promise<string | null> {
  try {
    const folder = await madeFolder("rides", rom, game, `hero-vehicles-${game}`);
    for (const [hero, failures] of Object.entries(recordOf(markerOf(folder).failed)))
      logRideFailures(hero, failures);
    return folder;
  } catch (error) {
    return withoutThem("rides between places", error);
  }
}

/** Whoever is chosen on the Customize page: a save made as another hero needs them too. */
export async function heroModels({
  game,
  disc,
  variables,
}: Pick<Run, "game" | "disc" | "variables">): Promise<void> {
  if (!game.features.has("playAs")) return;
  const [rides, models] = await Promise.all([makeVehicles(disc, game.id), makeFieldModels(disc, game.id)]);
  if (models) variables[FIELD_MODELS[game.id].variable] = models;
  if (rides) variables.TEKO_HERO_VEHICLES = rides;
}
