/*
 * Puts the Play page together as the module loads: it registers what to draw from each record,
 * binds the buttons and wires the parts. showWizardStep settles the setup step and keeps it in
 * playValues.wizardStep, where 0 means ready to play. The label of Play, what pressing it does,
 * the play menu and dropRepeated all depend on that step. playServices offers a few of these
 * functions and values to other code.
 */
import "./play.css";
import "./setup.css";
import "./stage.css";
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { button, element, onClick, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { onDraw, sync } from "../../page/draw.ts";
import { messageText, setMessage, showError } from "../../page/message-bar.ts";
import { currentPage, onPage } from "../../page/navigation.ts";
import { current, underWay } from "../../page/record.ts";
import type { Services } from "../../page/services.ts";
import { openGameSource } from "../../page/settings/settings.ts";
import { renderGames, switchGame, syncLogos, wireGames } from "./game-choice.ts";
import {
  guideDue,
  offerPendingModels,
  openSetupGuide,
  renderGuide,
  renderGuideBuild,
  wireGuide,
} from "./guide.ts";
import { renderMacTools, showMacHelp, wireMacHelp } from "./mac-help.ts";
import { showPathProblem, wirePathProblem } from "./path-problem.ts";
import { closePlayMenu, renderPlayMenu, wirePlayMenu } from "./play-menu.ts";
import { playValues, type Step } from "./play-values.ts";
import { readyButton, readyHeadline, SETUP_HEADLINE } from "./play-words.ts";
import { playOrAsk, runWizardAction } from "./setup-actions.ts";
import { pressStep, renderSetupPanel, wireSetupPanel } from "./setup-panel.ts";
import { requiredStep, stepButton, stepToShow } from "./setup-words.ts";
import { layoutPlayStage, skipEntrances, tweenPlayStage, watchStage } from "./stage-drawing.ts";

/** The Play page: the launcher's home. It draws itself from every record and puts its parts together here. */

const play = button("play-button");
/** For a game that the player has deleted, and wants back. */
const anew = button("play-anew");

/**
 * At step 0 the label and symbol come from readyButton; during setup the label names the step and
 * there is no symbol.
 */
function renderPlayButton(record: StateRecord, step: Step): void {
  const pending = playValues.setupPending !== null;
  const { symbol, words } =
    step === 0 ? readyButton(record, pending) : { symbol: "", words: stepButton(record, step, pending) };
  const sign = play.querySelector<HTMLElement>(".symbol");
  setText(sign, symbol && `${symbol}  `);
  setVisible(sign, symbol !== "");
  sign?.classList.toggle("icon-way-update", symbol === "↻");
  setText(play.querySelector(".label"), words);
  // Setting up goes on beside a game that an earlier launcher left running.
  const running = step === 0 && !record.repoError && !record.romError ? underWay(record) : record.active;
  setDisabled(play, running !== null || pending);
  setVisible(anew, step === 0 && record.repoError !== "");
  // Follows Play's own state, so it has to come after that is set.
  setDisabled(anew, play.disabled);
}

/** Draws the step that is due, or the page ready to play. */
function showWizardStep(record: StateRecord): void {
  // Stored before anything is drawn, since renderPlayMenu reads it from playValues and not from an
  // argument.
  const step = stepToShow(playValues.wizardStep, requiredStep(record));
  playValues.wizardStep = step;
  const draw = () => {
    element("page-home").classList.toggle("ready-mode", step === 0);
    document.documentElement.toggleAttribute("data-setup", step !== 0);
    const { title, line } = step === 0 ? readyHeadline(record) : SETUP_HEADLINE;
    setText(element("headline-title"), title);
    setText(element("headline-line"), line);
    renderSetupPanel(record, step);
    renderPlayButton(record, step);
    renderPlayMenu(record);
  };
  // Read before draw changes the class. Only a switch between setting up and ready is tweened;
  // going from step 1 to step 2 draws at once.
  const wasReady = element("page-home").classList.contains("ready-mode");
  if (wasReady === (step === 0)) draw();
  else tweenPlayStage(draw, true);
}

/** Says that the game is built from a source of the player's own. */
function renderSourceChip({ gameSource }: StateRecord): void {
  const chip = element("custom-source");
  setVisible(chip, gameSource !== null);
  if (!gameSource) return;
  const { override, version } = gameSource;
  const ref = override.port?.ref || override.decomp?.ref || "";
  const commit = version.replace(/^custom /, "");
  // A commit equal to the ref is told once: ref "main" with version "custom abc123" gives "main ·
  // abc123", while ref "abc123" gives just "abc123".
  const parts = [ref, commit === ref ? "" : commit].filter(Boolean);
  setText(chip.querySelector(".detail"), parts.join(" · "));
}

/**
 * The order matters: a setup step comes before everything, then a missing game folder, then a
 * missing disc, then the guide if it is due. With both errors, the first press asks for the
 * folder.
 */
function pressPlay(): void {
  const step = playValues.wizardStep;
  if (step) void pressStep(step);
  else if (current()?.repoError) void runWizardAction("chooseRepo");
  else if (current()?.romError) void runWizardAction("chooseRom");
  else if (guideDue(current())) openSetupGuide("play");
  else playOrAsk();
}

/** What the headline tells already, above the button that helps, isn't told again under Play. */
function dropRepeated({ repoError, romError }: StateRecord): void {
  // Only a message equal to the headline's error, word for word, is cleared; any other stays to be
  // read. During setup the headline doesn't tell the error, so nothing is cleared then.
  const told = playValues.wizardStep === 0 && currentPage() === "play" && (repoError || romError);
  if (told && messageText() === told) setMessage("");
}

onDraw("chosen-game", renderGames);
onDraw("game-logos", (record) => void syncLogos(record));
onDraw("setup", showWizardStep);
onDraw("setup", ({ tools }) => renderMacTools(tools));
onDraw("play", renderSourceChip);
onDraw("play", dropRepeated);
onDraw("play", () => layoutPlayStage());
onDraw("setup-guide", renderGuide);
onDraw("pending-models", offerPendingModels);

onClick("play-button", pressPlay);
onClick("play-anew", async () => {
  await runWizardAction("setUpAnew");
  // Once the pressed button is hidden it can't keep the focus, so Play takes it.
  if (anew.hidden) play.focus();
});
teko.onBackupFailed((message) => setMessage(message, true));
onClick("custom-source", openGameSource);
wireGames();
wireSetupPanel();
wirePlayMenu();
wireMacHelp();
wirePathProblem();
wireGuide();
watchStage();
onPage("play", {
  show() {
    skipEntrances();
    layoutPlayStage();
    // The disc's drive may be back.
    sync().catch(showError);
  },
});

export const playServices = {
  closePlayMenu,
  playButton: () => play,
  chooseGame: switchGame,
  // A function, like its neighbours, so that callers get the state at the time of the call and not
  // as it was at loading.
  setupPending: () => playValues.setupPending !== null,
  wizardStep: () => playValues.wizardStep,
  // Only stores the step; the next drawing passes it through stepToShow, which may settle on
  // another. The cast checks nothing at run time, so callers have to pass a step that exists.
  setWizardStep: (step) => {
    playValues.wizardStep = step as Step;
  },
  showPathProblem,
  renderGuideBuild,
  openGuide: () => openSetupGuide(null),
  openMacHelp: showMacHelp,
} satisfies Partial<Services>;
