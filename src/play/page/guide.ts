/*
 * Runs the setup guide's dialog, from opening it to saving the choices and starting what comes
 * next. The state lives in this module's variables, so there is one guide at a time.
 * `openSetupGuide` takes a copy of the saved choices, page edits change that copy, and each
 * drawing combines it with the record it is given. `finishGuide` closes the dialog, saves if
 * asked, and then either starts the game or offers to make models.
 */
import "./guide.css";
import type { StateRecord, TaskRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { openDialog, showDialog } from "../../page/dialogs.ts";
import { element, onClick, setAttribute, setText, setVisible } from "../../page/dom.ts";
import { refresh } from "../../page/draw.ts";
import { showError } from "../../page/message-bar.ts";
import { current, lacksTeamDisc } from "../../page/record.ts";
import { services } from "../../page/services.ts";
import { openSettings } from "../../page/settings/settings.ts";
import { taskName } from "../../page/task-status.ts";
import { drawGuidePage } from "./guide-pages.ts";
import { type Guide, guidePages, guidePayload, guideSources, savedValues } from "./guide-values.ts";
import { isUsable, modelFile, type SourceId } from "./model-files.ts";
import { playValues } from "./play-values.ts";
import { playOrAsk } from "./setup-actions.ts";

/** The setup guide: the big choices, made while the game is built or before the next play. */

type Then = "build" | "play" | null;

const dialog = element<HTMLDialogElement>("setup-guide");
let guidePage = 0;
/**
 * What to do after the guide. "build" also makes `renderGuideBuild` show the build's progress.
 */
let guideThen: Then = null;
type Choices = Pick<Guide, "values" | "gen4Auto">;
/**
 * Null until the guide is first opened, and `guideNow` gives null as long as it is.
 */
let choices: Choices | null = null;
/** Choices that couldn't be saved, for the next time the guide opens. */
let unsaved: Choices | null = null;
let finishing = false;
/** Finished in this run, whether or not that could be saved. */
let seen = false;
/**
 * Set once choices are saved and used up by `offerPendingModels`. It isn't stored, so it lasts
 * only for this run.
 */
const pendingModelOffers: Record<SourceId, boolean> = { pbr: false, usum: false };

export const guideDue = (record: StateRecord | null): boolean => Boolean(record?.setupGuideDue) && !seen;

/**
 * The spread copies references, so `guide.values` is the same object as `choices.values`, and an
 * edit to one is seen in the other.
 */
const guideNow = (record: StateRecord): Guide | null =>
  choices && { record, ...choices, building: guideThen === "build" };

export function openSetupGuide(then: Then): void {
  const record = current();
  if (!record || dialog.open) return;
  guideThen = then;
  guidePage = 0;
  choices = unsaved ?? savedValues(record);
  unsaved = null;
  dialog.toggleAttribute("data-unsaved", false);
  // Has to come before drawing, because `renderGuide` does nothing while the dialog is closed.
  showDialog("setup-guide");
  renderGuide(record);
  renderGuideBuild(record.active);
  element("guide-body").scrollTop = 0;
}

export function renderGuide(record: StateRecord): void {
  const guide = guideNow(record);
  if (!guide || !dialog.open) return;
  const pages = guidePages(record);
  // A new record can have fewer pages than the last one. On index 3 with only three pages left,
  // this goes back to index 2.
  guidePage = Math.min(guidePage, pages.length - 1);
  const page = pages[guidePage]!;
  const last = guidePage === pages.length - 1;
  setText(element("guide-kicker"), `CHOOSE HOW YOU PLAY · ${guidePage + 1} OF ${pages.length}`);
  setText(element("guide-title"), page.title);
  setText(element("guide-lead"), page.lead);
  const dots = [...element("guide-dots").children] as HTMLElement[];
  // The dots are already in the page, and those beyond the number of pages are hidden.
  dots.forEach((dot, index) => {
    setVisible(dot, index < pages.length);
    const state = index < guidePage ? "complete" : index === guidePage ? "current" : null;
    setAttribute(dot, "data-state", state);
  });
  setVisible(element("guide-back"), guidePage > 0);
  setVisible(element("guide-skip"), !last);
  setText(element("guide-next"), last ? (guideThen === "play" ? "▶  Play" : "Done") : "Next");
  drawGuidePage(guide, page.id, {
    change(values) {
      // Changes the object in place, so the choice survives the redraw, which builds a new guide
      // from `choices`.
      Object.assign(guide.values, values);
      dialog.toggleAttribute("data-unsaved", true);
      redraw();
    },
    // Passes null so that the game doesn't start, and waits until finishing is over before opening
    // Settings.
    moreFeatures: () => void finishGuide(true, null).then(() => openSettings("gameplay")),
  });
}

function redraw(): void {
  const record = current();
  if (record) renderGuide(record);
}

function showGuidePage(index: number): void {
  guidePage = index;
  redraw();
  element("guide-body").scrollTop = 0;
}

/** Saves the choices and notes whose models are to be made once the game is there; false where they can't be saved. */
async function applyGuide(): Promise<boolean> {
  const record = current();
  const guide = record && guideNow(record);
  if (!guide) return true;
  try {
    refresh(await teko.saveGuideSettings(guidePayload(guide)));
  } catch (error) {
    showError(error);
    unsaved = choices;
    return false;
  }
  // Reached only after a successful save, so choices that failed to save don't lead to an offer.
  for (const id of guideSources(guide)) pendingModelOffers[id] = true;
  return true;
}

const pendingSources = (record: StateRecord): SourceId[] =>
  (["pbr", "usum"] as const).filter(
    (id) => !lacksTeamDisc(record) && pendingModelOffers[id] && isUsable(modelFile(record, id)),
  );

async function finishGuide(apply: boolean, then: Then): Promise<void> {
  // The page is drawn again on the way, which must not make the offers before the game may start.
  finishing = true;
  seen = true;
  dialog.close();
  if (apply && !(await applyGuide())) {
    // The next Play shows them again, and doesn't start without them.
    seen = false;
    finishing = false;
    return;
  }
  // A failure is ignored on purpose: `seen` already keeps the guide from being due again in this
  // run.
  await teko.setupGuideSeen().catch(() => undefined);
  finishing = false;
  const record = current();
  if (!record) return;
  // With `autoUpdate` off, usable sources are offered before the game starts, even if "play" was
  // asked for. Otherwise the game goes first and the pending offers are dropped.
  const modelsFirst = !record.config.settings.autoUpdate && pendingSources(record).length > 0;
  if (then === "play" && !modelsFirst) {
    pendingModelOffers.pbr = pendingModelOffers.usum = false;
    playOrAsk();
  } else {
    offerPendingModels(record);
  }
}

/** Makes the models that the guide's choices asked for, once nothing else is going on. */
export function offerPendingModels(record: StateRecord): void {
  const busy = record.active !== null || playValues.setupPending !== null || finishing;
  if (!record.binaryReady || busy || playValues.wizardStep !== 0 || openDialog()) return;
  const [first, ...later] = pendingSources(record);
  // Updated before the offer is made, so that the same one isn't made twice. With both pending,
  // the disc is offered now and the ROM stays for a later call; a source that can't be used is
  // dropped.
  for (const id of ["pbr", "usum"] as const) pendingModelOffers[id] = later.includes(id);
  if (first === "pbr") services.offerPbrModels();
  if (first === "usum") services.offerUsumModels();
}

/** How the build behind the guide gets on. */
export function renderGuideBuild(task: TaskRecord | null): void {
  // A running game is a task too, but counts as none of the three states, so the build's line is
  // hidden. It is also hidden when there is no task and setup is still pending.
  const working = task !== null && task.kind !== "play";
  const ready = task === null && current()?.binaryReady === true;
  const stopped = task === null && !ready && playValues.setupPending === null;
  const shown = guideThen === "build" && (working || ready || stopped);
  setVisible(element("guide-build"), shown);
  if (!shown) return;
  const percent = working ? task.percent : 100;
  // Without a finite percentage the words end in "…" and the bar gets null instead of a number.
  const measured = Number.isFinite(percent);
  const words = working
    ? `${taskName(task)} in the background${measured ? ` · ${percent}%` : "…"}`
    : stopped
      ? "Setup stopped. The Play page says why."
      : "Your game is ready";
  setText(element("guide-build-words"), words);
  setVisible(element("guide-build-progress"), !stopped);
  setAttribute(element("guide-build-progress"), "value", measured ? String(percent) : null);
}

export function wireGuide(): void {
  onClick("guide-next", () => {
    const record = current();
    if (record && guidePage < guidePages(record).length - 1) showGuidePage(guidePage + 1);
    else void finishGuide(true, guideThen);
  });
  onClick("guide-back", () => {
    showGuidePage(guidePage - 1);
    // The first page has no way back to stay on.
    if (guidePage === 0) element("guide-next").focus();
  });
  // Skipping saves none of the edits but still goes on to what the guide was opened for.
  onClick("guide-skip", () => void finishGuide(false, guideThen));
}
