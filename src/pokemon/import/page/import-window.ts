/*
 * Shows one opened handheld save in a dialog, where the player ticks Pokémon and brings them over.
 * showImport sets the shared shown state, and drawImport renders from it whenever the page
 * redraws, so handlers change the state and call redraw. bring sends the picks to the main process
 * and may outlast the window: it keeps its own reference to the state it began with and compares
 * it with shown before it touches the dialog.
 */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { knowLater, shownName, spriteOf } from "../../../page/dex.ts";
import { showDialog } from "../../../page/dialogs.ts";
import { errorText } from "../../../page/errors.ts";
import { setMessage } from "../../../page/message-bar.ts";
import { showPage } from "../../../page/navigation.ts";
import { closeButton, madeDialog } from "../../../page/parts/made-dialog.ts";
import { spriteTile } from "../../../page/parts/sprite-tile.ts";
import { openSettings } from "../../../page/settings/settings.ts";
import { everyPokemon, isFull } from "../../../saves/model/save-model.ts";
import { gameLabel } from "../../page/names.ts";
import { held, redraw, refresh, type Shelf, waitsForField } from "../../page/page-state.ts";
import { WAITS_FOR_FIELD } from "../../page/shadowtrade-panel.ts";
import { statSheet } from "../../page/sheet/stat-sheet.ts";
import { placeOf, shelfBar, shelfGrid, slotsOf } from "../../page/shelf.ts";
import type { FileView, ImportWindowView, PlaceView } from "../import-view.ts";
import { copyNote, KICKERS, outcome, placeKey, reasonsOf, type StatusLine, saveOf } from "./import-words.ts";

/** A handheld save's party and boxes, to pick the Pokémon that come over. The main process judges and copies them. */

/** One file, for as long as it is shown. Picks hold across tabs and boxes. */
type Shown = {
  /**
   * Replaced by the view that comes back after an import, so what is already in the save shows as
   * such.
   */
  file: FileView;
  /** The name of the game they come into. */
  into: string;
  shelf: Shelf;
  /**
   * Keys from placeKey, not the places themselves, so picks still match after file is replaced.
   */
  picked: Set<string>;
  /**
   * The key of the tile clicked last, which may be one that can't come.
   */
  lookedAt: string | null;
  status: StatusLine[];
};

let shown: Shown | null = null;
/**
 * Kept outside Shown, so an import under way still blocks a second one after the window closes or
 * another file opens.
 */
let isBringing = false;

/** Pokémon that are on their way come all the same. */
function close(): void {
  // An import under way sees this when it ends, and reports on the page instead.
  shown = null;
  teko.saveImport("close").catch(() => {});
}

const dialog = (): HTMLDialogElement => madeDialog("import-window", close, "large");

/**
 * Toggles the places as a group. With two of three picked, the third is added; with all three
 * picked, all are cleared. Places that can't come are left out, and during an import the picks
 * stay as they are, though the redraw still shows a newly looked at tile.
 */
function setPicked({ picked }: Shown, places: PlaceView[]): void {
  const keys = isBringing ? [] : places.filter(({ canImport }) => canImport).map(placeKey);
  const hasAll = keys.every((key) => picked.has(key));
  for (const key of keys) picked[hasAll ? "delete" : "add"](key);
  redraw();
}

async function bring(now: Shown): Promise<void> {
  const { picked, into } = now;
  // Follows the order of the file, not the order of the clicks.
  const sent = everyPokemon(now.file).filter((place) => picked.has(placeKey(place)));
  if (isBringing || !sent.length) return;
  isBringing = true;
  now.status = [];
  redraw();
  try {
    const answer = await teko.saveImport("import", sent.map(placeOf));
    // The finally block still runs on this return, so the button doesn't stay off.
    if (!("results" in answer)) return;
    const { view, results } = answer;
    // Names come from the summaries as they were sent; a result without one falls back to its
    // nickname.
    const summaries = new Map(sent.map((place) => [placeKey(place), place.summary]));
    now.status = outcome(results, sent.length, into, ({ place, nickname }) => {
      const summary = summaries.get(placeKey(place));
      return summary ? shownName(summary) : nickname;
    });
    // What failed stays ticked, ready for another try.
    for (const { ok, place } of results) if (ok) picked.delete(placeKey(place));
    // The window may have closed or moved on to another file meanwhile, and that one mustn't be
    // changed. If the answer has no file, there is nothing left to show and the dialog closes.
    if (shown === now) {
      if (view.file) now.file = view.file;
      else dialog().close();
    }
  } catch (error) {
    now.status = [{ text: errorText(error), failed: true }];
  } finally {
    isBringing = false;
    // Comes after isBringing is cleared, because it redraws and the button's label and state
    // depend on that flag.
    tellOutcome(now);
    // Also after a failure: those before it are in the save.
    void refresh();
  }
}

