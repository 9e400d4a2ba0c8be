/** Loading, keeping and sharing the player's versions. No change is dropped before the main process has it. */
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { saver } from "../../page/saving.ts";
import {
  type Edits,
  MAX_VERSIONS,
  NEW_NAME,
  newId,
  noEdits,
  tooManyVersions,
  uniqueName,
} from "../edit-rules.ts";
import type { StoryView } from "../story-data.ts";
import type { EditorState, GameVersions, ShownVersion } from "../versions/editor-state.ts";
import { prepare } from "./catalogue.ts";
import { redraw, redrawAll } from "./drawing.ts";
import { current, editor, freshSights, loaded, recall, story } from "./editor.ts";
import { baseStatus } from "./words.ts";

const SAVE_DELAY = 400;
const SAVED_SHOWS = 2500;

type Status = { text: string; kind?: "saved" | "error" | "warn" };

let told: Status | null = null;
let returning: ReturnType<typeof setTimeout> | undefined;
let saveFailure: Status | null = null;

/** A save that failed stays in sight until one succeeds. */
export function status(): Status {
  const { state } = editor;
  if (!state) return { text: "" };
  return (
    told ?? saveFailure ?? { text: baseStatus(state, current()), kind: state.takesEdits ? undefined : "warn" }
  );
}

/** Null returns to what the line says at rest. */
function setStatus(next: Status | null): void {
  clearTimeout(returning);
  told = next;
  if (next?.kind === "saved") returning = setTimeout(() => setStatus(null), SAVED_SHOWS);
  redraw("bar");
}

function savedStatus(state: EditorState): Status {
  const isPlayed = !editor.currentId || editor.currentId === state.active;
  return state.gameRuns && isPlayed
    ? { text: "Saved. The game that runs now has it from its next start." }
    : { text: `Saved. ${baseStatus(state, current())}`, kind: "saved" };
}

/** What was said of the game that ran holds no longer. */
export function gameEnded(): void {
  if (!editor.state?.gameRuns) return;
  editor.state.gameRuns = false;
  setStatus(null);
}

export const refuse = (text: string): void => setStatus({ text, kind: "error" });

function showOneOf(...wanted: (string | null)[]): void {
  const { versions, active } = loaded();
  editor.currentId =
    [...wanted, active].find((id) => versions.some((version) => version.id === id)) ??
    versions[0]?.id ??
    null;
}

/** The versions that the main process has as they are: a save names them by their ids alone. */
let filed = new Set<string>();
const allFiled = (): void => {
  filed = new Set(loaded().versions.map(({ id }) => id));
};

const saving = saver<GameVersions | null>({
  delay: SAVE_DELAY,
  send() {
    const { game, active, versions } = loaded();
    return teko.storyEditorSave({
      game,
      active,
      versions: versions.map((version) => (filed.has(version.id) ? version.id : version)),
    });
  },
  saved(answer) {
    saveFailure = null;
    const { state } = editor;
    if (!state) return;
    if (answer?.game === state.game) {
      const versions = state.versions.map(
        (version) => answer.versions.find(({ id }) => id === version.id) ?? version,
      );
      Object.assign(state, answer, { versions });
    }
    allFiled();
    // A refusal that came after the change is still to be read.
    setStatus(told?.kind === "error" ? told : savedStatus(state));
    redraw("list");
  },
  failed(error) {
    filed.clear();
    saveFailure = { text: `Couldn't save: ${errorText(error)}`, kind: "error" };
    setStatus(null);
  },
});

export const { flush } = saving;

/** Every change ends with this. */
export function changed(): void {
  const version = current();
  if (version) {
    version.updated = Date.now();
    filed.delete(version.id);
  }
  saving.changed();
  setStatus({ text: "Saving…" });
}

