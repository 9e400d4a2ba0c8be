import { stayAwake } from "../awake.ts";
import { writeTrouble } from "../files/write-trouble.ts";
import { dataFolder } from "../folders.ts";
import { log, startNewLog } from "../logs/log.ts";
import { activeGame, config } from "../preferences.ts";
import { offerOpengl } from "../reports/opengl-offer.ts";
import { clearReportOffer, offerReport } from "../reports/report-offer.ts";
import { asError, refusedForNow, type TaskError } from "./task-error.ts";
import { hooks } from "./task-hooks.ts";
import type { TaskKind } from "./task-kinds.ts";
import { pushActivity, slots, watchStop } from "./task-slots.ts";

/** Causes outside the game that the message says how to mend: no log tells the developers more of them. */
const SELF_EXPLAINED: ReadonlySet<string> = new Set(["disk-full", "mandatory-aslr", "dll-init-failed"]);

export const playLabel = (): string => `Play ${activeGame().name}`;

/** The same failure told more clearly, when the build tools know its cause. */
async function hinted(error: TaskError): Promise<TaskError | null> {
  try {
    return await hooks.hintedError(error, { dataFolder: dataFolder(), gameFolder: config.repo });
  } catch {
    return null;
  }
}

/** The log has how the program ended; the player knows why it did. */
const stopped = (cause: TaskError): TaskError =>
  Object.assign(new Error("Stopped before it was finished. Start it again whenever you like.", { cause }), {
    activityLogged: true,
  });

/** Runs the launcher's one long piece of work at a time, under the label the player reads. */
export async function exclusive<T>(
  kind: TaskKind,
  label: string,
  callback: () => Promise<T> | T,
  newLog = false,
): Promise<T> {
  // Nothing is awaited before the slot is taken, so two requests never both pass.
  if (slots.operation || slots.active || slots.preparingTools) {
    throw refusedForNow("Wait for the current task to finish, or stop it first.");
  }
  if (newLog) {
    startNewLog();
    // The log that the one would send is gone, and the other was for the play before.
    clearReportOffer();
    offerOpengl();
  }
  const mayRest = stayAwake();
  const wasStopped = watchStop();
  slots.operation = { kind, label, detail: "Starting…", percent: null, startedAt: Date.now() };
  pushActivity();
  try {
    await hooks.endOldVersionRemoval();
    return await callback();
  } catch (thrown) {
    const hint = await hinted(asError(thrown));
    const error = hint ?? writeTrouble(thrown);
    if (!error.activityLogged) {
      // The page opens the log on a cross, which would tell no more of what the player puts right.
      log(`${error.noReport ? "" : "✕ "}${label}: ${error.message}`);
      error.activityLogged = true;
    }
    if (hint || SELF_EXPLAINED.has(error.buildHint ?? "")) throw error;
    if (wasStopped()) throw stopped(error);
    offerReport(kind, label, error);
    throw error;
  } finally {
    mayRest();
    slots.operation = null;
    pushActivity();
    if (config) hooks.broadcastOnline();
  }
}
