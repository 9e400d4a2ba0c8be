/*
 * Answers the Customize page's requests. Hero models and clips are asked of the reader thread, and
 * each question carries the disc, game and imported characters as they stand at that moment. The
 * looks are read and saved here directly, while presets travel as text through the clipboard or a
 * file the player picks. What the page sends arrives as unknown values, so it is narrowed before
 * use.
 */
import { statSync } from "node:fs";
import { basename, join } from "node:path";
import type { Answers, Sender } from "../../main/bridge.ts";
import { copiedText, copyText } from "../../main/desktop.ts";
import { choosePaths, chooseSavePath } from "../../main/dialogs.ts";
import { writeBesideOthers } from "../../main/files/atomic-file.ts";
import { textWhenFree } from "../../main/files/busy-files.ts";
import { dataFolder, downloadsFolder } from "../../main/folders.ts";
import { config, requireFeature } from "../../main/preferences.ts";
import { chosenDisc } from "../../pokedex/chosen-disc.ts";
import { isRecord, oneOf, recordOf, textOf } from "../../rules/values.ts";
import { saveHero } from "../../saves/stamps/hero-stamp.ts";
import { heroesFor } from "../catalogue/catalogue.ts";
import { heroFolders } from "../colours/texture-folders.ts";
import type { heroesChannels } from "../heroes-channels.ts";
import { importedCharacters } from "../import/importer.ts";
import { readLooks, saveLooks, unreadFile } from "../looks/looks-file.ts";
import { PRESET_LIMIT, presetFileName } from "../looks/presets.ts";
import type { Sources } from "./hero-look.worker.ts";
import { heroStopWorker, reader } from "./reader-thread.ts";

const PRESET_KIND = "Hero colours";

/**
 * Gathered anew for each request, as the thread has no view of the settings: a change of disc or
 * game reaches it only with the next question.
 */
function sources(): Sources {
  requireFeature("customize", "Customize");
  return { rom: chosenDisc(), game: config.game, userData: dataFolder(), imported: importedCharacters() };
}

/**
 * An overlong text is cut at PRESET_LIMIT characters, not refused. Copying, pasting and saving all
 * pass through here; opening a file has a check of its own.
 */
const sharedText = (text: unknown): string => textOf(text).slice(0, PRESET_LIMIT);

/**
 * Gives the saved file's name without its folder, or null when no path was chosen.
 */
async function savePreset(sender: Sender, text: unknown, name: unknown): Promise<string | null> {
  const path = await chooseSavePath(sender, {
    title: "Save hero colours",
    defaultPath: join(downloadsFolder(), presetFileName(textOf(name))),
    filters: [{ name: PRESET_KIND, extensions: ["json"] }],
  });
  if (!path) return null;
  writeBesideOthers(path, `${sharedText(text)}\n`);
  return basename(path);
}

async function openPreset(sender: Sender): Promise<string | null> {
  const [path] = await choosePaths(sender, {
    title: "Open hero colours",
    properties: ["openFile"],
    filters: [
      { name: PRESET_KIND, extensions: ["json", "txt"] },
      { name: "All files", extensions: ["*"] },
    ],
  });
  if (!path) return null;
  // Judged by the file's size on disk, before any of it is read into memory.
  if (statSync(path).size > PRESET_LIMIT) throw new Error("That file is too big to be a hero colour preset.");
  return textWhenFree(path);
}

export const customizeRequests = {
  "hero-model": (_, id, kind) =>
    reader.ask(
      "model",
      sources(),
      textOf(id),
      oneOf(["stand", "field", "battle"], kind, "battle"),
      heroFolders(),
    ),
  "hero-clip": (_, id, motion, wesMoves) =>
    reader.ask("clip", sources(), textOf(id), textOf(motion), Boolean(wesMoves)),
  "hero-close": heroStopWorker,
  "hero-looks": () => {
    // Asked for before the looks are read. In the answer below, the fields after the spread win
    // over any of the same name in the looks.
    const imported = importedCharacters();
    const { game } = config;
    return {
      ...readLooks(),
      unreadFile: unreadFile(),
      saveHero: saveHero(),
      game,
      imported,
      heroes: heroesFor(game).map(({ id }) => id),
    };
  },
  "save-hero-looks": (_, looks) => {
    // Anything else would be kept as the defaults, in place of every hero's colours.
    if (!isRecord(recordOf(looks).colors)) throw new Error("These are no heroes' colours.");
    // The list itself isn't used here; as in "hero-looks", the call comes before the looks are
    // touched, so keep that order.
    importedCharacters();
    return saveLooks(looks);
  },
  "hero-preset-copy": async (_, text) => {
    await copyText(sharedText(text));
    return true as const;
  },
  "hero-preset-paste": async () => sharedText(await copiedText()),
  "hero-preset-save": savePreset,
  "hero-preset-open": openPreset,
} satisfies Partial<Answers<typeof heroesChannels>>;
