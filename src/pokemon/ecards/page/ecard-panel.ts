/*
 * Draws the panel of e-Reader cards and sends its clicks to the launcher. The module keeps the
 * last state it was given, the last failure and whether the running game scans no cards, and
 * `draw` renders the whole panel from these. Clicks and refreshes go through `ask`, which waits
 * for the answer, updates all three and draws again. Nothing is changed ahead of an answer, so the
 * panel shows what the launcher last reported.
 */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { counted } from "../../../page/counted.ts";
import { errorText } from "../../../page/errors.ts";
import { current, gameHas } from "../../../page/record.ts";
import { explainedTitle } from "../../page/door.ts";
import type { EcardListing, TrainerListing } from "../card-folder.ts";
import type { EcardState } from "../ecard-requests.ts";

/** The e-Reader cards, in the side column of the Pokémon page. */

const EXPLANATION =
  "Colosseum-e card battles from the Japanese release, behind Phenac Stadium's left door, with dumps of your own e-Reader cards (.raw). Each scan takes the card with the easiest level left to win, a lost or skipped fight coming back after the others. To play a particular fight next, pick it here.";
/**
 * Stands for the state before the first answer, and again after a refresh that failed.
 */
const NO_CARDS: EcardState = { folder: "", cards: [], next: "", running: false };

let state = NO_CARDS;
let failure = "";
/** The game that runs was started without a folder, and scans no cards. */
let scansNone = false;

/** It draws itself, and hides for a game without the cards. */
export const ecardPanel = Object.assign(document.createElement("section"), {
  id: "ecards",
  className: "sheet side-card",
  hidden: true,
});
ecardPanel.setAttribute("aria-labelledby", "ecards-title");

/**
 * Handlers needn't catch anything: a failed request ends as a message in the panel.
 */
async function ask(request: Promise<EcardState>, afterFailure?: EcardState): Promise<void> {
  try {
    state = await request;
    failure = "";
  } catch (error) {
    // A failed click keeps the cards on show, while a refresh passes an empty state, so that old
    // cards don't stay beside its error.
    state = afterFailure ?? state;
    failure = errorText(error);
  }
  // Once seen running without a folder, the game keeps this true even after a folder is chosen, as
  // it only takes cards from its next start. It falls back to false when a state says that no game
  // runs.
  scansNone = state.running && (scansNone || !state.folder);
  draw();
}

export async function refreshEcards(): Promise<void> {
  // Checked on each refresh, since the current game may have changed; a hidden panel sends no
  // request.
  ecardPanel.hidden = !gameHas(current(), "ecard");
  if (!ecardPanel.hidden) await ask(teko.ecardState(), NO_CARDS);
}

/**
 * Numbers are filled up to three digits, so card 10 of ミナ reads "010 ミナ".
 */
const nameOf = (card: EcardListing): string =>
  card.kind === "stadium" ? card.name : `${String(card.number).padStart(3, "0")} ${card.trainer}`;

/**
 * The badge may show a single letter, so its full meaning goes both to the tooltip and to screen
 * readers, which the `img` role makes take it as one label.
 */
const mark = (text: string, title: string, look: string) =>
  html`<span class="badge ${look}" role="img" aria-label=${title} title=${title}>${text}</span>`;

const levelMarks = ({ levelNames, won, next }: TrainerListing): TemplateResult[] =>
  levelNames.map((name, level) => {
    // Three standings: with levels won as [true, false, false], `next` is 1, so the marks read
    // won, plays next and not won.
    const [standing, look] = won[level]
      ? ["won", "good"]
      : level === next
        ? ["plays next", "accent"]
        : ["not won", ""];
    return mark(name.charAt(0), `${name}: ${standing}`, look);
  });

function lineOf(card: EcardListing): string {
  if (card.kind === "stadium") return "Sets where the battles are";
  // Tested against null and not for truth, since 0 is the first level.
  return card.next === null ? "Every level won" : `Next: ${card.levelNames[card.next]}`;
}

function row(card: EcardListing): TemplateResult {
  // With no pick `state.next` is "", which matches no card's file.
  const isNext = card.file === state.next;
  const title = isNext
    ? "The next scan in the game gives this card. Click to undo."
    : "Make this the card the next scan in the game gives";
  const label = isNext ? "Next scan" : "Scan next";
  return html`<li ?data-next=${isNext}>
    <span class="words">${nameOf(card)} <small>${lineOf(card)}</small></span>
    <span class="ecard-marks">${card.kind === "stadium" ? mark("Stadium", "A stadium card: the battles' place", "") : levelMarks(card)}</span>
    <button type="button" class="small" aria-label="${label}: ${nameOf(card)}" aria-pressed=${isNext} title=${title} @click=${() => ask(teko.ecardNext(isNext ? null : card.file))}>
      ${label}
    </button>
  </li>`;
}

function statusLine({ imported, skipped = [], moved, folder, cards }: EcardState): string {
  // An import of 0 still gets its sentence, to tell what was skipped. Null, from a cancelled
  // dialog, and undefined, from the other requests, fall through, so the message lasts only until
  // the next answer.
  if (typeof imported === "number") {
    const cardsCame = `Imported ${counted(imported, "card")}`;
    const kind = "Pokémon Colosseum-e card dump";
    const others = skipped.length === 1 ? `; 1 wasn't a ${kind}` : `; ${skipped.length} weren't ${kind}s`;
    const nowOwn = " The launcher's own folder is now in use: choose yours again to go back to it.";
    return `${cardsCame}${skipped.length ? others : ""}.${moved ? nowOwn : ""}`;
  }
  // A folder without cards needs a word here; with no folder at all, the path line already tells.
  return folder && !cards.length ? "No e-Reader card dumps (.raw) in this folder." : "";
}

function draw(): void {
  const { folder, cards } = state;
  // Undefined when the picked file isn't among the listed cards, and the note about the next scan
  // is then left out.
  const next = cards.find(({ file }) => file === state.next);
  const ofKind = (wanted: EcardListing["kind"]) => cards.filter(({ kind }) => kind === wanted);
  // An error takes the place of the status, which would speak of an older answer.
  const status = failure || statusLine(state);
  render(
    html`${explainedTitle({ id: "ecards", title: "e-Reader cards", explanation: EXPLANATION })}
      <div class="actions">
        <button type="button" class="small" @click=${() => ask(teko.ecardImport())}>Import cards…</button>
        <button type="button" class="small" @click=${() => ask(teko.ecardChooseFolder())}>Use a folder…</button>
      </div>
      <p class="path fine-print" title=${folder || nothing}><bdi>${folder || "No folder chosen"}</bdi></p>
      ${next ? html`<p class="note">Next scan: ${nameOf(next)}</p>` : nothing}
      ${scansNone && cards.length ? html`<p class="note">The game that runs now has these cards from its next start.</p>` : nothing}
      <ul ?hidden=${!cards.length}>${[...ofKind("trainer"), ...ofKind("stadium")].map(row)}</ul>
      <div role="status">${status ? html`<p class="note ${failure ? "error" : ""}">${status}</p>` : nothing}</div>`,
    ecardPanel,
  );
}

// Fills the panel before any answer has come; it stays hidden until `refreshEcards` finds a game
// with cards.
draw();
