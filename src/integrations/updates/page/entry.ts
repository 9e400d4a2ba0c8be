import "./updates.css";
import type { StateRecord } from "../../../main/state-record.ts";
import { inJukeboxWindow, teko } from "../../../page/bridge.ts";
import {
  button,
  element,
  onClick,
  setAttribute,
  setDisabled,
  setText,
  setVisible,
} from "../../../page/dom.ts";
import { onDraw, sync } from "../../../page/draw.ts";
import { showError } from "../../../page/message-bar.ts";
import { current } from "../../../page/record.ts";
import type { Services } from "../../../page/services.ts";
import { loadUpdateChannels } from "../../../page/settings/settings-choices.ts";
import type { ModalContext, OnlineWords } from "../update-modal-view.ts";
import { hasUpdate } from "../update-plan.ts";
import { updateOnly } from "./update-only.ts";
import { currentPlan, storedFlow, updates } from "./update-state.ts";

/** The footer's word on updates. The chip, card and dialog load when there is an update to show. */

let loading: Promise<typeof import("./update-ui.ts")> | null = null;

function updateUi() {
  loading ??= import("./update-ui.ts").then((ui) => {
    ui.start();
    return ui;
  });
  return loading;
}

/** Always after the drawing that calls it: an update that moves on draws the page itself. */
function renderUpdateUi(): void {
  if (inJukeboxWindow() || !current()) return;
  if (loading || hasUpdate(currentPlan()) || storedFlow()) {
    updateUi()
      .then((ui) => ui.follow())
      .catch(showError);
  }
}

function openUpdateModal(context: ModalContext): void {
  updateUi()
    .then((ui) => ui.openUpdateModal(context))
    .catch(showError);
}

let checkingUpdates = false;

function renderFooter({ state, message }: StateRecord["appUpdate"]): void {
  const words = message || "Checking for updates…";
  setText(element("app-update"), words);
  setAttribute(element("app-update"), "title", words);
  setVisible(element("install-app-update"), state === "ready");
  setDisabled(button("check-updates"), checkingUpdates || state === "checking" || state === "downloading");
  element("check-updates").classList.toggle("busy", checkingUpdates || state === "checking");
}

function renderAppUpdate(status: StateRecord["appUpdate"]): void {
  renderFooter(status);
  const record = current();
  if (record) record.appUpdate = status;
  renderUpdateUi();
}

function setChecking(checking: boolean): void {
  checkingUpdates = checking;
  const record = current();
  if (record) renderFooter(record.appUpdate);
}

async function checkForUpdates(): Promise<void> {
  if (checkingUpdates) return;
  setChecking(true);
  try {
    await teko.checkAppUpdate();
    await Promise.all([sync(), loadUpdateChannels()]);
  } finally {
    setChecking(false);
  }
}

/** True when it asks; the dialog then plays as the player answers. */
function askBeforePlay(): boolean {
  const record = current();
  if (!record || updates.snoozed || updates.flow || record.config.settings.autoUpdate) return false;
  if (!record.binaryReady || !record.game.needsUpdate) return false;
  openUpdateModal("play");
  return true;
}

/** For the Online page: offers the update in its words, or shows the steps of one under way. */
export const tekoUpdateFlow = {
  offer: (words: OnlineWords): void => openUpdateModal(updates.flow ? null : words),
};

if (!inJukeboxWindow())
  teko.onOnlineTrades(({ room }) => {
    const record = current();
    if (!record || record.inTradeRoom === Boolean(room)) return;
    record.inTradeRoom = Boolean(room);
    // One that waited for the room goes on.
    renderUpdateUi();
  });
onDraw("app-update", ({ appUpdate }) => renderAppUpdate(appUpdate));
onClick("check-updates", () => void checkForUpdates().catch(showError));
onClick("install-app-update", () => void teko.installAppUpdate().catch(showError));
onClick("update-port", () => void updateOnly().catch(showError));
export const updateServices = {
  renderAppUpdate,
  advanceUpdate: renderUpdateUi,
  askBeforePlay,
} satisfies Partial<Services>;
