import { dirname, join, win32 } from "node:path";
import { readText } from "../main/files/files.ts";

/** Folders in which a Windows build is doomed long before it ends, found before anything is downloaded. */

export type PathProblem = {
  /** Absent for a path that is too long. */
  kind?: "characters" | "non-ascii";
  /** The folder the player must move or choose anew. */
  folder: string;
  portable: boolean;
  message: string;
  length?: number;
  limit?: number;
  deepest?: number;
  characters?: string[];
  name?: string;
  /** An update's folder, whose path is shorter, is free of it. */
  rebuildOnly?: boolean;
};

type Place = {
  platform: NodeJS.Platform;
  portable?: boolean;
  /** The folder the player can move or choose: the portable folder, or the one holding the game's folder. */
  folder?: string;
};

/** Windows' compiler can't open paths of 260 characters or more. */
const LONGEST_PATH = 259;
/** The deepest file a build writes lies 109 characters below the game's folder. */
const LONGEST_GAME_FOLDER = 150;
/** The compiler opens its own headers up to 123 characters below the tool set's folder. */
const LONGEST_MSYS_FOLDER = 136;

const PORTABLE_NAME = "The Teko-Launcher-Portable folder";
const SETUP_NAME = "The folder holding the setup files";
const movePortable = (to: string) =>
  `Move the launcher and its Teko-Launcher-Portable folder together to ${to}, and open it from there.`;

const parentOf = (root: string, { platform }: Place) =>
  (platform === "win32" ? win32 : { dirname }).dirname(root);

export function longPathProblem(
  root: string | null | undefined,
  place: Place & { msys?: string | null },
): PathProblem | null {
  if (place.platform !== "win32" || !root) return null;
  const { folder = parentOf(root, place), portable = false, msys } = place;
  const inside = (path: string) => path.startsWith(folder) && /[\\/]/.test(path.charAt(folder.length));
  const limits = [
    { path: root, most: LONGEST_GAME_FOLDER },
    { path: msys ?? "", most: LONGEST_MSYS_FOLDER },
  ];
  const allowed = limits.filter(({ path }) => inside(path));
  const limit = Math.min(...allowed.map(({ path, most }) => most - (path.length - folder.length)));
  if (folder.length <= limit) return null;
  const deepest = LONGEST_PATH - limit;
  const fix = portable
    ? movePortable("a short folder such as C:\\Games")
    : "Choose a shorter folder for Setup files in Settings, such as C:\\Games.";
  const message = `${portable ? PORTABLE_NAME : SETUP_NAME}'s path is ${folder.length} characters long, more than the ${limit} Windows can build the game in, so the build would fail: Windows' compiler can't open paths of 260 characters or more, and the build reaches ${deepest} characters deeper than this folder. ${fix}`;
  return { folder, portable, length: folder.length, limit, deepest, message };
}

/** The offending characters, each once, and the folder whose name the player must change. */
function offending(root: string, place: Place, pattern: RegExp) {
  const characters = [...new Set(root.match(pattern))];
  const { folder: chosen = parentOf(root, place), portable = false } = place;
  // Without any in the chosen folder, it is the game's own folder below it that has them.
  const folder = characters.some((character) => chosen.includes(character)) ? chosen : root;
  const name = folder === root ? "The game folder" : portable ? PORTABLE_NAME : SETUP_NAME;
  return { characters, folder, name, portable, listed: characters.join(" or ") };
}

const fixFor = (portable: boolean, to: string) =>
  portable
    ? movePortable(`${to}, such as C:\\Games`)
    : `Choose ${to} for Setup files in Settings, such as C:\\Games.`;

export function pathCharacterProblem(root: string | null | undefined, place: Place): PathProblem | null {
  if (place.platform !== "win32" || !root) return null;
  const { listed, ...found } = offending(root, place, /[&^]/g);
  if (!listed) return null;
  const them = found.characters.length > 1 ? "them" : "it";
  const fix = fixFor(found.portable, `a folder without ${listed} in its path`);
  const message = `${found.name}'s path has ${listed} in it, so the build would fail: Windows' command prompt reads ${them} as part of a command. ${fix}`;
  return { kind: "characters", ...found, message };
}

/** An older port names its files to the linker by full paths, which the linker reads in a legacy code page. */
export function nonAsciiPathProblem(root: string | null | undefined, place: Place): PathProblem | null {
  if (place.platform !== "win32" || !root) return null;
  const { listed, ...found } = offending(root, place, /[^\0-\x7f]/gu);
  if (!listed || !linksByFullPath(root)) return null;
  const fix = fixFor(
    found.portable,
    "a folder whose path has only plain letters (A to Z), digits and spaces",
  );
  const message = `${found.name}'s path has ${listed} in it, and this version of the game can't be built there on Windows: its last step would fail with "cannot find". ${fix}`;
  return { kind: "non-ascii", ...found, message };
}

/** What outside ASCII a path holds. Windows' compilers read paths in the system's code page, which lacks most of it. */
export const foreignLetters = (path: string): string[] => [...new Set(path.match(/[^\0-\x7f]/gu))];

/** For build tools that can't link from where they lie, which only another data folder mends. */
export function toolsFolderMessage(tools: string, portable: boolean): string {
  const letters = foreignLetters(tools).join(" or ");
  const plain = "a folder whose path has only plain letters (A to Z), digits and spaces, such as C:\\Games";
  const fix = portable
    ? movePortable(plain)
    : `Use the portable launcher instead: put it into ${plain}, and open it from there.`;
  return `Windows' compiler can't build a game from ${tools}, because it can't read ${letters} in that path. ${fix}`;
}

function linksByFullPath(root: string): boolean {
  const script = readText(join(root, "tools", "link.py"));
  return script !== null && !/\blink_cwd\b/.test(script);
}
