/*
 * Runs an update as one Flow object in updates.flow, whose phase goes from launcher to restart,
 * game, other and done, or ends in error. startUpdate builds it, and advanceUpdate must be called
 * again as the state changes, since it moves on a launcher download and any step that waits. A
 * copy in storage bridges the restart, after which resumeUpdate builds the flow anew. Steps
 * compare updates.flow with their own flow after awaiting, because it may have been replaced
 * meanwhile.
 */
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import { messageText, setMessage } from "../../../page/message-bar.ts";
import { chosenGame, current } from "../../../page/record.ts";
import { services } from "../../../page/services.ts";
import { chooseGame } from "../../../play/page/game-choice.ts";
import { recordOf, textOf } from "../../../rules/values.ts";
import { ids } from "../../../settings/games.ts";
import { followLink } from "../../page/follow-link.ts";
import { type Flow, hasUpdate } from "../update-plan.ts";
import { closeUpdateModal, occupied, openUpdateModal, renderUpdateUi } from "./update-drawing.ts";
import { updateDialog } from "./update-modal.ts";
import { updateOnly } from "./update-only.ts";
import { currentPlan, storedFlow, storeFlow, updates, updatesBoth } from "./update-state.ts";

/**
 * One update from one press: the launcher downloads and restarts, and the new one updates the game and, when
 * asked, the other game. A step that finds a task running waits, and the next push carries it on.
 */

type OtherGame = NonNullable<Flow["other"]>;

const needsUpdate = (): boolean => current()?.game.needsUpdate ?? false;

function change(flow: Flow, changes: Partial<Flow>): void {
  Object.assign(flow, changes);
  renderUpdateUi();
}

/**
 * Forgets the stored copy, so that a failed update isn't resumed at the next start. The flow is
 * replaced, not changed, which lets a step still awaiting see that it is over. stoppedIn keeps the
 * first phase that failed: a second failure finds the phase "error" but leaves, say, "launcher" in
 * place.
 */
function failUpdate(error: string): void {
  storeFlow(null);
  const { flow } = updates;
  updates.flow = { ...flow, phase: "error", stoppedIn: flow?.stoppedIn ?? flow?.phase, error };
  if (!updateDialog.open) openUpdateModal();
  renderUpdateUi();
}

export const stopWith = (error: unknown): void => failUpdate(errorText(error));

/** The game that isn't chosen, when it is updated too. */
const secondGame = () => (updatesBoth() ? (current()?.otherGame ?? null) : null);

export const isUpdateLeft = (): boolean => hasUpdate(currentPlan()) || (secondGame()?.needsUpdate ?? false);

export async function startUpdate(): Promise<void> {
  const { launcher, game, laterGame } = currentPlan();
  // A portable launcher can't be updated from here, so the press leads to the releases page, even
  // if a game update is left.
  if (!isUpdateLeft() || launcher?.kind === "portable") {
    closeUpdateModal();
    if (launcher) await followLink(teko.openReleasesPage());
    return;
  }
  const second = secondGame();
  const other = second ? { id: second.id, name: second.name } : undefined;
  const versions = launcher && { from: launcher.from, to: launcher.to };
  const flow: Flow = { phase: launcher ? "launcher" : "game", launcher: versions, game, laterGame, other };
  updates.flow = flow;
  openUpdateModal();
  renderUpdateUi();
  if (!launcher) return updateGameNow(flow);

  // Stored before the download starts, so a window closed during it can still pick the update up.
  // The value in begun tells the same run from a later one.
  storeFlow({ ...versions, game: game?.to ?? null, laterGame, other, begun: current()?.startedAt });
  if (launcher.state === "available") {
    const asked = current()?.appUpdate;
    const status = await teko.downloadAppUpdate();
    // A push may have overtaken the answer.
    if (current()?.appUpdate === asked) services.renderAppUpdate(status);
  }
  // Until this is set, advanceUpdate ignores the launcher phase. Otherwise the state "available"
  // from before the download would count as a failure.
  flow.started = true;
  advanceUpdate();
  renderUpdateUi();
}

export function advanceUpdate(): void {
  const { flow } = updates;
  const status = current()?.appUpdate;
  if (!flow || !status) return;
  if (flow.phase === "launcher" && flow.started) {
    // restartForUpdate changes the phase before it first awaits, so the next push can't ask for
    // the installation twice.
    if (status.state === "ready") void restartForUpdate(flow);
    // "current": the player chose another channel meanwhile, and it has nothing to download.
    else if (status.state === "current") failUpdate("The launcher download stopped.");
    else if (status.state === "available" || status.state === "error") {
      failUpdate(status.message || "The launcher download stopped.");
    }
  } else if (flow.phase === "restart" && !flow.waiting && status.state === "error") {
    failUpdate(status.message);
  } else if (flow.waiting && !occupied()) {
    if (flow.phase === "restart") void restartForUpdate(flow);
    else if (flow.phase === "game") updateGameNow(flow).catch(stopWith);
  }
}

