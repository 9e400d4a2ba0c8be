import { appendFileSync, readdirSync, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { broadcast } from "../../main/events.ts";
import { attempt, readRecord, readText } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { givingWay, type Steps } from "../../main/tasks/give-way.ts";
import { type AnyRecord, listOf, recordOf, textOf } from "../../rules/values.ts";
import { type Computer, cardHere } from "../card-folders.ts";
import { cardFileName } from "../files/card-files.ts";
import { slotOfName } from "../slots/slots.ts";
import { backupRoot, backupsMade } from "./backups.ts";

export type SaveBackup = {
  id: string;
  reason: string;
  createdAt: string;
  /** Empty in backups of earlier launchers. */
  trainer: string;
  count: number;
  /** The card that it was made of. */
  source: string;
  slot: number;
};

/**
 * The backups there are. Players have thousands, and the page's every refresh lists them, so each manifest is
 * read once and the folder only when something may have been added to it or removed.
 */
type Listing = {
  folder: string;
  changedAt: number;
  /** By the launcher's own clock and count: USB sticks often don't keep a folder's time of change. */
  listedAt: number;
  made: number;
  backups: SaveBackup[];
  /** Those without a manifest so far: other things, or a backup that a synchronisation is still bringing. */
  others: string[];
};

const LISTING_KEPT_MS = 10_000;

let last: Listing | null = null;

const isFresh = ({ folder, changedAt, listedAt, made, others }: Listing, changedNow: number): boolean =>
  changedAt === changedNow &&
  made === backupsMade &&
  performance.now() - listedAt < LISTING_KEPT_MS &&
  !others.some((id) => backupOf(id, manifestIn(folder, id)));

/**
 * The manifests that earlier runs of the launcher have read, a line each. The first picture waits for the list, and a
 * hard disk takes 10 ms to find one manifest. A finished backup never changes; the last line on each holds.
 */
const notesFile = (): string => join(dataFolder(), "save-backups.jsonl");

function* notedBackups(): Steps<Map<string, SaveBackup | null>> {
  const noted = new Map<string, SaveBackup | null>();
  for (const line of attempt(() => readText(notesFile()))?.split("\n") ?? []) {
    // A power cut may have left half a line.
    const manifest = recordOf(attempt(() => JSON.parse(line)));
    const id = textOf(manifest.id);
    noted.set(id, backupOf(id, manifest));
    yield;
  }
  return noted;
}

/** Without the notes the next start only takes longer. */
function note(id: string, { files, ...told }: AnyRecord): void {
  const names = listOf(files).map((file) => ({ name: recordOf(file).name }));
  const line = JSON.stringify({ ...told, id, files: names });
  attempt(() => appendFileSync(notesFile(), `\n${line}`, { mode: 0o600 }));
}

/** None for a folder that is missing or can't be read: the page has to be drawn all the same. */
export function listBackups(folder: string = backupRoot()): SaveBackup[] {
  try {
    const steps = readBackups(folder);
    let step = steps.next();
    while (!step.done) step = steps.next();
    return step.value;
  } catch {
    return [];
  }
}

/** Makes the list without holding the window, which takes long for thousands that no earlier run has noted. */
export async function readBackupsAhead(folder: string = backupRoot()): Promise<void> {
  const giveWay = givingWay();
  try {
    for (const _ of readBackups(folder)) await giveWay();
  } catch {
    // There is none to read.
  }
  if (performance.now() < nextCheck) return;
  nextCheck = performance.now() + CHECKED_EVERY_MS;
  void forgetEmptied(folder);
}

const CHECKED_EVERY_MS = 60_000;
/** Not while the launcher starts. */
let nextCheck = 5000;

/**
 * Takes those off the list whose files were deleted and only the folder is left, as synchronisers do. Nobody waits for
 * it: a hard disk looks for thousands of manifests for a while.
 */
export async function forgetEmptied(folder: string): Promise<void> {
  const emptied: string[] = [];
  for (const { id } of listBackups(folder)) {
    const manifest = await stat(manifestOf(folder, id)).catch(() => null);
    if (!manifest?.size) emptied.push(id);
  }
  if (!emptied.length) return;
  for (const id of emptied) note(id, {});
  last = null;
  broadcast("settings-changed");
}

function* readBackups(folder: string): Steps<SaveBackup[]> {
  const changedAt = statSync(folder).mtimeMs;
  const known = last?.folder === folder ? last : null;
  if (known && isFresh(known, changedAt)) return known.backups;
  const [listedAt, made] = [performance.now(), backupsMade];
  const earlier = known ? new Map(known.backups.map((backup) => [backup.id, backup])) : yield* notedBackups();
  const backups: SaveBackup[] = [];
  const others: string[] = [];
  for (const name of readdirSync(folder)) {
    if (name.startsWith(".")) continue;
    let backup = earlier.get(name);
    if (!backup) {
      const manifest = manifestIn(folder, name);
      backup = backupOf(name, manifest);
      if (backup && manifest) note(name, manifest);
    }
    if (backup) backups.push(backup);
    else others.push(name);
    yield;
  }
  backups.sort((a, b) => (a.id < b.id ? 1 : -1));
  last = { folder, changedAt, listedAt, made, backups, others };
  return backups;
}

const manifestOf = (folder: string, id: string): string => join(folder, id, "manifest.json");
const manifestIn = (folder: string, id: string) => readRecord(manifestOf(folder, id));

function backupOf(id: string, manifest: AnyRecord | null): SaveBackup | null {
  if (manifest?.version !== 1 || !Array.isArray(manifest.files)) return null;
  const { reason, createdAt, source, trainer, files } = manifest;
  const names = files.map((file) => recordOf(file).name);
  const card = cardOf(textOf(source), names);
  const backup = {
    id,
    reason: textOf(reason),
    createdAt: textOf(createdAt),
    trainer: textOf(trainer),
    count: files.length,
    source: card,
    slot: slotOfName(card.split(SEPARATOR).at(-1) ?? ""),
  };
  filesOf.set(backup, names);
  return backup;
}

/** The names in each backup. The page needs only how many there are. */
const filesOf = new WeakMap<SaveBackup, unknown[]>();

/** The ids of those that have a file, the newest first. */
export const backupsWith = (name: string, folder: string): string[] =>
  listBackups(folder).flatMap((backup) => (filesOf.get(backup)?.includes(name) ? backup.id : []));

/** Of the computer that made the backup. */
const SEPARATOR = /[\\/]/;

/** An XD save that still lay on Colosseum's card when it was backed up goes back to XD's own. */
function cardOf(source: string, names: readonly unknown[]): string {
  const isXd = names.includes(cardFileName("xd")) && !names.includes(cardFileName("colosseum"));
  return isXd && source.split(SEPARATOR).at(-2) !== "xd"
    ? source.replace(/([\\/])([^\\/]+)$/, "$1xd$1$2")
    : source;
}

/** The same backups by the card folder they were made from, for as long as the list stays. */
const groups = new WeakMap<SaveBackup[], Map<string, SaveBackup[]>>();

function bySource(backups: SaveBackup[]): Map<string, SaveBackup[]> {
  let grouped = groups.get(backups);
  if (!grouped) {
    grouped = new Map();
    for (const backup of backups) {
      const group = grouped.get(backup.source);
      if (group) group.push(backup);
      else grouped.set(backup.source, [backup]);
    }
    groups.set(backups, grouped);
  }
  return grouped;
}

/** Those that `choose` gives of each card's, newest first, wherever the card lay when they were made. */
export function backupsOf(
  choose: (card: string, backups: SaveBackup[]) => SaveBackup[],
  folder: string = backupRoot(),
  computer?: Computer,
): SaveBackup[] {
  const found = [...bySource(listBackups(folder))]
    .map(([source, backups]) => choose(cardHere(source, computer), backups))
    .filter(({ length }) => length);
  if (found.length < 2) return found[0] ?? [];
  return found.flat().sort((a, b) => (a.id < b.id ? 1 : -1));
}
