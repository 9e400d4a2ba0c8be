import { saidLine } from "../main/programs/failure-lines.ts";
import type { TaskError } from "../main/tasks/task-error.ts";
import {
  buildCrashed,
  crashSiteNames,
  errorSummary,
  failedStep,
  failedTheSameWay,
  sameCompilerCrash,
  sameToolException,
} from "./failed-alike.ts";
import { hinted } from "./failures.ts";

/** Builds again, more gently each time, while it is chance that stops the build. */

/** One build's story, shared by all its tries. */
export type SteadyRecord = {
  /** How many steps the next try runs at once. */
  jobs: number;
  /** The failed tries, oldest first, since the build began or its compiler was replaced. */
  failures?: TaskError[];
  fullJobs?: number;
  /** The failure after which the tools were set up again. */
  repairedAfter?: TaskError;
};

type Options = {
  /** Its answer tells whether the player has pressed Stop since. */
  watchStop: () => () => boolean;
  toolsMissing: () => boolean;
  log: (line: string) => void;
  /** How often in a row Windows may fail to start a program. */
  dllRetries?: number;
  /** Sets the tools up again, when the compiler itself seems damaged. */
  repairTools?: (error: TaskError) => Promise<unknown>;
  /** Where the build tools lie, for the player's antivirus. */
  folder?: string;
};

/** A computer that falters under full load often gets through with a quarter of it; null below two jobs. */
export function fewerJobs(jobs: number): number | null {
  const now = Math.floor(jobs) || 1;
  if (now <= 2) return null;
  return now > 8 ? Math.max(2, Math.ceil(now / 4)) : 2;
}

type CrashDetails = {
  /** The tools were set up again already. */
  repaired?: boolean;
  /** Why they could not be. */
  failed?: string;
  /** They are the player's own. */
  own?: boolean;
  folder?: string;
};

export function compilerCrashError(error: TaskError, details: CrashDetails): TaskError {
  const { repaired, failed, own, folder = "the build tools folder" } = details;
  const sites = crashSiteNames(error);
  const damaged = `The compiler crashed at the same places each time (${sites}), so it is most likely damaged`;
  const tell = (message: string) => hinted(message, "damaged-compiler", error.output);
  if (own) {
    return tell(
      `${damaged}. It is in your own MSYS2 (TEKO_MSYS2_ROOT): install its GCC again, or remove TEKO_MSYS2_ROOT to use the launcher's build tools, then try again.`,
    );
  }
  if (repaired) {
    return tell(
      `The compiler crashes at the same places (${sites}) even after the launcher set it up again, so something on this computer is breaking it. Antivirus or other security software usually causes this, or another program that loads its own DLLs into every other one (overlays and screen recorders): allow ${folder} in your antivirus, close such programs, restart the computer, and try again. If it still crashes, test the memory (such as with MemTest86), turn off any overclock or XMP/EXPO memory profile, and update your motherboard's BIOS.`,
    );
  }
  if (failed) return tell(`${damaged}, and the launcher could not set the build tools up again: ${failed}`);
  return tell(`${damaged}. Set up the build tools again, then try again.`);
}

const TELLING = /\bFAILED: |\wError: |Segmentation fault|failed due to signal|exited with code/;

function unstableBuildError(tries: readonly TaskError[], jobs: number): TaskError {
  const last = tries.at(-1);
  const steps = new Set(tries.map(failedStep).filter((step) => step !== null)).size;
  const said = saidLine(last, TELLING);
  const different = steps > 1 ? `, ${steps} different steps` : "";
  const story = `${tries.length} tries${different}, down to ${jobs} jobs at once${said ? `; last: ${said}` : ""}`;
  const message = `The build kept stopping at a different step each time (${story}). A build stops at random like this when the computer itself isn't stable under full load, not because of the game: its programs crash or report errors that can't happen. Update your motherboard's BIOS (Intel 13th and 14th generation Core processors need Intel's 2024 fix), turn off any overclock or XMP/EXPO memory profile, and test the memory (such as with MemTest86). Then press Install again: the build carries on from where it stopped.`;
  return hinted(message, "unstable-pc", last?.output);
}

/** Where a try stopped. Without a step, what it said is all that tells a real error from a random one. */
function whereItStopped(error: TaskError): string {
  const step = failedStep(error);
  return step === null ? ` (${errorSummary(error)})` : ` at ${step.split(/[\\/]/).at(-1)}`;
}

/** Runs `compile` until it gets through, fails for a real reason, or can't be made any gentler. */
export async function buildSteadily<T>(
  compile: (jobs: number) => Promise<T>,
  record: SteadyRecord,
  options: Options,
): Promise<T> {
  const { watchStop, toolsMissing, log, dllRetries = 2, repairTools, folder } = options;
  record.failures ??= [];
  record.fullJobs ??= record.jobs;
  /** Tries since the jobs last changed, of which only those that Windows didn't start repeat. */
  let tries = 1;
  for (;;) {
    const wasStopped = watchStop();
    let error: TaskError;
    try {
      return await compile(record.jobs);
    } catch (thrown) {
      error = thrown as TaskError;
    }
    if (wasStopped() || error.blockedTool || toolsMissing()) throw error;
    // The system refused something around the build, such as to move a folder: no program failed by chance.
    if (error.code) throw error;

    if (error.buildHint === "dll-init-failed") {
      if (tries > dllRetries) throw error;
      log(
        "Windows could not start one of the build's programs (0xC0000142). Building again with fewer programs at once…",
      );
      record.jobs = 2;
      tries++;
      continue;
    }
    if (error.buildHint) throw error;

    const { failures, repairedAfter } = record;
    const crashes = repairedAfter ? [repairedAfter, ...failures] : failures;
    if (crashes.some((earlier) => sameCompilerCrash(earlier, error))) {
      if (!repairTools || repairedAfter) {
        throw compilerCrashError(error, { repaired: Boolean(repairedAfter), folder });
      }
      log(
        `The compiler crashed at the same places again (${crashSiteNames(error)}). A computer that isn't stable crashes at other places each time, so the compiler itself is most likely damaged. Setting the build tools up again…`,
      );
      await repairTools(error);
      Object.assign(record, { repairedAfter: error, failures: [], jobs: record.fullJobs });
      tries = 1;
      continue;
    }

    const before = failures.at(-1);
    if (before && (failedTheSameWay(before, error) || sameToolException(before, error))) throw error;
    failures.push(error);
    const fewer = fewerJobs(record.jobs);
    if (fewer === null) throw failures.length > 1 ? unstableBuildError(failures, record.jobs) : error;
    const verb = buildCrashed(error) ? "crashed" : "stopped";
    log(
      `The build ${verb}${whereItStopped(error)} with ${record.jobs} jobs at once. Building again with ${fewer}, carrying on from where it stopped…`,
    );
    record.jobs = fewer;
    tries = 1;
  }
}

/** Whether the build stopped at random before it got through. */
export const builtUnsteadily = ({ failures = [] }: SteadyRecord): boolean =>
  failures.length > 1 || failures.some(buildCrashed);
