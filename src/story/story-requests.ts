/*
 * Answers the Story editor page: loading its data, saving versions, exporting and importing them
 * as files, and fetching a trainer's model. Loading reads the disc's story and keeps it in
 * `shown`, which saves are checked against. Export and import instead get the story again through
 * `storyOf` and work on the stored versions, so an edit has to be saved before it can be exported.
 */
import { readFileSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { trainerModel } from "../heroes/customize/reader-thread.ts";
import type { Answers, Sender } from "../main/bridge.ts";
import { choosePaths, chooseSavePath } from "../main/dialogs.ts";
import { writeBesideOthers } from "../main/files/atomic-file.ts";
import { attempt } from "../main/files/files.ts";
import { downloadsFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { config, requireFeature } from "../main/preferences.ts";
import { chosenDisc } from "../pokedex/chosen-disc.ts";
import { textOf } from "../rules/values.ts";
import { get } from "../settings/games.ts";
import { MAX_VERSIONS, tooManyVersions } from "./edit-rules.ts";
import { gameTakes } from "./later/later.ts";
import { storyTeamsDiffer } from "./runs/run-view.ts";
import type { storyChannels } from "./story-channels.ts";
import type { StoryData } from "./story-data.ts";
import { discStory, storyDiscData } from "./story-disc.ts";
import {
  currentEntry,
  type EditorState,
  saveVersions,
  shownVersions,
  writeEntry,
} from "./versions/editor-state.ts";
import { normalizeVersion } from "./versions/normalize.ts";
import { exportVersion, importVersion, sharedFileName } from "./versions/shared-file.ts";

/**
 * 8,388,608 bytes; a file of exactly this size still passes.
 */
const LARGEST_IMPORT = 8 * 1024 * 1024;
const FILTERS = [{ name: "Story edits", extensions: ["json"] }];
const CANCELLED = { cancelled: true } as const;

/** What the page edits against. A save never waits for a disc, so saves keep their order and the last one lands. */
let shown: StoryData | null = null;

const requireEditor = (): void => requireFeature("storyEditor", "The Story editor");

const editorState = (data: StoryData): EditorState => ({
  ...shownVersions(data),
  takesEdits: gameTakes("storyEdits", config.repo, data.game),
  teams: storyTeamsDiffer(data),
});

/** An update chooses the other game by itself, while the page still shows this one. */
function storyOf(game: unknown): Promise<StoryData> {
  // Called without arguments, `storyDiscData` goes by the disc and settings chosen now, so without
  // this check one game's edits would be measured against the other game's story.
  if (game !== config.game)
    throw new Error(`These edits are for ${get(game).name}. Choose it on the Play page first.`);
  return storyDiscData();
}

async function exportEdits(sender: Sender, id: unknown, game: unknown) {
  const data = await storyOf(game);
  const stored = currentEntry(data.game).versions.find((version) => version.id === id);
  if (!stored) throw new Error("Choose a version to export.");
  const defaultPath = join(downloadsFolder(), sharedFileName(stored.name, data.game));
  const path = await chooseSavePath(sender, { title: "Export story edits", defaultPath, filters: FILTERS });
  if (!path) return CANCELLED;
  // A stored version may have had only its shape checked, so it is fitted to the disc and the
  // current lists before it is written out.
  writeBesideOthers(path, exportVersion(normalizeVersion(stored, data), data.game));
  log(`Story editor: exported "${stored.name}" to ${path}.`);
  return { file: basename(path) };
}

/** All of the files or none. */
async function importEdits(sender: Sender, dropped: unknown, game: unknown) {
  const data = await storyOf(game);
  // A drop arrives as a list of paths; anything else opens the file dialog. An empty list counts
  // as cancelled either way.
  const paths = Array.isArray(dropped)
    ? dropped.map(textOf)
    : await choosePaths(sender, {
        title: "Import story edits",
        properties: ["openFile", "multiSelections"],
        filters: FILTERS,
      });
  if (!paths.length) return CANCELLED;
  const entry = currentEntry(data.game);
  const imported = paths.map((path) => {
    // Counted anew for each file, since the push below lengthens the list: with 48 stored and a
    // limit of 50, the third file throws. `writeEntry` comes after the loop, so the first two
    // aren't stored either.
    if (entry.versions.length >= MAX_VERSIONS) throw new Error(tooManyVersions("import"));
    const file = attempt(() => statSync(path));
    if (!file) throw new Error(`${basename(path) || "That file"} is no longer there.`);
    if (file.size > LARGEST_IMPORT)
      throw new Error(`${basename(path)} is too big to be a set of story edits.`);
    const version = importVersion(
      file.isFile() ? readFileSync(path, "utf8") : "",
      data,
      entry.versions.map(({ name }) => name),
    );
    entry.versions.push(version);
    return { ...version, path };
  });
  writeEntry(data.game, entry);
  for (const { name, path } of imported) log(`Story editor: imported "${name}" from ${path}.`);
  // Getting the state through `shownVersions` also renews `held`, so the page's next save can name
  // the imported versions by their ids alone.
  return { ...editorState(data), imported: imported.map(({ id }) => id) };
}

export const storyRequests = {
  "story-editor": async () => {
    requireEditor();
    // Set only once loading has succeeded; if that throws, saves go on against the story given
    // before.
    shown = await storyDiscData();
    const { raw: _raw, trainerModels: _models, ...data } = shown;
    return { ...editorState(shown), data };
  },
  "story-editor-save": (_sender, entry) => {
    requireEditor();
    return saveVersions(entry, shown);
  },
  "story-editor-export": exportEdits,
  "story-editor-import": importEdits,
  "story-trainer-model": async (_sender, model, game = config.game) => {
    requireEditor();
    // The page may not have heard yet that the other game was chosen, whose trainers have the same numbers.
    if (game !== config.game) return null;
    const rom = chosenDisc();
    // `discStory` answers from memory while the disc's stamp is the same. A number past the end of
    // the list gives undefined, which becomes null below.
    const archive = typeof model === "number" ? discStory(rom).trainerModels[model] : null;
    return archive ? trainerModel(rom, config.game, archive.file) : null;
  },
} satisfies Partial<Answers<typeof storyChannels>>;
