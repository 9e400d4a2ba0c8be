import { randomUUID } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { readWhenFree, renameRetrying } from "../../main/files/busy-files.ts";
import { inside } from "../../main/files/files.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { type BackupResult, backupRoot, backupSaves } from "../backups/backups.ts";
import { restoreBackup } from "../backups/restore.ts";
import { PACKS_LIST } from "../belongings.ts";
import { type Computer, gameCardsDirectory, slotFile } from "../card-folders.ts";
import { holdCard } from "../card-lock.ts";
import { refuseOnOpenCard } from "../presence.ts";
import { slotOfName } from "./slots.ts";

/** Memory cards that lie in a folder of builds, as a player's own data folder may. */

const BUILD_FOLDERS = ["build", "build-64", "build-mac", "build32"];

/** Whether a card lies in a folder that a cleanup of the checkout removes. */
export const cleanupWouldRemoveSaves = (checkout: string, card: string): boolean =>
  BUILD_FOLDERS.some((name) => inside(resolve(checkout, name), resolve(card)));

const gamesSavingIn = (folder: string, computer?: Computer): GameId[] =>
  ids().filter((game) => inside(resolve(folder), gameCardsDirectory(game, computer)));

/**
 * Keeps the cards inside a build folder from every change for as long as `work` runs. Moving the folder puts them
 * back from a backup, and a build that fails brings the old folder back: either would undo a trade made meanwhile.
 */
export function holdCardsInside<T>(build: string, work: () => Promise<T>, computer?: Computer): Promise<T> {
  return gamesSavingIn(build, computer).reduce((inner, game) => () => holdCard(game, inner), work)();
}

/** What the games keep of their saves inside a folder: every slot's card, and the files beside the cards. */
function savesInside(folder: string, card: string, computer?: Computer) {
  const cards = new Set([resolve(card)]);
  const beside: { file: string; text: Buffer }[] = [];
  for (const game of ids()) {
    const all = gameCardsDirectory(game, computer);
    if (!existsSync(all)) continue;
    for (const name of readdirSync(all)) if (slotOfName(name)) cards.add(join(all, name));
    for (const file of [slotFile(game, computer), join(all, PACKS_LIST)])
      if (inside(folder, file) && existsSync(file)) beside.push({ file, text: readWhenFree(file) });
  }
  return { cards: [...cards].filter((place) => inside(folder, place)), beside };
}

/** Moves a build folder aside and puts the memory cards that were inside it back in their old places. */
export async function moveBuildKeepingSaves(
  build: string,
  destination: string,
  card: string,
  backups: string = backupRoot(),
  computer?: Computer,
): Promise<BackupResult | null> {
  const from = resolve(build);
  const to = resolve(destination);
  for (const game of gamesSavingIn(from, computer)) refuseOnOpenCard(game);
  const { cards, beside } = savesInside(from, card, computer);
  const kept = cards.map((place) => ({ place, backup: backupSaves(place, backups, "before-tools-change") }));
  await renameRetrying(from, to);
  try {
    for (const { place, backup } of kept) if (!("empty" in backup)) restoreBackup(backup.id, place, backups);
    for (const { file, text } of beside) writeWhole(file, text);
  } catch (error) {
    if (existsSync(from)) await renameRetrying(from, `${from}.restore-failed-${randomUUID()}`);
    await renameRetrying(to, from);
    throw error;
  }
  return kept.find(({ place }) => place === resolve(card))?.backup ?? null;
}
