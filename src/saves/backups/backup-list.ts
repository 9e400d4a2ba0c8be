import { appendFileSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { attempt, readRecord, readText } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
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
 * hard disk takes 10 ms to find one manifest. A finished backup never changes.
 */
const notesFile = (): string => join(dataFolder(), "save-backups.jsonl");

function notedBackups(): SaveBackup[] {
  const lines = attempt(() => readText(notesFile()))?.split("\n") ?? [];
  return lines.flatMap((line) => {
    const noted = recordOf(attempt(() => JSON.parse(line)));
    return backupOf(textOf(noted.id), noted) ?? [];
  });
}

/** Without the notes the next start only takes longer. */
function note(manifests: ReadonlyMap<string, AnyRecord>): void {
  // A power cut may have left half a line.
  const lines = [...manifests].map(([id, { files, ...told }]) => {
    const names = listOf(files).map((file) => ({ name: recordOf(file).name }));
    return `\n${JSON.stringify({ ...told, id, files: names })}`;
  });
  if (lines.length) attempt(() => appendFileSync(notesFile(), lines.join(""), { mode: 0o600 }));
}

/** None for a folder that is missing or can't be read: the page has to be drawn all the same. */
export function listBackups(folder: string = backupRoot()): SaveBackup[] {
  try {
    return readBackups(folder);
  } catch {
    return [];
  }
}

function readBackups(folder: string): SaveBackup[] {
  const changedAt = statSync(folder).mtimeMs;
  const known = last?.folder === folder ? last : null;
  if (known && isFresh(known, changedAt)) return known.backups;
  const listedAt = performance.now();
  const earlier = new Map((known?.backups ?? notedBackups()).map((backup) => [backup.id, backup]));
  const read = new Map<string, AnyRecord>();
  const backups: SaveBackup[] = [];
  const others: string[] = [];
  for (const name of readdirSync(folder)) {
    if (name.startsWith(".")) continue;
    const manifest = earlier.has(name) ? null : manifestIn(folder, name);
    const backup = earlier.get(name) ?? backupOf(name, manifest);
    if (backup) backups.push(backup);
    else others.push(name);
    if (backup && manifest) read.set(name, manifest);
  }
  note(read);
  backups.sort((a, b) => (a.id < b.id ? 1 : -1));
  last = { folder, changedAt, listedAt, made: backupsMade, backups, others };
  return backups;
}

const manifestIn = (folder: string, id: string) => readRecord(join(folder, id, "manifest.json"));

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
