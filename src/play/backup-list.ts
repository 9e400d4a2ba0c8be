import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join, win32 } from "node:path";
import { relocated, root } from "../integrations/portable.ts";
import type { SaveBackup } from "../main/state-record.ts";
import { isRecord } from "../rules/values.ts";
import { backupRoot } from "./backups.ts";

/**
 * The backups there are. Players have thousands, and the page's every refresh lists them, so each manifest is
 * read once and the folder only when something was added to it or removed.
 */
type Listing = {
  folder: string;
  changedAt: number;
  /** Whether a later change would show in the folder's time, which some drives keep to two seconds. */
  settled: boolean;
  backups: SaveBackup[];
  /** Folders without a manifest so far: other things, or a backup that a synchronisation is still bringing. */
  others: string[];
};

const SETTLED_MS = 3000;

let last: Listing | null = null;

export function listBackups(folder: string = backupRoot()): SaveBackup[] {
  const changedAt = statSync(folder, { throwIfNoEntry: false })?.mtimeMs;
  if (changedAt === undefined) return [];
  const known = last?.folder === folder ? last : null;
  if (known?.settled && known.changedAt === changedAt) {
    if (!known.others.some((id) => readBackup(folder, id))) return known.backups;
  }
  const settled = Date.now() - changedAt > SETTLED_MS;
  const earlier = new Map(known?.backups.map((backup) => [backup.id, backup]));
  const backups: SaveBackup[] = [];
  const others: string[] = [];
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (!entry.isDirectory() || entry.name.startsWith(".")) continue;
    const backup = earlier.get(entry.name) ?? readBackup(folder, entry.name);
    if (backup) backups.push(backup);
    else others.push(entry.name);
  }
  backups.sort((a, b) => (a.id < b.id ? 1 : -1));
  last = { folder, changedAt, settled, backups, others };
  return backups;
}

function readBackup(folder: string, id: string): SaveBackup | null {
  const file = join(folder, id, "manifest.json");
  try {
    if (!existsSync(file)) return null;
    const manifest: unknown = JSON.parse(readFileSync(file, "utf8"));
    if (!isRecord(manifest) || manifest.version !== 1 || !Array.isArray(manifest.files)) return null;
    const { reason, createdAt, source, files } = manifest;
    return {
      id,
      reason: text(reason),
      createdAt: text(createdAt),
      count: files.length,
      source: text(source),
    };
  } catch {
    return null;
  }
}

const text = (value: unknown): string => (typeof value === "string" ? value : "");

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

/** The backups made of a card, newest first, also those made before the portable folder moved. */
export function backupsOf(
  card: string,
  folder: string = backupRoot(),
  portable: string | null = root(),
): SaveBackup[] {
  const sources = [...bySource(listBackups(folder))].filter(([source]) => nowAt(source, portable) === card);
  if (sources.length < 2) return sources[0]?.[1] ?? [];
  return sources.flatMap(([, backups]) => backups).sort((a, b) => (a.id < b.id ? 1 : -1));
}

/** Judged by the folder around the card: a deleted save's own folder is gone until a backup brings it back. */
function nowAt(source: string, portable: string | null): string {
  if (!portable || !source) return source;
  return join(relocated(win32.dirname(source), portable), win32.basename(source));
}
