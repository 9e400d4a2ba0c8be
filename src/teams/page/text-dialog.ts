/** A party as Pokémon Showdown's text, to bring in or take out. */
import { html, nothing, render } from "lit-html";
import { closeList } from "../../page/parts/list-field.ts";
import { closeButton, madeDialog } from "../../page/parts/made-dialog.ts";
import { formatShowdown, type NameBook, parseShowdown } from "../team-text.ts";
import { type Builder, showSet } from "./builder.ts";

const WORDS = {
  import: [
    "Import a team",
    "Paste a team from Pokémon Showdown or another team builder. It takes this party's place.",
  ],
  export: ["Export this team", "Copy it into Pokémon Showdown or keep it to share."],
} as const;

async function copyFrom(box: HTMLTextAreaElement): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(box.value);
    return true;
  } catch {
    box.select();
    return document.execCommand("copy");
  }
}

export function openText(mode: keyof typeof WORDS, builder: Builder, dex: NameBook): void {
  closeList();
  const dialog = madeDialog("team-text");
  const [title, lead] = WORDS[mode];
  const box = Object.assign(document.createElement("textarea"), {
    ariaLabel: "Team text",
    rows: 14,
    spellcheck: false,
    readOnly: mode === "export",
    value: mode === "export" ? formatShowdown(builder.sets, dex, builder.level) : "",
  });

  async function copy(): Promise<void> {
    draw((await copyFrom(box)) ? "Copied." : "It couldn't be copied. Select the text and copy it yourself.");
  }

  function importText(): void {
    const { sets, problems } = parseShowdown(box.value, dex, builder.offer?.generation);
    draw(
      sets.length ? `Brought in ${sets.length} Pokémon.` : "No Pokémon in that text could be brought in.",
      problems,
    );
    if (!sets.length) return;
    builder.sets = sets;
    showSet(builder, 0);
    if (!problems.length) dialog.close();
  }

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
          <button type="button" class="primary" @click=${mode === "export" ? copy : importText}>
            ${mode === "export" ? "Copy" : "Import"}
          </button>
        </footer>`,
      dialog,
    );
  }

  draw("");
  dialog.showModal();
  box.focus();
  box.select();
  box.scrollTop = 0;
}
