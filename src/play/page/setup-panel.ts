/*
 * Draws the three setup steps into elements that the page already has, and answers their buttons.
 * Drawing takes the step as given and turns the record into words, visibility and locks. A press
 * goes the other way: it either notes another step in playValues and redraws, or runs an action
 * that holds playValues.setupPending until it ends. Both sides meet only in the record and
 * playValues, so a change to either shows after the next redraw.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { runAction } from "../../page/actions.ts";
import { button, element, onClick, setAttribute, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { current } from "../../page/record.ts";
import { guideDue, openSetupGuide } from "./guide.ts";
import { showMacHelp } from "./mac-help.ts";
import { playValues, type Step } from "./play-values.ts";
import { redraw, runWizardAction } from "./setup-actions.ts";
import { discLine, downloadStep, installLine, needsAppleTools } from "./setup-words.ts";

/** The three setup steps over the chosen game's side of the Play page. */

function renderFile(id: string, words: string, error = false): void {
  // The words go into the title as well, so a long path can be read in full on hover. The class is
  // set either way, which clears the mark of an earlier error.
  const target = element(id);
  setText(target, words);
  setAttribute(target, "title", words);
  target.classList.toggle("error", error);
}

export function renderSetupPanel(record: StateRecord, step: Step): void {
  const busy = record.active !== null;
  // Also in the moments between the tasks of one step.
  const working = busy || (playValues.setupPending !== null && playValues.setupPending !== "chooseRom");
  // Stands before the early return, so that a panel being hidden doesn't keep its busy mark.
  setAttribute(element("setup-panel"), "data-busy", working && step !== 0 ? "" : null);
  setVisible(element("setup-panel"), step !== 0);
  if (step === 0) return;
  setText(element("setup-count"), `Step ${step} of 3`);
  for (const number of [1, 2, 3]) {
    // At step 2, segment 1 is complete, segment 2 is current and segment 3 has no state.
    const state = number < step ? "complete" : number === step ? "current" : null;
    setAttribute(element(`setup-segment-${number}`), "data-state", state);
    setVisible(element(`setup-step-${number}`), number === step);
  }
  setVisible(button("setup-back"), step > 1);
  // Any pending request locks Back, choosing a disc included, although that one doesn't mark the
  // panel as busy.
  setDisabled(button("setup-back"), busy || playValues.setupPending !== null);

  // From here on the texts of all three steps are written, also those of the two that are hidden.
  const { title, line, note } = downloadStep(record);
  setText(element("setup-files-title"), title);
  setText(element("setup-files-line"), line);
  setText(element("setup-files-note"), note);
  setVisible(button("setup-mac-help"), needsAppleTools(record));
  setVisible(element("setup-location"), !record.repoReady);
  renderFile("setup-repo", record.config.repo);
  setVisible(button("setup-change-location"), !record.repoReady && !record.portable);
  setDisabled(button("setup-change-location"), busy);

  setText(element("setup-disc-line"), discLine(record));
  const { romError, config, romReady } = record;
  // An error takes the place of the path; an empty one lets the path through, and without a path
  // the fixed words stand there.
  renderFile("setup-rom", romError || config.rom || "No file selected", romError !== "");
  setVisible(button("setup-change-rom"), romReady);
  setDisabled(button("setup-change-rom"), busy);

  setText(element("setup-install-line"), installLine(record));
}

/** The Play button, pressed as a setup step's button. */
export async function pressStep(step: 1 | 2 | 3): Promise<void> {
  const record = current();
  if (!record) return;
  if (step === 1) {
    // Apple's tools are asked for before any download. If files and tools are there already, as
    // after going Back, the press just moves on and sends nothing.
    if (needsAppleTools(record)) showMacHelp();
    else if (record.repoReady && record.tools.ready) showStep(2);
    else await runWizardAction("installPort");
  } else if (step === 2) {
    if (record.romReady) showStep(3);
    else await runWizardAction("chooseRom");
  } else {
    // Not awaited yet, so that the guide can open during the build. runWizardAction sets
    // setupPending before its first await, so the buttons are locked by then, and it shows a
    // failure itself.
    const done = runWizardAction("setupGame");
    // The player chooses how to play while the game is built.
    if (guideDue(record) && !record.pathProblem) openSetupGuide("build");
    await done;
  }
}

/**
 * Writing the step changes nothing on screen by itself; the redraw does, and it needs a record.
 */
function showStep(step: Step): void {
  playValues.wizardStep = step;
  redraw();
}

function goBack(): void {
  // Step 3 leads to 2 and step 2 to 1. The value is read again below, after showStep has changed
  // it.
  showStep(playValues.wizardStep === 3 ? 2 : 1);
  // The first step has no Back to keep the focus.
  if (playValues.wizardStep === 1) button("play-button").focus();
}

/**
 * The two change buttons use runAction, not runWizardAction, which is what sets setupPending in
 * the steps' own actions.
 */
export function wireSetupPanel(): void {
  onClick("setup-back", goBack);
  onClick("setup-change-location", () => runAction("chooseLocation"));
  onClick("setup-change-rom", () => runAction("chooseRom"));
  onClick("setup-mac-help", showMacHelp);
}