/** On the page when its window was closed meanwhile. */
function tellOutcome(now: Shown): void {
  redraw();
  if (shown !== now || !dialog().open) {
    setMessage(
      now.status.map(({ text }) => text).join(" "),
      now.status.some(({ failed }) => failed),
    );
  } else if (!dialog().querySelector(":focus:enabled")) {
    // A button that turns off drops the keyboard's and the controller's place.
    dialog().querySelector<HTMLElement>("#import-close")?.focus();
  }
}

function tile(now: Shown, place: PlaceView): TemplateResult {
  const { summary, canImport, already } = place;
  const key = placeKey(place);
  const isPicked = now.picked.has(key);
  const name = summary ? shownName(summary) : "Damaged";
  // The name and level, then the first reason against it; whichever is absent is filtered out
  // below.
  const title = [summary && `${name}, level ${summary.level}`, reasonsOf(place)[0]];
  const mark = canImport
    ? html`<span class="import-tick" aria-hidden="true">${isPicked ? "✓" : nothing}</span>`
    : html`<span class="import-tag" ?data-already=${already}>${already ? "In your save" : "Can't come"}</span>`;
  return spriteTile({
    name,
    key,
    src: summary && spriteOf(summary),
    caption: summary && `Lv. ${summary.level}`,
    marks: { shiny: summary?.shiny },
    dimmed: canImport ? null : "grey",
    title: title.filter(Boolean).join(". "),
    picked: canImport ? isPicked : undefined,
    trailing: now.lookedAt === key ? html`${mark}<i class="looked-at"></i>` : mark,
    onPick() {
      // Set before setPicked, whose redraw shows it. A Pokémon that can't come is looked at in
      // this way without being ticked.
      now.lookedAt = key;
      setPicked(now, [place]);
    },
  });
}

function picker(now: Shown): TemplateResult {
  const { file, shelf, picked } = now;
  const slots = slotsOf(file, shelf);
  // Drops empty slots as well as Pokémon that can't come, which is what makes the cast hold.
  const able = slots.filter((place) => place?.canImport) as PlaceView[];
  return html`<section class="shelf" aria-label="Pokémon to bring">
    <div class="import-bar">
      ${shelfBar(file, shelf)}
      <button type="button" class="quiet small" ?hidden=${!able.length} @click=${() => setPicked(now, able)}>
        ${able.every((place) => picked.has(placeKey(place))) ? "Clear these" : "Select all here"}
      </button>
    </div>
    ${everyPokemon(file).some(({ needsSetting }) => needsSetting) ? LATER_OFF : nothing}
    <div id="import-grid" class="scrolls">${shelfGrid(shelf, slots, (place) => tile(now, place))}</div>
    ${slots.some(Boolean) ? nothing : html`<p class="muted">${shelf.area === "party" ? "No Pokémon in this party." : "This box is empty."}</p>`}
  </section>`;
}

function showLaterGenerations(): void {
  dialog().close();
  openSettings("generations");
}

/**
 * Stands above the grid as soon as one Pokémon anywhere in the file, not just in this box, waits
 * on a setting.
 */
const LATER_OFF = html`<p class="note warning import-later">
  More can come with later generations on.
  <button type="button" class="small" @click=${showLaterGenerations}>Later generations</button>
</p>`;

