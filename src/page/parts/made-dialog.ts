/** For a feature that is loaded late and draws its dialog whole from a template. */
import { html, type TemplateResult } from "lit-html";

/** Made on the first call, last in the document, so that it counts as standing over those made before. */
export function madeDialog(id: string, onClose?: () => void, look = ""): HTMLDialogElement {
  const there = document.getElementById(id);
  if (there instanceof HTMLDialogElement) return there;
  const dialog = document.createElement("dialog");
  dialog.id = id;
  dialog.className = `launcher-modal ${look}`;
  dialog.setAttribute("aria-labelledby", `${id}-title`);
  // The event comes late: the dialog may have been opened again by then.
  dialog.addEventListener("close", () => dialog.open || onClose?.());
  return document.body.appendChild(dialog);
}

export const closeButton = (): TemplateResult =>
  html`<button type="button" class="quiet small icon-button" aria-label="Close" title="Close" data-close-modal>
    <i class="icon small icon-close"></i>
  </button>`;

/** A field that a drawing takes away while it has the focus commits its value, and so asks for one within it. */
export function drawingOnce(draw: () => void): () => void {
  let drawing = false;
  return () => {
    if (drawing) return;
    drawing = true;
    try {
      draw();
    } finally {
      drawing = false;
    }
  };
}
