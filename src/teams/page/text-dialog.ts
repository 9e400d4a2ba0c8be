/** A party as Pokémon Showdown's text, to bring in or take out. */
import { html, nothing, render } from "lit-html";
import { showOver } from "../../page/dialogs.ts";
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import { closeList } from "../../page/parts/list-field.ts";
import { closeButton, madeDialog } from "../../page/parts/made-dialog.ts";
import type { TeamSet } from "../../rules/team-sets.ts";
import type { Builder } from "./builder.ts";

export type ReadTeam = {
  sets: TeamSet[];
  problems: string[];
  /** Puts them in the party's place. */
  bringIn(): void;
};

type Texts = { title: string; lead: string; button: string; onPress(): void };

/**
 * If the clipboard refuses, the older command copies the selection instead, so the text has to be
 * selected first. False means that both ways failed.
 */
async function copyFrom(box: HTMLTextAreaElement): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(box.value);
    return true;
  } catch {
    box.select();
    return document.execCommand("copy");
  }
}

/**
 * The caller makes the box and the template holds that same element, so what was typed in it
 * outlasts every redraw. The returned `draw` lets the caller report results later.
 */
function openText(box: HTMLTextAreaElement, { title, lead, button, onPress }: Texts) {
  closeList();
  const dialog = madeDialog("team-text");

  // Each call replaces both the status and the problems: leaving the second argument out clears
  // the list.
  function draw(result: string, problems: readonly string[] = []): void {
    const list = html`<ul class="note warning" tabindex="0" aria-label="Problems">
      ${problems.map((problem) => html`<li>${problem}</li>`)}
    </ul>`;
    render(
      html`<header>
          <div>
            <p class="kicker">POKÉMON SHOWDOWN TEXT</p>
            <h2 id="team-text-title">${title}</h2>
            <p>${lead}</p>
          </div>
          ${closeButton()}
        </header>
        <div class="dialog-body">${box}${problems.length ? list : nothing}</div>
        <footer>
          <p role="status">${result}</p>
          <button type="button" data-close-modal>Close</button>
          <button type="button" class="primary" @click=${onPress}>${button}</button>
        </footer>`,
      dialog,
    );
  }

  // The box enters the document with this first draw; before that it couldn't take the focus.
  // Selecting a long text may scroll it, so it is put back to its top.
  draw("");
  showOver(dialog);
  box.focus();
  box.select();
  box.scrollTop = 0;
  return { dialog, draw };
}

const textBox = (value: string, readOnly: boolean): HTMLTextAreaElement =>
  Object.assign(document.createElement("textarea"), {
    ariaLabel: "Team text",
    rows: 14,
    spellcheck: false,
    readOnly,
    value,
  });

export function openExport(text: string): void {
  const box = textBox(text, true);
  const { draw } = openText(box, {
    title: "Export this team",
    lead: "Copy it into Pokémon Showdown or keep it to share.",
    button: "Copy",
    // `draw` is assigned only after openText returns, which is soon enough, as a press can't come
    // before that.
    async onPress() {
      draw(
        (await copyFrom(box)) ? "Copied." : "It couldn't be copied. Select the text and copy it yourself.",
      );
    },
  });
}

export function openImport(builder: Builder, read: (text: string) => ReadTeam): void {
  const box = textBox("", false);

  // Reads the text afresh at each press, so it can be corrected and tried again in the same
  // dialog.
  function importText(): void {
    const { sets, problems, bringIn } = read(box.value);
    // Also the answer to the question below. With problems left to read, the dialog stays open
    // after the sets are in.
    const take = (): void => {
      draw(`Brought in ${sets.length} Pokémon.`, problems);
      bringIn();
      if (!problems.length) dialog.close();
    };
    // Two sets with one problem go straight into an empty party, but ask first if the party
    // already has Pokémon.
    if (!sets.length) draw("No Pokémon in that text could be brought in.", problems);
    else if (!problems.length || !builder.sets.length) take();
    else {
      // Drawn before the question, so that the problems are listed whether the answer is yes or
      // no.
      draw("", problems);
      askBeforeLosing({
        id: "team-replace",
        question: "Replace this party?",
        sentence: `Not all of that text could be read: ${sets.length} Pokémon would take the place of the ${builder.sets.length} in this party.`,
        yes: "Replace",
        onYes: take,
      });
    }
  }

  const { dialog, draw } = openText(box, {
    title: "Import a team",
    lead: "Paste a team from Pokémon Showdown or another team builder. It takes this party's place.",
    button: "Import",
    onPress: importText,
  });
}
