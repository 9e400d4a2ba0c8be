/*
 * Fills the Mac help dialog from the record's `tools` and checks the tools again on request.
 * `copied` and `checking` hold what the record doesn't know, so each change to them is followed by
 * a redraw. The commands are copied by index through the bridge, and a new check brings back a
 * record for `refresh`.
 */
import { html, render } from "lit-html";
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { showDialog } from "../../page/dialogs.ts";
import { element, onClick, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { refresh } from "../../page/draw.ts";
import { showError } from "../../page/message-bar.ts";
import { current } from "../../page/record.ts";

/** What a Mac needs before the game can be built, with the commands that install it. */

type Tools = StateRecord["tools"];
type Row = { label: string; ready: boolean; missing: string };

/**
 * When the launcher manages the tools, requirements that have a `package` are left out, and a
 * single row for the launcher's own build tools stands in for them.
 */
function rows({ requirements = [], managed, privateInstalled }: Tools): Row[] {
  const own = requirements
    .filter((requirement) => !(managed && requirement.package))
    .map(({ label, ready, optional }) => ({ label, ready, missing: optional ? "Optional" : "Needed" }));
  const automatic = {
    label: "Launcher build tools",
    ready: Boolean(privateInstalled),
    missing: "Download in Step 1",
  };
  return managed ? [...own, automatic] : own;
}

/** The command whose button says that it was copied. */
let copied: string | null = null;
let checking = false;

/**
 * The bridge gets only the index, while the text is kept to mark the button. `copied` is set after
 * the call succeeds, so a failure never shows "Copied".
 */
async function copy(command: string, index: number): Promise<void> {
  try {
    await teko.copyMacCommand(index);
    copied = command;
    redraw();
  } catch (error) {
    showError(error);
  }
}

const commandRow = ({ command, index }: { command: string; index: number }) => html`
  <li>
    <code>${command}</code>
    <button type="button" class="small" @click=${() => copy(command, index)}>
      ${copied === command ? "Copied" : "Copy"}
    </button>
  </li>
`;

/**
 * A running check hides the earlier answer. Without one, tools that aren't ready and were never
 * checked also read as "Checking tools…".
 */
function result({ ready, appleReady, checked }: Tools): string {
  if (checking) return "Checking tools…";
  if (ready || appleReady) return "Ready. Close this help and continue setup.";
  return checked ? "Some tools still need to be installed." : "Checking tools…";
}

export function renderMacTools(tools: Tools): void {
  render(
    rows(tools).map(
      ({ label, ready, missing }) => html`
        <li>
          <span>${label}</span>
          <span class="badge ${ready ? "good" : missing === "Needed" ? "warning" : ""}">
            ${ready ? "Ready" : missing}
          </span>
        </li>
      `,
    ),
    element("mac-requirements"),
  );
  // Numbered after blank lines are dropped but before the split into groups, so each command keeps
  // its place in the whole list. Two commands with a blank line between them get 0 and 1.
  const commands = (tools.commands ?? "")
    .split("\n")
    .filter((line) => line.trim())
    .map((command, index) => ({ command, index }));
  const isApple = ({ command }: { command: string }) => command.startsWith("xcode-select");
  for (const [group, listed] of [
    ["mac-apple", commands.filter(isApple)],
    ["mac-terminal", commands.filter((line) => !isApple(line))],
  ] as const) {
    setVisible(element(group), listed.length > 0);
    render(listed.map(commandRow), element(`${group}-commands`));
  }
  setText(element("mac-result"), result(tools));
}

function redraw(): void {
  const record = current();
  if (record) renderMacTools(record.tools);
}

export function showMacHelp(): void {
  // Opening the help again resets a button that still says "Copied".
  copied = null;
  redraw();
  showDialog("mac-help");
}

async function checkAgain(): Promise<void> {
  const button = element<HTMLButtonElement>("mac-check");
  setDisabled(button, true);
  checking = true;
  redraw();
  try {
    const answer = await teko.checkTools();
    // Cleared before `refresh`, so that anything drawn from the answer doesn't still say that a
    // check is running.
    checking = false;
    refresh(answer);
  } catch (error) {
    checking = false;
    showError(error);
  }
  redraw();
  setDisabled(button, false);
}

export function wireMacHelp(): void {
  onClick("mac-check", () => void checkAgain());
}
