/*
 * Explains why the launcher's folder can't hold a build and how to get out of it.
 * `showPathProblem` reads the problem from the current record, has one of two functions write the
 * words for its kind, and fills the dialog before showing it. Both kinds share one layout, so each
 * has to supply all of `Words`.
 */
import { html, render, type TemplateResult } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { showDialog } from "../../page/dialogs.ts";
import { element, onClick } from "../../page/dom.ts";
import { showError } from "../../page/message-bar.ts";
import { current } from "../../page/record.ts";
import type { PathProblem } from "../../port/path-problems.ts";

/** The dialog for a Windows folder that the game can't be built in. */

type Words = {
  title: string;
  lead: string;
  summary: TemplateResult;
  /**
   * The whole path, with the part that causes the problem inside `<mark>`.
   */
  path: TemplateResult;
  legend: string;
  why: string;
  /** Where to move or choose, in the steps. */
  to: string;
  /**
   * Used in the step for Settings, while `to` is used in the step for moving a portable launcher.
   */
  choose: string;
};

function characterWords({ folder, characters = [], name }: PathProblem): Words {
  const listed = characters.join(" or ");
  const free = `a folder without ${listed} in its path`;
  // The brackets in the pattern make `split` keep the characters it splits at, and these land on
  // the odd indexes. "A&B" becomes "A", "&" and "B", so only index 1 is marked.
  return {
    title: `Move the launcher to a folder without ${listed}`,
    lead: `Windows can't build the game in a folder with ${listed} in its path.`,
    summary: html`${name}'s path has <strong>${listed}</strong> in it.`,
    path: html`${folder.split(/([&^])/).map((part, index) => (index % 2 ? html`<mark>${part}</mark>` : part))}`,
    legend: "Can't be in the path",
    why: `Windows' command prompt runs some of the build's steps and reads ${listed} as part of a command, so the build would stop partway.`,
    to: free,
    choose: free,
  };
}

function lengthWords({ folder, length = 0, limit = 0, deepest, portable }: PathProblem): Words {
  const name = portable ? "The Teko-Launcher-Portable folder" : "The folder holding the setup files";
  // The limit itself is still allowed. A path of 105 characters with a limit of 100 is 5 too long,
  // and the marked part of the path starts after its first 100 characters.
  const over = length - limit;
  return {
    title: "Move the launcher to a shorter folder",
    lead: "Windows can't build the game this deep in your folders.",
    summary: html`${name}'s path is <strong>${length}</strong> characters long, but the game can only be built in a folder of up to <strong>${limit}</strong> characters.`,
    path: html`${folder.slice(0, limit)}<mark>${folder.slice(limit)}</mark>`,
    legend: over === 1 ? "1 character too long" : `${over} characters too long`,
    why: `Windows' compiler can't open files whose paths are 260 characters or more, and the build reaches ${deepest} characters deeper than this folder.`,
    to: "a short folder",
    choose: "a shorter folder",
  };
}

/**
 * A portable launcher has to move together with its data folder, so it takes three steps.
 * Otherwise only the folder for setup files changes, which Settings can do.
 */
const steps = ({ to, choose }: Words, portable: boolean): string[] =>
  portable
    ? [
        "Close the launcher.",
        `Move the launcher and its Teko-Launcher-Portable folder together to ${to}, such as C:\\Games.`,
        "Open the launcher from there. Your saves, settings and downloads come with it.",
      ]
    : [`Open Settings and choose ${choose} for Setup files, such as C:\\Games.`];

/** Shows the record's path problem; false when there is none. */
export function showPathProblem(): boolean {
  // No record and a record without a problem both give false, and the dialog is left untouched.
  const problem = current()?.pathProblem;
  if (!problem) return false;
  const words = problem.kind === "characters" ? characterWords(problem) : lengthWords(problem);
  element("path-problem-title").textContent = words.title;
  element("path-problem-lead").textContent = words.lead;
  render(
    html`
      <p>${words.summary}</p>
      <div class="box">
        <p class="marked-path">${words.path}</p>
        <p class="legend"><mark></mark>${words.legend}</p>
      </div>
      <p class="muted">${words.why}</p>
      <ol class="numbered">${steps(words, problem.portable).map((step) => html`<li>${step}</li>`)}</ol>
    `,
    element("path-problem-body"),
  );
  showDialog("path-problem");
  return true;
}

export function wirePathProblem(): void {
  onClick("path-problem-show", () => void teko.showPathFolder().catch(showError));
}
