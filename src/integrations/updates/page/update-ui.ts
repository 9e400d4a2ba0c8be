import { teko } from "../../../page/bridge.ts";
import { element, onClick } from "../../../page/dom.ts";
import { showActivityLog } from "../../../page/log-drawer.ts";
import { setMessage, showError } from "../../../page/message-bar.ts";
import { showPage } from "../../../page/navigation.ts";
import { current } from "../../../page/record.ts";
import { fill } from "../../../page/settings/settings-controls.ts";
import { saveSettings } from "../../../page/settings/settings-save.ts";
import { runWizardAction } from "../../../play/page/setup-actions.ts";
import { followLink } from "../../page/follow-link.ts";
import type { ModalAction } from "../update-modal-view.ts";
import { releaseOf } from "../update-plan.ts";
import {
  closeUpdateModal,
  hideUpdateCard,
  openUpdateModal,
  placeUpdateCard,
  renderUpdateUi,
  snoozeUpdates,
} from "./update-drawing.ts";
import { advanceUpdate, isUpdateLeft, resumeUpdate, startUpdate, stopWith } from "./update-flow.ts";
import { autoBox, bothBox, updateDialog, updateModal } from "./update-modal.ts";
import { currentPlan, setUpdatesBoth, updates } from "./update-state.ts";

/** The update's controls. Loaded once there is an update to show. */

export { openUpdateModal };

async function keepUpdatingAutomatically(): Promise<void> {
  if (!updateModal.view?.auto || !autoBox.checked || current()?.config.settings.autoUpdate) return;
  fill("autoUpdate", true);
  await saveSettings();
}

const closingThen = (then: () => unknown) => () => {
  closeUpdateModal();
  return then();
};

const ACTIONS: Record<ModalAction, () => unknown> = {
  later: () => closeUpdateModal(true),
  close: () => closeUpdateModal(),
  hide: () => closeUpdateModal(),
  log: closingThen(showActivityLog),
  changelog: closingThen(() => showPage("changelog")),
  releases: closingThen(() => followLink(teko.openReleasesPage())),
  update() {
    const { state, message } = current()?.appUpdate ?? {};
    if (updates.flow && !isUpdateLeft()) {
      if (state === "error") return stopWith(new Error(message));
      setMessage("Nothing is left to update.");
    }
    updates.flow = null;
    return startUpdate();
  },
  "update-play": closingThen(() => runWizardAction("updateAndPlay")),
  play() {
    closeUpdateModal(true);
    // Updates may have been made automatic just now, but the player asked for the version they have.
    return runWizardAction(current()?.config.settings.autoUpdate ? "play" : "launchGame");
  },
  "play-now": closingThen(() => {
    showPage("play");
    return current()?.active ? undefined : runWizardAction("launchGame");
  }),
};

const KEEPS_AUTOMATIC: readonly ModalAction[] = ["releases", "update", "update-play", "play"];

/** What a press is about to do: the second half of a double click must not do it again. */
let preparing: ModalAction | null = null;

async function press(which: "primary" | "secondary"): Promise<void> {
  const action = updateModal.view?.[which]?.action;
  if (!action || action === preparing) return;
  preparing = action;
  try {
    if (KEEPS_AUTOMATIC.includes(action)) await keepUpdatingAutomatically();
    // After a failure the launcher's update is only known again from a new check.
    if (action === "update" && updates.flow?.launcher && !currentPlan().launcher) await teko.checkAppUpdate();
  } finally {
    preparing = null;
  }
  if (updateDialog.open) await ACTIONS[action]();
}

function wire(): void {
  onClick("update-chip", () => openUpdateModal());
  onClick("update-card-close", snoozeUpdates);
  onClick("update-card-later", snoozeUpdates);
  onClick("update-card-details", () => openUpdateModal());
  onClick("update-card-now", () => {
    hideUpdateCard();
    startUpdate().catch((error) => {
      if (updates.flow) stopWith(error);
      else showError(error);
    });
  });
  window.addEventListener("resize", placeUpdateCard);
  // It covers part of the navigation. The chip stays.
  document.addEventListener("pointerdown", ({ target }) => {
    if (!element("update-card").contains(target as Node)) hideUpdateCard();
  });

  onClick("update-primary", () => void press("primary").catch(stopWith));
  onClick("update-secondary", () => void press("secondary").catch(stopWith));
  onClick("update-news-more", ACTIONS.changelog);
  onClick("update-modal-close", ACTIONS.later);
  // Escape, a controller's B, or an error that takes the dialog's place.
  updateDialog.addEventListener("close", () => {
    if (!updateDialog.open && updateModal.mode !== null) closeUpdateModal(true);
  });
  // An editor that the update has waited for.
  document.addEventListener("close", advanceUpdate, true);
  element("update-both").addEventListener("change", () => setUpdatesBoth(bothBox.checked));
}

/** The launcher version for which the notes were last asked; they say which game it brings. */
let notesAskedFor: string | null | undefined;

async function readNotes(): Promise<void> {
  const version = current()?.appUpdate.version ?? null;
  const known = notesAskedFor !== undefined && (!version || releaseOf(updates.notes, version));
  if (known || version === notesAskedFor) return;
  notesAskedFor = version;
  updates.notes = await teko.changelog().catch(() => updates.notes);
  renderUpdateUi();
}

/** Moves a waiting update on, and draws how it stands. */
export function follow(): void {
  void readNotes();
  advanceUpdate();
  renderUpdateUi();
}

export function start(): void {
  wire();
  resumeUpdate();
}
