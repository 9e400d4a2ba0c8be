import { html, render } from "lit-html";
import { showOver } from "../dialogs.ts";
import { madeDialog } from "./made-dialog.ts";

type Question = { id: string; question: string; sentence: string; yes?: string; onYes(): unknown };

/** The question before something of the player's is deleted, over whatever is open. Enter alone cancels. */
export function askBeforeLosing({ id, question, sentence, yes = "Delete", onYes }: Question): void {
  const dialog = madeDialog(id);
  // Closed first, it gives the focus back to a control that may then go, and whose page knows what stands next to it.
  const lose = (): void => {
    dialog.close();
    onYes();
  };
  render(
    html`<header><h2 id="${id}-title">${question}</h2></header>
      <div class="dialog-body"><p class="muted">${sentence}</p></div>
      <footer>
        <button type="button" data-close-modal autofocus>Cancel</button>
        <button type="button" class="danger" @click=${lose}>${yes}</button>
      </footer>`,
    dialog,
  );
  showOver(dialog);
}