async function restartForUpdate(flow: Flow): Promise<void> {
  // The waiting flag is taken afresh at each try. While it is set, advanceUpdate calls this again
  // once nothing occupies the player.
  change(flow, { phase: "restart", waiting: occupied() });
  if (flow.waiting) return;
  try {
    await teko.installAppUpdate();
  } catch (error) {
    // The player started the game or a battle meanwhile.
    if (occupied()) change(flow, { waiting: true });
    else stopWith(error);
  }
}

async function updateGameNow(flow: Flow): Promise<void> {
  change(flow, { phase: "game", waiting: occupied() });
  if (flow.waiting) return;
  flow.gameSkipped = !needsUpdate();
  if (!flow.gameSkipped) {
    await updateOnly();
    // The flow was dropped or replaced during the update, so this run must not write its result
    // over the new one.
    if (updates.flow !== flow) return;
    // updateOnly returns no result; a game that still needs its update is the sign that it failed.
    if (needsUpdate())
      return failUpdate(messageText() || "The game update stopped. The activity log says why.");
  }
  if (flow.other && !(await updateOtherGame(flow, flow.other))) return;
  // Hidden, the message under Play says that it is done.
  if (!updateDialog.open) updates.flow = null;
  else if (!flow.gameSkipped) setMessage("");
  // With the dialog closed the flow has just been dropped, and this only redraws the page without
  // it.
  change(flow, { phase: "done" });
}

/** Why the other game isn't updated; empty when it is. */
async function switchAndUpdate({ id, name }: OtherGame): Promise<string> {
  await chooseGame(id);
  // The record, not the call, tells whether the switch took place. Without this check updateOnly
  // would update the game that was chosen before.
  if (chosenGame(current()).id !== id) return messageText() || `Couldn't switch to ${name} to update it.`;
  await updateOnly();
  return needsUpdate() ? messageText() || `The ${name} update stopped. The activity log says why.` : "";
}

/** False when the update stopped here. */
async function updateOtherGame(flow: Flow, other: OtherGame): Promise<boolean> {
  const installed = current()?.otherGame;
  // Looked up again, as the other game may have been updated or removed since the flow began.
  // Skipping it counts as success.
  if (installed?.id !== other.id || !installed.needsUpdate) {
    other.state = "skipped";
    return true;
  }
  const own = chosenGame(current()).id;
  change(flow, { phase: "other" });
  const problem = await switchAndUpdate(other).catch(errorText);
  // Errors were turned into text above, so the player's own game is chosen again after a failure
  // too.
  await chooseGame(own);
  if (updates.flow !== flow) return false;
  if (problem) {
    failUpdate(problem);
    return false;
  }
  other.state = "done";
  setMessage(`Updated ${other.name} too. Play whenever you're ready.`);
  return true;
}

/** Carries on what the launcher before the restart began, or on a Mac a window that was closed since. */
export function resumeUpdate(): void {
  const stored = storedFlow();
  if (!stored) return;
  const [from, to, game] = [stored.from, stored.to, stored.game].map((version) => textOf(version) || null);
  const { id: storedId, name } = recordOf(stored.other);
  const id = ids().find((known) => known === storedId);
  // Three cases: the same startedAt means the launcher still runs and the download goes on.
  // Otherwise, with 1.4.0 stored as from, a running 1.5.0 goes on to the game, while a running
  // 1.4.0 means that the installation failed.
  const resumed = current()?.game.launcherVersion !== from;
  const goesOn = stored.begun === current()?.startedAt;
  const flow: Flow = {
    phase: goesOn ? "launcher" : resumed ? "game" : "restart",
    started: goesOn,
    launcher: { from: from ?? null, to: to ?? null },
    game: game ? { to: game } : null,
    laterGame: Boolean(stored.laterGame),
    resumed,
    other: id && typeof name === "string" ? { id, name } : null,
  };
  updates.flow = flow;
  // The stored copy stays, because the restart is still ahead.
  if (goesOn) return;
  // Cleared before the game's update begins, so that another start doesn't run it again.
  storeFlow(null);
  if (resumed) {
    openUpdateModal();
    updateGameNow(flow).catch(stopWith);
  } else {
    failUpdate(
      `Launcher ${to ?? "update"} didn't install, so this is still v${from}. Try again, or download it from the releases page.`,
    );
  }
}
