/** The dialog that sets the two Pokémon of a trade side by side. It follows the trade while it is open. */
import { html, render, type TemplateResult } from "lit-html";
import { showOver } from "../../../page/dialogs.ts";
import { find } from "../../../page/dom.ts";
import { closeButton, madeDialog } from "../../../page/parts/made-dialog.ts";
import { gameLabel } from "../names.ts";
import { held } from "../page-state.ts";
import { statSheet } from "../sheet/stat-sheet.ts";
import { localShown } from "./session.ts";

const ID = "every-stat";

/**
 * A local trade is looked for first, and the online room counts only without one. Null means there
 * is no trade to compare, which makes fill close the dialog.
 */
function sheets(): TemplateResult[] | null {
  const local = localShown();
  if (local) {
    return [local.viewer, local.other].map((game) => {
      const pick = local.picks[game];
      // The pick doubles as the sheet's options, so an empty slot passes an empty object and an
      // undefined summary.
      return statSheet(pick?.summary, `From your ${gameLabel(game)} save`, pick ?? {});
    });
  }
  if (!held.online?.room) return null;
  const { you, peer } = held.online.room;
  return [
    statSheet(you?.offer?.summary, "You offer"),
    statSheet(peer?.offer?.summary, peer?.name ? `${peer.name} offers` : "They offer", peer?.offer ?? {}),
  ];
}

function fill(dialog: HTMLDialogElement): void {
  const both = sheets();
  // Closing doesn't end the function: render still runs, and lit-html draws null as nothing, so
  // the sheets of the past trade don't stay in the closed dialog.
  if (!both) dialog.close();
  render(
    html`<header>
        <div>
          <span class="kicker">ONLINE TRADE</span>
          <h2 id="every-stat-title">Every stat</h2>
          <p>Both Pokémon as the games keep them.</p>
        </div>
        ${closeButton()}
      </header>
      <div class="dialog-body" role="group" aria-label="Both Pokémon" tabindex="0">${both}</div>`,
    dialog,
  );
}

/**
 * Refreshes the dialog only while it is open, so it can be called when the dialog was never made.
 */
export function drawEveryStat(): void {
  const dialog = find<HTMLDialogElement>(ID);
  if (dialog?.open) fill(dialog);
}

export function openEveryStat(): void {
  const dialog = madeDialog(ID);
  fill(dialog);
  showOver(dialog);
}
