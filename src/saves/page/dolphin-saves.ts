/*
 * Presses and drops become imports and exports of Dolphin saves, one at a time, with the outcome
 * written in a line on the page. Both ways go through `show`, which clears old words, waits for
 * the work, tells its result or error, and then syncs the page. Drawing only sets the help text
 * and whether the controls can be used.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { button, element, onClick, setAttribute, setDisabled, setText } from "../../page/dom.ts";
import { sync } from "../../page/draw.ts";
import { errorText } from "../../page/errors.ts";
import { showError } from "../../page/message-bar.ts";
import { chosenGame, underWay } from "../../page/record.ts";
import { exportName } from "../files/card-files.ts";
import { clearWords } from "./notes.ts";
import { exportedWords, importedWords } from "./save-words.ts";

/** Bringing a save from Dolphin, and carrying one back. */

const drop = element("dolphin-save-drop");
/**
 * Asked anew at each event, as work may have begun since the last drawing.
 */
const busy = () => underWay() !== null;

async function show(result: string, work: () => Promise<string>): Promise<void> {
  clearWords();
  const line = element(result);
  // `allSettled` turns a failure into a value, so success and error share the lines below and
  // callers needn't catch the work's errors.
  const [done] = await Promise.allSettled([work()]);
  const failed = done.status === "rejected";
  setText(line, failed ? errorText(done.reason) : done.value);
  line.classList.toggle("error", failed);
  // It stands at the page's end, where an open log may cover it.
  line.scrollIntoView({ block: "nearest" });
  // This runs after a failure too. Its own error goes to the message bar, so it doesn't replace
  // the result just told.
  await sync().catch(showError);
}

function importSave(files?: File[]): void {
  // A drop isn't stopped by a disabled button, so the check has to be here.
  if (busy()) return;
  void show("dolphin-import-result", async () => importedWords(await teko.importDolphinSave(files)));
}

export function renderDolphin(record: StateRecord): void {
  const { id, name } = chosenGame(record);
  setText(
    element("dolphin-save-help"),
    `Drop your North American ${name} .gci save here, or the folder it is in, or choose it. Dolphin names it ${exportName(id)}. Your current saves are backed up before importing.`,
  );
  const working = underWay(record) !== null;
  setAttribute(drop, "aria-disabled", working ? "true" : null);
  for (const id of ["import-dolphin-save", "export-gci-save"]) setDisabled(button(id), working);
}

export function wireDolphin(): void {
  const mark = (over: boolean) => drop.classList.toggle("over", over);
  drop.addEventListener("dragover", (event) => {
    // A browser accepts a drop only where dragover's default is prevented.
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = busy() ? "none" : "copy";
    mark(!busy());
  });
  drop.addEventListener("dragleave", ({ relatedTarget }) => {
    // The pointer may only have moved on to something inside.
    if (!(relatedTarget instanceof Node && drop.contains(relatedTarget))) mark(false);
  });
  drop.addEventListener("drop", (event) => {
    // Otherwise the browser would handle the dropped file itself, and might open it in place of
    // the page.
    event.preventDefault();
    mark(false);
    const files = [...(event.dataTransfer?.files ?? [])];
    // Dragged text or the like brings no files and is ignored.
    if (files.length) importSave(files);
  });
  // The arrow keeps whatever a click hands over from being taken for files.
  onClick("import-dolphin-save", () => importSave());
  onClick(
    "export-gci-save",
    () => void show("gci-export-result", async () => exportedWords(await teko.exportGciSave())),
  );
}
