/** The folder of the player's own music: the game plays a file in place of the song that it is named for. */
import { type Dirent, existsSync, readdirSync } from "node:fs";
import { copyFile, mkdir, open, rm, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { holdsMusic, tagLength } from "../formats/sound/music-files.ts";
import { renameOver } from "../main/files/busy-files.ts";
import { sleep } from "../main/retry.ts";
import { asError, refused } from "../main/tasks/task-error.ts";
import { normalizeId } from "../settings/games.ts";

const KINDS: Readonly<Record<string, string>> = {
  ".ogg": "Ogg Vorbis",
  ".mp3": "MP3",
  ".flac": "FLAC",
  ".wav": "WAV",
};
export const EXTENSIONS = Object.keys(KINDS);
export const CANNOT_BE_REPLACED = "That song cannot be replaced.";

type RemoveOld = (path: string) => Promise<void>;

export const directory = (userData: string, game: unknown): string =>
  join(userData, "mods", "music", normalizeId(game));

/** The song that a file plays for. */
function stemOf(name: string): string | null {
  const extension = extname(name);
  if (name.startsWith(".") || !EXTENSIONS.includes(extension.toLowerCase())) return null;
  return name.slice(0, -extension.length).toLowerCase();
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch (error) {
    if (asError(error).code === "ENOENT") return [];
    throw error;
  }
}

/** File names by song. Of two files for one song the game takes the one that sorts first. */
export function list(folder: string): Record<string, string> {
  const files = new Map<string, string>();
  for (const name of entriesOf(folder)
    // Windows lists the files that OneDrive looks after as links.
    .filter((entry) => !entry.isDirectory())
    .map((entry) => entry.name)
    .sort()) {
    const stem = stemOf(name);
    if (stem && !files.has(stem)) files.set(stem, name);
  }
  return Object.fromEntries(files);
}

function checked(stem: string): string {
  if (!/^\w+$/.test(stem)) throw refused(CANNOT_BE_REPLACED);
  return stem.toLowerCase();
}

const filesOf = (folder: string, stem: string): string[] =>
  entriesOf(folder)
    .filter(({ name }) => stemOf(name) === stem)
    .map(({ name }) => join(folder, name));

/** Takes away every file that plays for a song, and says how many there were. */
export async function remove(folder: string, stem: string, removeOld: RemoveOld = rm): Promise<number> {
  const files = filesOf(folder, checked(stem));
  for (const file of files) await removeOld(file);
  return files.length;
}

async function renameTwice(from: string, to: string): Promise<void> {
  try {
    renameOver(from, to);
  } catch {
    await sleep(200);
    renameOver(from, to);
  }
}

/** Also a video or a saved web page may be called .mp3. */
async function isMusic(file: string, extension: string): Promise<boolean> {
  const handle = await open(file);
  try {
    const readAt = async (at: number, length: number): Promise<Uint8Array> => {
      const { buffer, bytesRead } = await handle.read(new Uint8Array(length), 0, length, at);
      return buffer.subarray(0, bytesRead);
    };
    let start = 0;
    // Some programs put theirs before another's.
    for (let tag = -1; tag; start += tag) tag = tagLength(await readAt(start, 10));
    return holdsMusic(extension, await readAt(start, 2 ** 16));
  } finally {
    await handle.close();
  }
}

/** Puts a copy of `source` in the folder to play for a song, and gives its name there. */
export async function install(
  folder: string,
  song: string,
  source: string,
  removeOld: RemoveOld = rm,
): Promise<string> {
  const stem = checked(song);
  const extension = extname(source).toLowerCase();
  if (!EXTENSIONS.includes(extension))
    throw refused("The game plays Ogg Vorbis (.ogg), MP3, FLAC and WAV files.");
  if (!(await stat(source)).isFile()) throw refused("That is not a file.");
  if (!(await isMusic(source, extension)))
    throw refused(`${basename(source)} can't be played: it holds no ${KINDS[extension]} music.`);
  await mkdir(folder, { recursive: true });
  const name = stem + extension;
  // A copy that an earlier failure left may be the only one there is.
  let copy = join(folder, `${name}.tmp`);
  for (let count = 2; existsSync(copy); count++) copy = join(folder, `${name}.${count}.tmp`);
  let oldGone = false;
  try {
    await copyFile(source, copy);
    for (const file of filesOf(folder, stem)) {
      await removeOld(file);
      oldGone = true;
    }
    await renameTwice(copy, join(folder, name));
    return name;
  } catch (error) {
    // The source may have been the very file that went.
    if (oldGone) throw refused(`${asError(error).message}. Your file is kept as ${copy}.`);
    await rm(copy, { force: true });
    throw error;
  }
}