function takeStory({ data, ...answer }: EditorState & { data: StoryView }, keepVersions: boolean): void {
  const before = editor.state;
  const sameDisc = before?.game === answer.game && story().trainers.length === data.trainers.length;
  const own = keepVersions && before ? { versions: before.versions, active: before.active } : {};
  const catalogue = prepare(data);
  editor.state = { ...answer, ...own, catalogue };
  if (!keepVersions) allFiled();
  if (!sameDisc) Object.assign(editor, freshSights());
  editor.showing = recall("show") === "run" ? "run" : "disc";
  showOneOf(editor.currentId, recall("editor"));
  const entry = [editor.room, recall("room"), ...catalogue.rooms.keys()]
    .map((key) => catalogue.rooms.get(key ?? ""))
    .find(Boolean);
  editor.room = entry?.room.key ?? null;
  if (entry) editor.openAreas.add(entry.area.key);
  if (!saving.unsaved()) told = null;
}

/** Leaves the page as it is while it holds a change that can't be saved. */
export async function load(): Promise<void> {
  if (!(await flush())) return;
  const before = saving.changes();
  try {
    const answer = await teko.storyEditor();
    const sameGame = answer.game === editor.state?.game;
    if (sameGame || (await flush())) takeStory(answer, sameGame && saving.changes() !== before);
  } catch (error) {
    if (!(await flush())) return;
    editor.state = null;
    throw error;
  }
}

export function selectVersion(id: string | null): void {
  editor.currentId = id;
  editor.open = null;
  if (!saving.ahead()) told = null;
  redrawAll();
}

/** Appends a version and shows it; null, with a word to the player, when there is no room. */
function addVersion(content: Edits, name: string, ending = ""): ShownVersion | null {
  const { versions } = loaded();
  if (versions.length >= MAX_VERSIONS) {
    refuse(tooManyVersions("make"));
    return null;
  }
  const taken = versions.map((version) => version.name);
  const version = {
    id: newId(),
    name: uniqueName(name, taken, ending),
    created: Date.now(),
    updated: Date.now(),
    ...content,
  };
  versions.push(version);
  editor.currentId = version.id;
  return version;
}

/** The version to change. A first change makes one, which is played with unless another is. */
export function editable(): ShownVersion | null {
  const shown = current();
  if (shown) return shown;
  const version = addVersion(noEdits(), NEW_NAME);
  if (version) loaded().active ??= version.id;
  return version;
}

function showAdded(version: ShownVersion | null): boolean {
  if (!version) return false;
  selectVersion(version.id);
  changed();
  return true;
}

export const newVersion = (): boolean => showAdded(addVersion(noEdits(), NEW_NAME));

export function duplicateVersion({ name, trainers, shadows, shops, prices }: ShownVersion): void {
  showAdded(addVersion(structuredClone({ trainers, shadows, shops, prices }), name, " copy"));
}

export function deleteVersion(id: string): void {
  const state = loaded();
  state.versions = state.versions.filter((version) => version.id !== id);
  if (state.active === id) state.active = null;
  selectVersion(state.versions[0]?.id ?? null);
  changed();
}

export async function exportVersion(id: string): Promise<void> {
  if (!(await flush())) return;
  const { game, versions } = loaded();
  try {
    const answer = await teko.storyEditorExport(id, game);
    const name = versions.find((version) => version.id === id)?.name;
    if ("file" in answer) setStatus({ text: `Exported "${name}" as ${answer.file}.`, kind: "saved" });
  } catch (error) {
    refuse(`Couldn't export: ${errorText(error)}`);
  }
}

/** Without paths the player is asked for files. */
export async function importVersions(paths: string[] | null): Promise<void> {
  if (!(await flush()) || !editor.state) return;
  const before = saving.changes();
  try {
    const answer = await teko.storyEditorImport(paths, editor.state.game);
    if ("cancelled" in answer || answer.game !== editor.state?.game) return;
    const { state } = editor;
    const { versions, active, imported } = answer;
    if (saving.changes() === before) {
      Object.assign(state, { versions, active });
      allFiled();
    } else {
      // The page's own are newer than the answer's, and a save of them meanwhile lacked the imported ones.
      state.versions.push(...versions.filter(({ id }) => imported.includes(id)));
      changed();
    }
    selectVersion(imported.at(-1) ?? editor.currentId);
    setStatus({
      text: `Imported "${current()?.name}". Turn on Play with this version to play with it.`,
      kind: "saved",
    });
  } catch (error) {
    refuse(`Couldn't import: ${errorText(error)}`);
  }
}
