/** The saved battles: to keep, share, delete and watch, and to add those that others sent. */
import { html, nothing, type TemplateResult } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { teko } from "../../../page/bridge.ts";
import { showError } from "../../../page/message-bar.ts";
import { askBeforeLosing } from "../../../page/parts/ask-before-losing.ts";
import type { OnlineState } from "../../online-state.ts";
import type { ReplayRow } from "../../replays/replay-folder.ts";
import type { ReplaysState } from "../../replays/replays.ts";
import { pressButton, sectionHead } from "../buttons-and-fields.ts";
import { clearWords, held, redraw, takeState } from "../page-state.ts";
import { keepingLine, replayLine, replayProblem, versionMark, vsText } from "./replay-words.ts";

const OTHER_VERSION =
  "Saved with another version of the game. It plays as long as this version plays the battle the same way, and stops if it doesn't.";

/**
 * Null until the first answer, which replaysMode shows as a spinner. It lives outside the online
 * state, so whoever replaces it must also redraw, as takeList does.
 */
let list: ReplaysState | null = null;

function takeList(answer: ReplaysState): void {
  list = answer;
  redraw();
}

/**
 * For calls that answer with the whole list after a change: the answer replaces the old list, so
 * no row is edited here. On failure the old list stays and the error is shown.
 */
const changeList = (answer: Promise<ReplaysState>): void => void answer.then(takeList, showError);
let listsAsked = 0;

/**
 * Each request takes a number, and an answer counts only if no later request was made. If two are
 * under way, the first comes back with turn 1 against a count of 2 and is dropped, so a slow old
 * list can't cover a newer one.
 */
export function loadReplays(): void {
  const turn = ++listsAsked;
  teko.replaysList().then((answer) => turn === listsAsked && takeList(answer), showError);
}

/**
 * A file name shows that replay, and null the folder itself.
 */
const showFile = (file: string | null): void => void teko.replaysShow(file).catch(showError);

/** Without paths, the main process asks which files. */
export function importReplays(paths: string[] | null): void {
  clearWords();
  teko.replaysImport(paths).then((answer) => {
    // Dropped files bring the replays into view even if none could be added. When the player was
    // asked and nothing was added, the page stays where it is. The mode is set before takeList,
    // whose redraw then shows it.
    if (answer.files.length || paths) held.mode = "replays";
    takeList(answer);
    // Some files may be added while others fail, so the problems are told after the new list is in
    // place.
    if (answer.problems.length) showError(answer.problems.join(" "));
  }, showError);
}

/**
 * The answer here is the state of the online page, not a list, so it goes to takeState.
 */
function watchReplay(file: string): void {
  clearWords();
  teko.replaysWatch(file).then(takeState, showError);
}

/**
 * The second argument completes the question, as in "Delete the replay of …?", or is the bare name
 * for a file that can't be read.
 */
const askToDelete = (file: string, what: string): void =>
  askBeforeLosing({
    id: "replay-delete",
    question: `Delete ${what}?`,
    sentence: "Its file is deleted from this computer.",
    onYes: () => changeList(teko.replaysDelete(file)),
  });

const binButton = (label: string, file: string, what: string) =>
  pressButton({
    label,
    spoken: `Delete ${what}`,
    picture: "bin",
    style: "quiet",
    onPress: () => askToDelete(file, what),
  });

function replayRow(row: ReplayRow, shown: ReplaysState, state: OnlineState): TemplateResult {
  const { file, name } = row;
  // A file that couldn't be read has no players or result to show. Its row gives the name and the
  // reason, and can only be deleted.
  if ("error" in row) {
    return html`<li>
      <div class="row-words"><p class="row-name">${name}</p><p class="warns">${row.error}</p></div>
      ${binButton("Delete this file", file, name)}
    </li>`;
  }
  const match = vsText(row.players);
  const problem = replayProblem(row, shown.game, state.replaysSupported);
  // The replay's own problem comes before a battle under way. Only null leaves Watch enabled, so
  // the battle must be null, not undefined, when there is none. The problem is also printed in the
  // row, while the battle reason appears just as the button's title.
  const refusal = problem ?? (state.battle && "Finish the battle first.");
  const mark = versionMark(row, shown);
  return html`<li class=${state.battle?.replay?.file === file ? "replaying" : ""}>
    ${pressButton({
      label: row.kept
        ? "Kept: it stays until you delete it. Press to let it go with the oldest."
        : `Keep: it stays when newer battles push out the oldest of the ${shown.keep}`,
      spoken: `Keep ${match}`,
      picture: "star",
      style: "quiet replay-star",
      pressed: row.kept,
      onPress: () => changeList(teko.replaysKeep(file, !row.kept)),
    })}
    <div class="row-words">
      <p class="row-name">${match}</p>
      <p>${replayLine(row)}${mark ? html`<em class="warns" title=${OTHER_VERSION}>${mark}</em>` : nothing}</p>
    </div>
    ${problem ? html`<span class="row-reason">${problem}</span>` : nothing}
    ${pressButton({ label: "Watch", title: refusal ?? `Watch ${match}`, off: refusal !== null, onPress: () => watchReplay(file) })}
    <span class="replay-file">
      ${pressButton({ label: "Show the file, to send it to someone", spoken: `Show the file of ${match}`, picture: "folder", style: "quiet", onPress: () => showFile(file) })}
      ${binButton("Delete this replay", file, `the replay of ${match}`)}
    </span>
  </li>`;
}

/**
 * Rows are keyed by file, so each keeps its elements when others come or go. With no replays the
 * list is hidden and the line on keeping takes the style of an empty page.
 */
const replayRows = (shown: ReplaysState, state: OnlineState) =>
  html`<ul class="online-rows" ?hidden=${!shown.replays.length}>
      ${repeat(
        shown.replays,
        ({ file }) => file,
        (row) => replayRow(row, shown, state),
      )}
    </ul>
    <p class=${shown.replays.length ? "online-aside" : "online-empty"}>${keepingLine(shown)}</p>`;

/**
 * The two buttons in the heading don't depend on the list, so they work while it is still being
 * read. Null makes the first ask for files and the second show the folder.
 */
export const replaysMode = (state: OnlineState): TemplateResult =>
  html`<div class="online-column">
    <section id="online-replays" aria-label="Saved battles">
      ${sectionHead("Saved battles", [
        pressButton({
          label: "Open replay…",
          title: "Add a replay someone sent you",
          style: "small",
          onPress: () => importReplays(null),
        }),
        pressButton({
          label: "Show folder",
          title: "Show the folder your replays are saved in, to send one to someone",
          style: "small",
          onPress: () => showFile(null),
        }),
      ])}
      ${list ? replayRows(list, state) : html`<p class="online-empty"><span class="spinner"></span>Reading your replays…</p>`}
    </section>
  </div>`;
