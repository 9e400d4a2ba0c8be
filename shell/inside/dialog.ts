/*
 * Fetches the window's question from the main process once the page and its fonts are ready, then
 * draws a message box or a file dialog, which send the answer themselves.
 */
import { ipcRenderer } from "electron";
import type { Ask } from "./asking.ts";
import { showFiles } from "./file-dialog.ts";
import { showMessage } from "./message-box.ts";

const ask: Ask = (name, ...args) => ipcRenderer.invoke(name, ...args);

async function show(): Promise<void> {
  const question = await ask("question");
  const root = document.documentElement;
  root.dataset.theme = question.theme;
  root.dataset.game = question.game;
  document.title = question.title || "Quarn Launcher";
  // Escape answers with undefined, the same as the file dialog's Cancel button.
  window.addEventListener("keydown", (event) => {
    if (event.key === "Escape") void ask("answer", undefined);
  });
  if (question.kind === "message") showMessage(question, ask);
  else await showFiles(question, ask);
}

// A message box is as high as its words, so the styles must be here.
window.addEventListener("load", () => void document.fonts.ready.then(show));
