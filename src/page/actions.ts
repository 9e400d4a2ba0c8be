import type { StateRecord } from "../main/state-record.ts";
import { type Teko, teko } from "./bridge.ts";
import { refresh, sync } from "./draw.ts";
import { errorText } from "./errors.ts";
import { setConsoleFollowing } from "./log-drawer.ts";
import { setMessage, showError } from "./message-bar.ts";
import { current } from "./record.ts";
import { services } from "./services.ts";

/** The bridge's methods that can be asked without saying more. */
export type ActionMethod = {
  [Method in keyof Teko]: Teko[Method] extends () => Promise<unknown> ? Method : never;
}[keyof Teko];

const BUILDS: ReadonlySet<ActionMethod> = new Set([
  "installPort",
  "installTextures",
  "installModelTextures",
  "makePbrModels",
  "makeUsumModels",
  "build",
  "setupGame",
  "prepareGame",
  "updateAndPlay",
  "updatePort",
]);
const TASKS: ReadonlySet<ActionMethod> = new Set([...BUILDS, "launchGame", "play", "playPrevious"]);

/** Whether an action builds the game or needs its build tools. */
function needsBuild(method: ActionMethod): boolean {
  if (method !== "launchGame") return BUILDS.has(method);
  const record = current();
  if (!record) return false;
  const updates = record.config.settings.autoUpdate === true && record.game.needsUpdate;
  return !record.binaryReady || !record.hdVisualsReady || updates;
}

/** Whether the folder would doom what an action builds. */
function folderStops(method: ActionMethod): boolean {
  const problem = current()?.pathProblem;
  return Boolean(problem && (method === "build" || !problem.rebuildOnly)) && needsBuild(method);
}

const isStateRecord = (answer: unknown): answer is StateRecord =>
  typeof answer === "object" && answer !== null && "config" in answer;

/** The setup step on screen moves on once what it asked for is there. */
function moveSetupOn(method: ActionMethod): void {
  const record = current();
  const step = services.wizardStep();
  if (!record || !step) return;
  const gotFiles = method === "installPort" || method === "chooseRepo";
  if (gotFiles && record.repoReady && record.tools.ready && step === 1) services.setWizardStep(2);
  if (method === "chooseRom" && record.romReady && step === 2) services.setWizardStep(3);
}

/** How often the player has pressed Stop: what ends by it says so, but has not failed. */
let stops = 0;

/**
 * Runs one request that changes what the launcher has or does, and draws what came of it.
 * `repeat` begins it anew after a failure that may pass.
 */
export async function action(method: ActionMethod, repeat = () => runAction(method)): Promise<void> {
  setMessage("");
  if (folderStops(method) && services.showPathProblem()) return;
  if (TASKS.has(method)) setConsoleFollowing(true);
  const game = current()?.currentGame.id;
  const stopsBefore = method === "stop" ? ++stops : stops;
  try {
    const answer = await (teko[method] as () => Promise<unknown>)();
    if (isStateRecord(answer)) refresh(answer);
    await sync();
    moveSetupOn(method);
    const record = current();
    if (!record) return;
    refresh(record);
    const { id, name } = record.currentGame;
    if (method === "chooseRom" && id !== game) {
      setMessage(`That's your ${name} disc, so the launcher switched to ${name}.`);
    }
  } catch (error) {
    const text = errorText(error);
    if (stops > stopsBefore) setMessage(text);
    else showError(error, repeat);
    await sync();
    const { pathProblem, tools } = current() ?? {};
    if (text === pathProblem?.message) services.showPathProblem();
    // An update of macOS can take Apple's tools away, long after the setup steps.
    if (text === tools?.message && !tools.appleReady) services.openMacHelp();
  }
}

/** Has a button run an action; a failure of the action itself is shown too. */
export const runAction = (method: ActionMethod): void => void action(method).catch(showError);
