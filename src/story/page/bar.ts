/** Above the two sides: the versions, the status line, and the note on a run's teams. */
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { element } from "../../page/dom.ts";
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import { choice } from "../../page/parts/choice.ts";
import { unlessInHand } from "../../page/parts/in-hand.ts";
import { cutText } from "../../rules/short-text.ts";
import { NAME_LENGTH } from "../edit-rules.ts";
import type { ShownVersion } from "../versions/editor-state.ts";
import { redraw, redrawAll } from "./drawing.ts";
import { catalogue, current, editor, loaded, remember } from "./editor.ts";
import { segments } from "./pieces.ts";
import {
  changed,
  deleteVersion,
  duplicateVersion,
  exportVersion,
  importVersions,
  newVersion,
  selectVersion,
  status,
} from "./versions.ts";
import { playedUnseen, runNote } from "./words.ts";

const field = (id: string) => element<HTMLInputElement>(id);

/** A save's answer replaces the versions, so the one shown is looked up when a control is used. */
const withShown = (use: (version: ShownVersion) => unknown) => (): void => {
  // With no version chosen the control does nothing. The callback's result is dropped, so a
  // promise it returns isn't waited for.
  const version = current();
  if (version) void use(version);
};

const rename = withShown((version) => {
  // Cut here as well as by the field's maxlength, so the stored name keeps to the limit however
  // the text got in.
  version.name = cutText(field("story-name").value, NAME_LENGTH);
  changed();
});

const play = withShown(({ id }) => {
  // One id is held for all versions, so ticking this one unticks whichever was played before, and
  // unticking leaves none.
  loaded().active = field("story-play").checked ? id : null;
  changed();
});

/** The button goes with what it ends. */
function playAsOnDisc(): void {
  // Clears what is played and leaves the version being looked at as it was.
  loaded().active = null;
  changed();
  // Moves to a control that the bar draws in every state, so the keyboard focus isn't lost along
  // with the button.
  field("story-version").focus();
}

/**
 * The id and name are taken when the button is pressed, so the question and the deletion concern
 * the same version even if another is shown by the time of the answer.
 */
const askToDelete = withShown(({ id, name }) =>
  askBeforeLosing({
    id: "story-delete-dialog",
    question: `Delete "${name}"?`,
    sentence: "Export it first if you might want it again.",
    onYes: () => deleteVersion(id),
  }),
);

function startNew(): void {
  // The name is selected when a version was really made, so that typing replaces it at once.
  if (newVersion()) field("story-name").select();
}

/**
 * New and Import wait for the state; the controls that act on a version also need one to be shown.
 * The switch uses live because a click changes the box behind lit's back: comparing with the
 * page's real value puts it right even when the drawn value is the same as last time. Leaving the
 * name field redraws the bar in a microtask, after the blur handler has returned.
 */
export function bar() {
  const { state } = editor;
  const version = current();
  const { text, kind } = status();
  return html`<header class="page-head">
      <div>
        <h1 class="page-title">Story editor</h1>
        <p class="page-lead">Every trainer in the story, place by place, and every shop. Change their Pokémon and what they sell, keep versions, and share them as files.</p>
      </div>
      <label class="switch">Play with this version
        <input type="checkbox" role="switch" id="story-play" .checked=${live(version !== null && version.id === state?.active)} ?disabled=${!version} @change=${play} />
      </label>
    </header>
    <div class="se-versions" data-gamepad-bar>
      <label for="story-version" class="kicker">Version</label>
      ${choice({
        id: "story-version",
        label: "Version",
        options: [
          [null, "The disc as it is (no edits)"],
          ...(state?.versions.map(
            ({ id, name }) => [id, id === state.active ? `${name} ▶` : name] as const,
          ) ?? []),
        ],
        value: version?.id ?? null,
        onChange: selectVersion,
      })}
      <input type="text" id="story-name" aria-label="Version name" placeholder="Version name" maxlength=${NAME_LENGTH} autocomplete="off"
        ${unlessInHand(version?.name ?? "")} ?disabled=${!version} @input=${rename} @blur=${() => queueMicrotask(() => redraw("bar"))} />
      <button type="button" id="story-new" ?disabled=${!state} @click=${startNew}>New</button>
      <button type="button" id="story-duplicate" ?disabled=${!version} @click=${withShown(duplicateVersion)}>Duplicate</button>
      <button type="button" id="story-delete" ?disabled=${!version} @click=${askToDelete}>Delete</button>
      <button type="button" id="story-import" title="Open a story edits file someone shared" ?disabled=${!state} @click=${() => importVersions(null)}>Import</button>
      <button type="button" id="story-export" title="Save this version as a file to share" ?disabled=${!version} @click=${withShown(({ id }) => exportVersion(id))}>Export</button>
    </div>
    <div class="se-status">
      <p id="story-status" role="status" data-kind=${kind ?? nothing} ?hidden=${!text}>${text}</p>
      ${state && playedUnseen(state, version) ? html`<button type="button" class="se-link" @click=${playAsOnDisc}>Play without edits</button>` : nothing}
    </div>
    ${state?.unreadFile ? html`<p class="note warning" id="story-unread">Your earlier versions couldn't be read. They are kept in ${state.unreadFile}.</p>` : nothing}`;
}

function showTeams(showing: typeof editor.showing): void {
  // Pressing the choice that is already on must not close the open member or redraw the page.
  if (showing === editor.showing) return;
  // What was open was picked among the other teams, so it is closed together with the switch. Both
  // are set before redrawAll, which draws from them.
  Object.assign(editor, { showing, open: null });
  remember("show", showing);
  redrawAll();
}

/** One shop, or the shops of a place: neither has a team. */
const showsShops = (): boolean =>
  editor.view === "shops" ||
  (editor.view === "places" && catalogue().rooms.get(editor.room ?? "")?.room.shops !== undefined);

export function teamsNote() {
  // The state is tested first, so the other two aren't asked before it is loaded. Any of the three
  // can leave the note out.
  const text = editor.state && !showsShops() && runNote(editor.state, editor.showing);
  if (!text) return nothing;
  const segment = (showing: typeof editor.showing, label: string) => ({
    label,
    on: editor.showing === showing,
    // Wrapped so that the switch happens on the press and not while the note is being drawn.
    press: () => showTeams(showing),
  });
  return html`<div id="story-teams-note" class="note">
    <p id="story-teams-text">${text}</p>
    ${segments("Teams shown", [segment("disc", "The disc's teams"), segment("run", "Your run")], "story-show")}
  </div>`;
}
