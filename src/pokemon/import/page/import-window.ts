import { html, nothing, render, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../../page/bridge.ts";
import { showDialog } from "../../../page/dialogs.ts";
import { errorText } from "../../../page/errors.ts";
import { closeButton, madeDialog } from "../../../page/parts/made-dialog.ts";
import { sprite } from "../../../page/parts/sprite-tile.ts";
import { held, refresh } from "../../page/held.ts";
import { gameLabel, shownName, spriteOf } from "../../page/names.ts";
import { statSheet } from "../../page/sheet/stat-sheet.ts";
import { moveByArrows } from "../../page/shelf.ts";
import type { FileView, ImportWindowView, PlaceView } from "../view.ts";
import {
  boxLabel,
  copyNote,
  everyPlace,
  KICKERS,
  outcome,
  placeKey,
  reasonsOf,
  type StatusLine,
} from "./import-words.ts";

/** A handheld save's party and boxes, to pick the Pokémon that come over. The main process judges and copies them. */

type Tab = "party" | "boxes";

/** One file, for as long as it is shown. Picks hold across tabs and boxes. */
type Shown = {
  file: FileView;
  /** The name of the game they come into. */
  into: string;
  tab: Tab;
  box: number;
  picked: Set<string>;
  lookedAt: string | null;
  status: StatusLine[];
};

let shown: Shown | null = null;
let isBringing = false;

function dialog(): HTMLDialogElement {
  return madeDialog("import-window", () => {
    // Closing doesn't stop Pokémon that are on their way.
    if (isBringing) return;
    shown = null;
    teko.saveImport("close").catch(() => {});
  });
}

function change(changes: Partial<Shown>): void {
  if (shown) Object.assign(shown, changes);
  draw();
}

function setPicked({ picked }: Shown, places: PlaceView[]): void {
  const keys = isBringing ? [] : places.filter(({ canImport }) => canImport).map(placeKey);
  const hasAll = keys.every((key) => picked.has(key));
  for (const key of keys) picked[hasAll ? "delete" : "add"](key);
}

async function bring(now: Shown): Promise<void> {
  const { picked } = now;
  const sent = everyPlace(now.file).filter((place) => picked.has(placeKey(place)));
  if (isBringing || !sent.length) return;
  isBringing = true;
  change({ status: [] });
  try {
    const answer = await teko.saveImport(
      "import",
      sent.map(({ area, box, slot }) => ({ area, box, slot })),
    );
    if (!("results" in answer)) return;
    const { view, results } = answer;
    const summaries = new Map(sent.map((place) => [placeKey(place), place.summary]));
    now.status = outcome(results, sent.length, now.into, ({ place, nickname }) => {
      const summary = summaries.get(placeKey(place));
      return summary ? shownName(summary) : nickname;
    });
    for (const { ok, place } of results) if (ok) picked.delete(placeKey(place));
    if (view.file) now.file = view.file;
    else dialog().close();
  } catch (error) {
    now.status = [{ text: errorText(error), failed: true }];
  } finally {
    isBringing = false;
    draw();
    // Also after a failure: those before it are in the save.
    void refresh();
    keepFocus();
  }
}

/** A button that turns off drops the keyboard's and the controller's place. */
function keepFocus(): void {
  if (dialog().open && !dialog().querySelector(":focus:enabled"))
    dialog().querySelector<HTMLElement>("#import-close")?.focus();
}

function tile(now: Shown, place: PlaceView | null): TemplateResult {
  if (!place) {
    return html`<button type="button" role="option" class="sprite-tile vacant" aria-label="Empty" aria-selected="false" disabled></button>`;
  }
  const { summary, canImport, already } = place;
  const key = placeKey(place);
  const name = summary ? shownName(summary) : "Damaged";
  const title = [summary && `${name}, level ${summary.level}`, reasonsOf(place)[0]]
    .filter(Boolean)
    .join(". ");
  function press(): void {
    setPicked(now, [place!]);
    change({ lookedAt: key });
  }
  return html`<button type="button" role="option" class="sprite-tile" data-layout="card" data-key=${key} title=${title}
    aria-selected=${now.picked.has(key)} ?data-looked-at=${now.lookedAt === key} @click=${press}>
    ${sprite({
      src: summary && spriteOf(summary),
      size: now.tab === "party" ? "large" : "small",
      marks: { shiny: summary?.shiny },
      dimmed: canImport ? null : "grey",
    })}
    <span class="tile-words"><small>${summary ? `Lv. ${summary.level}` : nothing}</small> <strong>${name}</strong></span>
    ${
      canImport
        ? html`<span class="import-tick" aria-hidden="true">${now.picked.has(key) ? "✓" : nothing}</span>`
        : html`<span class="import-tag" ?data-already=${already}>${already ? "In your save" : "Can't come"}</span>`
    }
  </button>`;
}

function boxBar({ file: { boxes }, box }: Shown): TemplateResult {
  const stepButton = (label: string, sign: string, step: number) =>
    html`<button type="button" class="icon-button" aria-label=${label} title=${label}
      @click=${() => change({ box: (box + step + boxes.length) % boxes.length })}>${sign}</button>`;
  const choose = ({ target }: Event) =>
    target instanceof HTMLSelectElement && change({ box: target.selectedIndex });
  return html`<div class="import-boxes">
    ${stepButton("Previous box", "‹", -1)}
    <select aria-label="Box" @change=${choose}>
      ${boxes.map((one, index) => html`<option .selected=${live(index === box)}>${boxLabel(one, index)}</option>`)}
    </select>
    ${stepButton("Next box", "›", 1)}
  </div>`;
}

function picker(now: Shown): TemplateResult {
  const { file, tab, picked } = now;
  const slots = tab === "party" ? file.party : (file.boxes[now.box]?.pokemon ?? []);
  const here = slots.filter((place) => place !== null);
  const able = here.filter(({ canImport }) => canImport);
  const tabButton = (id: Tab, label: string) =>
    html`<button type="button" role="tab" aria-selected=${tab === id} @click=${() => change({ tab: id })}>${label}</button>`;
  function pickAll(): void {
    setPicked(now, able);
    draw();
  }
  return html`<section class="import-picker">
    <div class="import-bar">
      <div class="segments" role="tablist" aria-label="Party or boxes">${tabButton("party", "Party")}${tabButton("boxes", "Boxes")}</div>
      ${tab === "boxes" ? boxBar(now) : nothing}
      <button type="button" id="import-all" class="quiet small" ?hidden=${!able.length} @click=${pickAll}>
        ${able.every((place) => picked.has(placeKey(place))) ? "Clear these" : "Select all here"}
      </button>
    </div>
    <div id="import-grid" class="sprite-grid scrolls" data-tab=${tab} role="listbox" aria-multiselectable="true"
      aria-label="Pokémon to bring" ?hidden=${!slots.length} @keydown=${moveByArrows}>${slots.map((place) => tile(now, place))}</div>
    <p class="import-none" ?hidden=${here.length > 0}>${tab === "party" ? "No Pokémon in this party." : "This box is empty."}</p>
  </section>`;
}

function detail({ file, into, lookedAt }: Shown): unknown {
  const place = everyPlace(file).find((one) => placeKey(one) === lookedAt);
  if (!place) {
    return html`<div class="empty"><i class="icon icon-pokemon"></i>
      <p>Pick the Pokémon to bring to your ${into} save: each one you click is ticked, and its every stat shows here.</p></div>`;
  }
  const heading = `In ${file.trainer || "your"}'s ${file.gameName} save`;
  return html`${place.summary ? statSheet(place.summary, heading, { from: file.gameName }) : nothing}
    <div class="import-notes">
      ${reasonsOf(place).map((problem) => html`<p class="note error">${problem}</p>`)}
      ${place.notes.map((note) => html`<p class="note warning" role="note">${note}</p>`)}
    </div>`;
}

function bringLabel({ picked, into }: Shown): string {
  if (isBringing) return "Bringing them over…";
  return picked.size ? `Bring ${picked.size} Pokémon to your ${into} save` : "Pick Pokémon to bring";
}

function draw(): void {
  if (!shown) return;
  const now = shown;
  const { file, status } = now;
  render(
    html`<header>
        <div>
          <p class="kicker">${KICKERS[file.kind]}</p>
          <h2 id="import-window-title">${file.trainer || "Your"}'s ${file.gameName} save</h2>
          <p class="figures">${file.name} · ID ${String(file.trainerId).padStart(5, "0")}</p>
        </div>
        ${closeButton()}
      </header>
      <div class="import-body">
        ${picker(now)}
        <aside id="import-detail" class="scrolls" aria-label="The Pokémon looked at" aria-live="polite" tabindex="0">${detail(now)}</aside>
      </div>
      <div id="import-status" class="scrolls" role="status" tabindex=${status.length ? 0 : nothing}>${status.map(
        ({ text, failed }) => html`<p class="note ${failed ? "error" : "good"}">${text}</p>`,
      )}</div>
      <footer>
        <p>${copyNote(file.gameName, now.into, held.view?.source === "live")}</p>
        <button type="button" id="import-close" data-close-modal>Close</button>
        <button type="button" id="import-bring" class="primary" ?disabled=${isBringing || !now.picked.size} @click=${() => bring(now)}>
          ${bringLabel(now)}
        </button>
      </footer>`,
    dialog(),
  );
}

export function showImport({ game, file }: ImportWindowView): void {
  if (!file) return;
  const into = gameLabel(game);
  const tab = file.party.length ? "party" : "boxes";
  shown = { file, into, tab, box: 0, picked: new Set(), lookedAt: null, status: [] };
  draw();
  if (dialog().open) return;
  showDialog(dialog().id);
  const first = (selector: string) => dialog().querySelector<HTMLElement>(selector);
  (first("#import-grid button:enabled") ?? first("[role=tab][aria-selected=true]"))?.focus();
}
