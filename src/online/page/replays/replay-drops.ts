/*
 * Lets replay files be dragged onto the page and hands their paths to importReplays. The drag
 * handlers mark the page while files are over it, and the drop handler sorts out what arrived.
 */
import { teko } from "../../../page/bridge.ts";
import { showError } from "../../../page/message-bar.ts";
import { importReplays } from "./replay-list.ts";

function addDropped(files: File[]): void {
  const replays = files.filter(({ name }) => /\.replay$/i.test(name));
  const paths = replays.flatMap((file) => teko.droppedPath(file) ?? []);
  // One usable path is enough: other files in the same drop are passed over without a message.
  if (paths.length) importReplays(paths);
  else if (replays.length)
    showError("That replay isn't a file on this computer. Save it first, then drop it here.");
  else showError("Only replay files (.replay) can be dropped here.");
}

/** Makes the whole page, in any mode, take replay files. */
export function takeDrops(page: HTMLElement): void {
  const markDrag = (over: boolean) => page.classList.toggle("dragged-over", over);
  page.addEventListener("dragover", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    // Without this the browser refuses the drop.
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    markDrag(true);
  });
  page.addEventListener("dragleave", ({ relatedTarget }) => {
    // The event also fires on moving between elements inside the page, where the mark must stay.
    if (!(relatedTarget instanceof Node && page.contains(relatedTarget))) markDrag(false);
  });
  page.addEventListener("drop", (event) => {
    markDrag(false);
    const files = [...(event.dataTransfer?.files ?? [])];
    if (!files.length) return;
    event.preventDefault();
    addDropped(files);
  });
}
