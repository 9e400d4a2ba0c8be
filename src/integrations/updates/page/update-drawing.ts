import { openDialog, showOver } from "../../../page/dialogs.ts";
import { element, setAttribute, setText, setVisible } from "../../../page/dom.ts";
import { current } from "../../../page/record.ts";
import { services } from "../../../page/services.ts";
import type { ModalContext } from "../update-modal-view.ts";
import { hasUpdate, type Plan } from "../update-plan.ts";
import { card, chip, news } from "../update-status.ts";
import { drawUpdateModal, updateDialog, updateModal } from "./update-modal.ts";
import { currentPlan, updates } from "./update-state.ts";

/** The three places where an update shows: the top bar's chip, the card under it, and the dialog. */

const CARD_WIDTH = 380;
const CARD_MARGIN = 12;
const CARD_GAP = 10;
const USUAL_WINDOW_WIDTH = 1280;

const updateChip = element("update-chip");
const updateCard = element("update-card");
let updateCardShown = false;

/** What the player would lose with its dialog: changes in an editor, or a text being written. */
const IN_THE_MIDDLE = "dialog[data-unsaved][open], dialog[open] textarea:not(:placeholder-shown)";

/** Whether a task, the game, a setup action, a battle or a trade is under way, or the player in the middle of something. */
export const occupied = (): boolean =>
  Boolean(
    current()?.active ||
      services.setupPending() ||
      current()?.online.battle ||
      current()?.inTradeRoom ||
      document.querySelector(IN_THE_MIDDLE),
  );

export const hideUpdateCard = (): void => setVisible(updateCard, false);

export function snoozeUpdates(): void {
  updates.snoozed = true;
  hideUpdateCard();
}

export function placeUpdateCard(): void {
  if (updateCard.hidden) return;
  const { left, width, bottom } = updateChip.getBoundingClientRect();
  const middle = left + width / 2;
  const furthest = (window.innerWidth || USUAL_WINDOW_WIDTH) - CARD_WIDTH - CARD_MARGIN;
  const edge = Math.max(CARD_MARGIN, Math.min(middle - CARD_WIDTH / 2, furthest));
  Object.assign(updateCard.style, {
    width: `${CARD_WIDTH}px`,
    left: `${edge}px`,
    top: `${bottom + CARD_GAP}px`,
  });
  updateCard.style.setProperty("--arrow", `${middle - edge}px`);
}

function cardIsDue(): boolean {
  const config = current()?.config;
  if (updateCardShown || updates.snoozed || !config?.completedSetup || config.settings.autoUpdate)
    return false;
  return !openDialog() && !occupied() && !services.wizardStep();
}

function drawCard(plan: Plan): void {
  if (updates.flow || !hasUpdate(plan)) hideUpdateCard();
  else if (cardIsDue()) {
    updateCardShown = true;
    setVisible(updateCard, true);
    requestAnimationFrame(placeUpdateCard);
  }
  if (updateCard.hidden) return;
  // Also while it shows: the notes may come after it.
  const { title, detail } = card(plan, news(updates.notes, plan));
  setText(element("update-card-title"), title);
  setText(element("update-card-detail"), detail);
  placeUpdateCard();
}

export function renderUpdateUi(): void {
  const record = current();
  if (!record) return;
  const plan = currentPlan();
  const shown = chip(record, plan, updates.flow);
  setVisible(updateChip, shown !== null);
  if (shown) setText(element("update-chip-label"), shown.label);
  setAttribute(updateChip, "title", shown?.title ?? null);
  updateChip.classList.toggle("busy", shown?.busy ?? false);
  if (updateDialog.open) drawUpdateModal();
  drawCard(plan);
}

export function openUpdateModal(context: ModalContext = null): void {
  Object.assign(updateModal, { mode: null, context });
  hideUpdateCard();
  drawUpdateModal();
  showOver(updateDialog);
}

/** An update that runs is only hidden: the chip brings it back. */
export function closeUpdateModal(snooze = false): void {
  if (snooze && updateModal.mode === "offer") snoozeUpdates();
  if (updates.flow?.phase === "done" || updates.flow?.phase === "error") updates.flow = null;
  updateModal.mode = null;
  updateDialog.close();
  renderUpdateUi();
}