function detail({ file, into, lookedAt }: Shown): unknown {
  // Looked up again on each draw, so the details follow a replaced file. Nothing looked at, or a
  // key no longer there, gives the hint below.
  const place = everyPokemon(file).find((one) => placeKey(one) === lookedAt);
  if (!place) {
    return html`<div class="empty"><i class="icon icon-pokemon"></i>
      <p>Pick the Pokémon to bring to your ${into} save: each one you click is ticked, and its every stat shows here.</p></div>`;
  }
  return html`${place.summary ? statSheet(place.summary, `In ${saveOf(file, "your")}`, { from: file.gameName }) : nothing}
    <div class="import-notes">
      ${reasonsOf(place).map((problem) => html`<p class="note error">${problem}</p>`)}
      ${place.notes.map((note) => html`<p class="note warning" role="note">${note}</p>`)}
    </div>`;
}

/**
 * The first case that holds wins: an import under way, then a lack of room, then the number
 * picked.
 */
function bringLabel({ picked, into }: Shown, hasRoom: boolean): string {
  if (isBringing) return "Bringing them over…";
  if (!hasRoom) return "Your party and PC boxes are full";
  return picked.size ? `Bring ${picked.size} Pokémon to your ${into} save` : "Pick Pokémon to bring";
}

/** The page draws it with itself: what the running game does shows here too. */
export function drawImport(): void {
  if (!shown) return;
  // The handlers below capture this object, so an import started here keeps to its own file even
  // if shown changes.
  const now = shown;
  const { file, into, picked, status } = now;
  // Room is assumed while the page has no model to count in.
  const hasRoom = !held.view?.model || !isFull(held.view.model);
  dialog().toggleAttribute("data-unsaved", picked.size > 0);
  render(
    html`<header>
        <div>
          <p class="kicker">${KICKERS[file.kind]}</p>
          <h2 id="import-window-title">${saveOf(file, "Your")}</h2>
          <p class="figures">${file.name} · ID ${String(file.trainerId).padStart(5, "0")}</p>
        </div>
        ${closeButton()}
      </header>
      <div class="import-body">
        ${picker(now)}
        <aside id="import-detail" class="scrolls" aria-label="The Pokémon looked at" aria-live="polite" tabindex="0">${detail(now)}</aside>
      </div>
      <div id="import-status" class="scrolls" role="status" tabindex=${status.length ? 0 : nothing}>${
        isBringing && waitsForField() ? html`<p class="note warning">${WAITS_FOR_FIELD}</p>` : nothing
      }${status.map(
        ({ text, failed }) => html`<p class="note ${failed ? "error" : "good"}">${text}</p>`,
      )}</div>
      <footer>
        <p>${copyNote(file.gameName, into, held.view?.source === "live")}</p>
        <button type="button" id="import-close" data-close-modal>Close</button>
        <button type="button" id="import-bring" class="primary" ?disabled=${isBringing || !hasRoom || !picked.size} @click=${() => bring(now)}>
          ${bringLabel(now, hasRoom)}
        </button>
      </footer>`,
    dialog(),
  );
}

export function showImport({ game, file }: ImportWindowView): void {
  if (!file) return;
  // The player may have left the page while the save was read.
  if (!held.shown) showPage("pokemon");
  // Has to precede the redraw, which asks for the names and sprites of these species.
  knowLater(file.laterSpecies);
  // Opens on the party, or on the first box if the party is empty.
  const shelf: Shelf = { area: file.party.length ? "party" : "box", box: 0 };
  // A fresh object drops the picks and messages of the file shown before.
  shown = { file, into: gameLabel(game), shelf, picked: new Set(), lookedAt: null, status: [] };
  redraw();
  // An open window simply changes to the new file and keeps the focus where it is.
  if (dialog().open) return;
  showDialog(dialog().id);
  const first = (selector: string) => dialog().querySelector<HTMLElement>(selector);
  // Focus goes to the first tile that can be clicked, or else to the pressed button, such as when
  // the grid is empty.
  (first("#import-grid button:enabled") ?? first('[aria-pressed="true"]'))?.focus();
}
