import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { contentOf, readWhenFree } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";
import { type Artwork, ICON } from "./artwork.ts";
import { backUp, type FolderSnapshot, stopIfSteamLostGames, writeAtomically } from "./list-safety.ts";
import {
  bytesOfGame,
  checkedVdf,
  findShortcut,
  gamesOf,
  type Shortcut,
  type ShortcutOf,
  setText,
  upsertShortcut,
} from "./shortcut.ts";
import { listFile } from "./steam-folders.ts";
import { parseVdf, textField } from "./vdf.ts";

/** The game's shortcut in the libraries of Steam's accounts. */

export type Steam = { root: string; accounts: readonly string[] };

type Addition = Steam & Shortcut & { artwork?: readonly Artwork[]; snapshot?: readonly FolderSnapshot[] };

export type Added = {
  account: string;
  appId: number;
  /** A new shortcut, not a fixed one. */
  added: boolean;
  artwork: number;
  /** How many other games the list holds. */
  kept: number;
  backup: string | null;
};

/** A list that can't be read counts as one without the shortcut, so that adding it is still offered. */
export function lookUpShortcut({ root, accounts, ...of }: Steam & ShortcutOf) {
  const found = accounts.map((account) =>
    attempt(() => findShortcut(parseVdf(readWhenFree(listFile(root, account))), of)),
  );
  const first = found.find(Boolean);
  return {
    /** Every account has it. */
    inSteam: found.length > 0 && found.every(Boolean),
    options: first ? textField(first, "LaunchOptions") : null,
  };
}

function addToList(file: string, before: Buffer | null, addition: Addition): Omit<Added, "account"> {
  const grid = join(dirname(file), "grid");
  mkdirSync(grid, { recursive: true });
  const root = before ? parseVdf(before) : [];
  const earlier = gamesOf(root).map((game) => ({ game, bytes: bytesOfGame(game) }));

  const { appId, fields, added } = upsertShortcut(root, addition);
  const others = earlier.filter(({ game }) => game.value !== fields).map(({ bytes }) => bytes);
  const imageFile = (suffix: string) => join(grid, `${appId}${suffix}`);
  const pieces = (addition.artwork ?? []).flatMap(({ suffix, data }) => (data ? [{ suffix, data }] : []));
  if (pieces.some(({ suffix }) => suffix === ICON)) setText(fields, "icon", imageFile(ICON));
  const bytes = checkedVdf(root, others, earlier.length + Number(added));

  for (const { suffix, data } of pieces) writeAtomically(imageFile(suffix), data);
  const backup = before && backUp(file, before);
  writeAtomically(file, bytes);
  return { appId, added, artwork: pieces.length, kept: others.length, backup };
}

/** Steam must be closed. Nothing is added anywhere when it lost games of any account as it closed. */
export function addShortcut(addition: Addition): Added[] {
  const lists = addition.accounts.map((account) => {
    const file = listFile(addition.root, account);
    return { account, file, data: contentOf(file) };
  });
  for (const { account, file, data } of lists) {
    const earlier = addition.snapshot?.find((folder) => folder.account === account);
    stopIfSteamLostGames(file, data, earlier);
  }
  return lists.map(({ account, file, data }) => ({ account, ...addToList(file, data, addition) }));
}
