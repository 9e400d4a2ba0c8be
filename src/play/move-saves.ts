import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { renameRetrying } from "../build/rename.ts";
import { inside } from "../integrations/portable.ts";
import { renameOver, writeWhole } from "../main/atomic-file.ts";
import { ids } from "../port/games.ts";
import { CARD_FILES } from "../saves/card-files.ts";
import { type BackupResult, backupRoot, backupSaves } from "./backups.ts";
import { type Computer, gameCardsDirectory, slotDirectory, slotFile } from "./card-folders.ts";
import { restoreBackup } from "./restore.ts";
import { slotOfName } from "./slots.ts";

const XD_SAVE = `${CARD_FILES.xd.name}.dat`;
const PACKS = "pokemon-packs.json";

/** Colosseum's card, while it holds an XD save that XD's own card lacks. */
export function sharedXdCard(computer?: Computer): string | null {
  const shared = slotDirectory("colosseum", 1, computer);
  const own = slotDirectory("xd", 1, computer);
  return existsSync(join(shared, XD_SAVE)) && !existsSync(join(own, XD_SAVE)) ? shared : null;
}

/**
 * Moves an XD save off Colosseum's card, where early versions of the game kept both, onto XD's own; the game
 * does the same when it starts. Null when there is nothing to move.
 */
export function moveSharedXdSave(
  backups: string = backupRoot(),
  computer?: Computer,
): { from: string; to: string; backup: string | null } | null {
  const from = sharedXdCard(computer);
  if (!from) return null;
  const to = slotDirectory("xd", 1, computer);
  const backup = backupSaves(from, backups, "before-moving-xd-save");
  mkdirSync(to, { recursive: true });
  // Copied, as Colosseum's save may rely on it too.
  if (existsSync(join(from, PACKS))) writeWhole(join(to, PACKS), readFileSync(join(from, PACKS)));
  // The `.dat` goes last: the game finds a save by it, and so does the next try of a move cut short.
  for (const name of [`${CARD_FILES.xd.name}.stat`, XD_SAVE]) {
    if (existsSync(join(from, name))) renameOver(join(from, name), join(to, name));
  }
  return { from, to, backup: "empty" in backup ? null : backup.directory };
}

const BUILD_FOLDERS = ["build", "build-64", "build-mac", "build32"];

/** Whether a card lies in a folder that a cleanup of the checkout removes. */
export const cleanupWouldRemoveSaves = (checkout: string, card: string): boolean =>
  BUILD_FOLDERS.some((name) => inside(resolve(checkout, name), resolve(card)));

/** What the games keep of their saves inside a folder: every slot's card, and which slot is played. */
function savesInside(folder: string, card: string, computer?: Computer) {
  const cards = new Set([resolve(card)]);
  const chosen: { file: string; text: Buffer }[] = [];
  for (const game of ids()) {
    const all = gameCardsDirectory(game, computer);
    if (!existsSync(all)) continue;
    for (const name of readdirSync(all)) if (slotOfName(name)) cards.add(join(all, name));
    const file = slotFile(game, computer);
    if (inside(folder, file) && existsSync(file)) chosen.push({ file, text: readFileSync(file) });
  }
  return { cards: [...cards].filter((place) => inside(folder, place)), chosen };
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
  const { cards, chosen } = savesInside(from, card, computer);
  const kept = cards.map((place) => ({ place, backup: backupSaves(place, backups, "before-tools-change") }));
  await renameRetrying(from, to);
  try {
    for (const { place, backup } of kept) if (!("empty" in backup)) restoreBackup(backup.id, place, backups);
    for (const { file, text } of chosen) writeWhole(file, text);
  } catch (error) {
    if (existsSync(from)) await renameRetrying(from, `${from}.restore-failed-${randomUUID()}`);
    await renameRetrying(to, from);
    throw error;
  }
  return kept.find(({ place }) => place === resolve(card))?.backup ?? null;
}
