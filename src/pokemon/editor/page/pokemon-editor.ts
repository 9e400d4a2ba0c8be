/** The dialog that changes one Pokémon of the chosen game's save. Nothing is written until its button is pressed. */
import { html, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { teko } from "../../../page/bridge.ts";
import { shownName } from "../../../page/dex.ts";
import { openDialog } from "../../../page/dialogs.ts";
import { errorText } from "../../../page/errors.ts";
import { showError } from "../../../page/message-bar.ts";
import { askBeforeLosing } from "../../../page/parts/ask-before-losing.ts";
import { takeTyped } from "../../../page/parts/in-hand.ts";
import { closeList } from "../../../page/parts/list-field.ts";
import { closeButton, drawingOnce, madeDialog } from "../../../page/parts/made-dialog.ts";
import type { EditSaved } from "../../../saves/editor/edit-save.ts";
import type { PokemonPlace } from "../../../saves/pokemon/identity.ts";
import { focusOn } from "../../../teams/page/set/editing.ts";
import { editorForm, type Form } from "./editor-form.ts";

type Options = {
  onSaved?(saved: EditSaved): void;
  /** Asked once the Pokémon is read, which can take the disc's first reading. */
  stillWanted?(): boolean;
};
type Session = Form & Options & { root: HTMLDialogElement; saving: boolean; refusal: string };

const RUNNING = "Close the game to save changes to your save file.";

let session: Session | null = null;
let gameRunning = false;

const changed = ({ opened, values }: Session): boolean =>
  JSON.stringify(values) !== JSON.stringify(opened.values);

/** As the page called it when the editor opened. */
const nameOf = ({ opened: { identity, values } }: Session): string =>
  shownName({ species: identity.species, nickname: values.nickname });

/** Keeps the editor open, and asks, where leaving it would lose changes. */
function keepChanges(event: Event, leave?: () => void): void {
  const editor = session;
  if (!editor?.root.open) return;
  takeTyped();
  // Once Save is pressed they are on their way.
  if (editor.saving || !changed(editor)) return;
  event.preventDefault();
  askBeforeLosing({
    id: "pokemon-editor-drop",
    question: `Drop your changes to ${nameOf(editor)}?`,
    sentence: "They aren't in your save file yet.",
    yes: "Drop changes",
    onYes() {
      editor.root.close();
      leave?.();
    },
  });
}

window.addEventListener("beforeunload", (event) =>
  keepChanges(event, () => void teko.closeWindow().catch(showError)),
);

async function save(editor: Session): Promise<void> {
  if (editor.saving) return;
  const { game, place, identity, opened } = editor.opened;
  editor.saving = true;
  editor.redraw();
  try {
    const saved = await teko.pokemonEditSave({ game, place, identity, opened, values: editor.values });
    if (session === editor) editor.root.close();
    editor.onSaved?.(saved);
  } catch (error) {
    editor.saving = false;
    editor.refusal = errorText(error);
    if (session === editor) draw();
    else showError(error);
  }
}

function statusOf(editor: Session): string {
  if (editor.saving) return "Saving…";
  if (gameRunning) return RUNNING;
  return editor.refusal || "Your save is backed up first, and the Pokémon is marked as edited.";
}

const draw = drawingOnce(() => {
  const editor = session;
  if (!editor) return;
  const { place, boxName } = editor.opened;
  editor.root.toggleAttribute("data-unsaved", changed(editor));
  const where = place.area === "party" ? "Party" : boxName || `Box ${place.box + 1}`;
  render(
    html`<header>
        <div>
          <h2 id="pokemon-editor-title">Edit ${nameOf(editor)}</h2>
          <span class="muted">${where}, slot ${place.slot + 1}</span>
        </div>
        ${closeButton()}
      </header>
      ${keyed(editor, editorForm(editor))}
      <footer>
        <p role="status" class=${editor.refusal || gameRunning ? "refused" : ""}>${statusOf(editor)}</p>
        <button type="button" data-close-modal>Cancel</button>
        <button
          type="button"
          class="primary"
          ?disabled=${gameRunning}
          aria-disabled=${editor.saving || !changed(editor)}
          @click=${() => changed(editor) && save(editor)}
        >Save to save file</button>
      </footer>`,
    editor.root,
  );
});

export function setGameRunning(running: boolean): void {
  if (running === gameRunning) return;
  gameRunning = running;
  draw();
}

/** Fails with the main process's sentence: the game runs, a trade is under way, there is no save, it is an egg. */
export async function openPokemonEditor(
  place: PokemonPlace,
  { onSaved, stillWanted }: Options = {},
): Promise<void> {
  const opened = await teko.pokemonEditOpen(place);
  // The player may have pressed twice, or gone on to something else.
  if (openDialog() || stillWanted?.() === false) return;
  const root = madeDialog("pokemon-editor", () => {
    session = null;
    closeList();
  });
  const editor: Session = {
    opened,
    values: structuredClone(opened.values),
    root,
    onSaved,
    saving: false,
    refusal: "",
    redraw() {
      editor.refusal = "";
      draw();
    },
  };
  session = editor;
  root.oncancel = (event) => keepChanges(event);
  draw();
  root.showModal();
  focusOn(root, "Nickname");
}
