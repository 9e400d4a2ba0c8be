import { element, setText } from "../../page/dom.ts";
import { onGameChange } from "../../page/draw.ts";
import { setMessage } from "../../page/message-bar.ts";

/** The lines on the Saves tab that tell what came of a press. */
const NOTES = ["save-slot-note", "dolphin-import-result", "gci-export-result"];

function clearNotes(): void {
  for (const id of NOTES) {
    setText(element(id), "");
    element(id).classList.remove("error");
  }
}

/** Before anything is done to the saves: what was said of them may no longer be so. */
export function clearWords(): void {
  setMessage("");
  clearNotes();
}

onGameChange(clearNotes);
