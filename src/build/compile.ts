/*
 * Builds one version of a game and decides what to do when that fails. compileGame prepares the
 * environment once, then buildSteadily calls compileOnce for each try with the number of jobs it
 * chooses. If that fails for no known reason while a unit cache was in use, a second round runs
 * without caches. Both rounds share one SteadyRecord, which carries the jobs and failures from try
 * to try and in the end tells whether the computer seemed unstable.
 */
import { cpus, totalmem } from "node:os";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { launch } from "../main/programs/child-runner.ts";
import { asError, type TaskError } from "../main/tasks/task-error.ts";
import { watchStop } from "../main/tasks/task-slots.ts";
import { buildCommand } from "../port/commands.ts";
import { buildJobs } from "../port/jobs.ts";
import { buildFolder, buildSafely } from "../port/versions/build-transaction.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { holdCardsInside, moveBuildKeepingSaves } from "../saves/slots/move-saves.ts";
import type { GameRelease } from "../settings/game-source.ts";
import { ofSource } from "../settings/games.ts";
import { clearUnits, withBuildCaches, withoutCaches } from "./caches.ts";
import { blockedToolError, deletedToolsError } from "./failures.ts";
import { buildSteadily, builtUnsteadily, type SteadyRecord } from "./steadier.ts";
import { buildToolsFolder, hintedError, toolEnv, toolsStatus } from "./tools/prepare-tools.ts";
import { repairBuildTools } from "./tools/repair-tools.ts";
import { missingTools, rootFor } from "./tools/tool-files.ts";

/** Compiles a game version, again where the computer, the compiler or a cache got in the way. */

type Environment = NodeJS.ProcessEnv;
type Version = { root: string; source: GameRelease; card: string };

const DLL_INIT_RETRIES = 2;

/** With its own tools in use, the player's computer may lack the launcher's without harm. */
const usesOwnTools = (): boolean => toolsStatus().mode === "own";
/**
 * A function, not a value, because tools can disappear while a build runs; it is asked again after
 * a failure.
 */
const lacksTools = (): boolean => !usesOwnTools() && Boolean(missingTools(dataFolder())?.length);

/** How many steps run at once, unless the player has said. */
function withJobs(env: Environment): Environment {
  // An empty JOBS counts as not set and is replaced below.
  if (env.JOBS) return env;
  const cores = cpus().length;
  const jobs = buildJobs(cores, totalmem());
  // Told only when the number is lowered: 4 jobs on 8 cores is logged, 8 on 8 is not.
  if (jobs < cores) {
    const memory = (totalmem() / 1024 ** 3).toFixed(1);
    log(
      `Building with ${jobs} jobs at once instead of ${cores}, as this computer has ${memory} GB of memory.`,
    );
  }
  return { ...env, JOBS: String(jobs) };
}

/** Why a build failed, as clearly as it can be told. */
function explained(error: TaskError): TaskError {
  const deleted = () => (usesOwnTools() ? null : deletedToolsError(dataFolder()));
  const blocked = () => blockedToolError(dataFolder(), error.output ?? []);
  // The first explanation found wins. The later ones are functions, so the tools folder is looked
  // at only when the hint gives nothing; without any, the error stays as it was.
  return hintedError(error) ?? deleted() ?? blocked() ?? error;
}

function compileOnce({ root, source, card }: Version, environment: Environment) {
  const game = ofSource(source);
  const { command, args, cwd, env } = buildCommand(root, process.platform, environment, game.id);
  const run = async () => {
    try {
      return await launch(command, args, { cwd, env }, "build", `Build ${game.name}`);
    } catch (error) {
      // Explained here, inside the run, so that buildSafely, buildSteadily and compileGame all get
      // the explained error and can decide by it.
      throw explained(asError(error));
    }
  };
  const options = {
    backups: backupRoot(),
    source,
    toolFolder: usesOwnTools() ? null : rootFor(dataFolder()),
    moveBuild: moveBuildKeepingSaves,
  };
  // The hold on the cards goes around the whole of buildSafely, not just the compiler's run,
  // because the build folder itself may be moved in there.
  return holdCardsInside(buildFolder(root), () => buildSafely(root, card, run, options));
}

/**
 * The jobs of each try replace the JOBS in env, which only gave the record its starting number.
 */
const compileSteadily = (version: Version, env: Environment, record: SteadyRecord) =>
  buildSteadily((jobs) => compileOnce(version, { ...env, JOBS: String(jobs) }), record, {
    watchStop,
    toolsMissing: lacksTools,
    log,
    dllRetries: DLL_INIT_RETRIES,
    repairTools: repairBuildTools,
    folder: buildToolsFolder(),
  });

export async function compileGame(version: Version) {
  // Taken before the first await, so that a stop while the caches are being prepared counts too.
  const wasStopped = watchStop();
  // Ninja puts finished and total steps before each line, such as "[12/340] ". Set after the
  // spread, it wins over a value from the player's environment.
  const base = toolEnv({ ...process.env, NINJA_STATUS: "[%f/%t] " });
  const env = withJobs(await withBuildCaches(base, version.root));
  // A JOBS that is no number, or 0, starts at 2.
  const steady: SteadyRecord = { jobs: Number(env.JOBS) || 2 };
  const result = await compileSteadily(version, env, steady).catch((error: TaskError) => {
    const causeKnown = error.buildHint || error.blockedTool || error.code || lacksTools();
    // A run without the cache costs another build, so it happens only if a cache was in use, the
    // player didn't stop the build and nothing else explains the failure.
    if (!env.TEKO_UNIT_CACHE || wasStopped() || causeKnown) throw error;
    return compileWithoutCaches(version, env, steady);
  });
  // buildSteadily updates the record in place, so it is read only now; a build that failed for
  // good has thrown before this.
  if (builtUnsteadily(steady)) tellUnsteady(steady);
  return result;
}

/** A damaged cache fails every build through it. */
async function compileWithoutCaches(version: Version, env: Environment, steady: SteadyRecord) {
  log("The build failed with the compiler cache. Building again without it…");
  // If this fails as well, the error leaves from here and the cache is kept, as nothing has shown
  // it to be at fault.
  const result = await compileSteadily(version, withoutCaches(env), steady);
  // Asks process.env, not env, where withBuildCaches may have put the launcher's own cache. A
  // value here means the player chose the cache, and that one is never emptied.
  if (process.env.TEKO_UNIT_CACHE === undefined) {
    try {
      await clearUnits(dataFolder());
    } catch (error) {
      log(`Could not empty the compiler cache: ${asError(error).message}`);
    }
    log(
      "The build got through without the compiler cache, so the cache of compiled game code starts again empty: something in it was damaged.",
    );
  }
  return result;
}

function tellUnsteady({ jobs, failures = [] }: SteadyRecord): void {
  // One failure reads "once", two read "2 times"; jobs is the number that the successful try ran
  // with.
  const count = failures.length === 1 ? "once" : `${failures.length} times`;
  log(
    `The build got through with ${jobs} jobs at once after stopping partway ${count}. If it keeps doing that, the computer may not be stable under full load: updating the motherboard's BIOS or turning off an overclock or XMP/EXPO memory profile usually helps.`,
  );
}
