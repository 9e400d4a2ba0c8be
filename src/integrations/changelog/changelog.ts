import { createHash } from "node:crypto";
import { baseVersion, compareVersions, isBeta, isVersion } from "../../rules/launcher-versions.ts";
import { isRecord, listOf, recordOf, textOf } from "../../rules/values.ts";

/** The notes of the launcher's releases, and which of them a player has yet to see. */

export const FILE = "changelog.json";

/** Far above what notes need: they keep a broken published file from filling the page. */
const MAX_ITEMS = 200;
const MAX_TEXT = 2000;
const MAX_TITLE = 120;
const MAX_GAME_VERSION = 40;

export type Release = {
  version: string;
  date: string | null;
  title: string;
  hotfixFor: string | null;
  launcher: string[];
  /** The game that the release pins. */
  game: { version: string | null; commit: string | null; changes: string[] } | null;
};

/** What Beta has that no release has yet. */
export type BetaNotes = { launcher: string[]; game: string[] };

export type Changelog = { releases: Release[]; beta: BetaNotes | null };

export type WhatsNew = {
  releases: Release[];
  /** The running launcher's base version. */
  current: string | null;
  unseen: string[];
  beta: (BetaNotes & { unseen: boolean }) | null;
};

function clip(line: string): string {
  if (line.length <= MAX_TEXT) return line;
  const cut = line.slice(0, MAX_TEXT - 1);
  const lastSpace = cut.search(/\s\S*$/);
  return `${lastSpace < 0 ? cut : cut.slice(0, lastSpace).trimEnd()}…`;
}

const linesOf = (value: unknown): string[] =>
  listOf(value)
    .map((line) => textOf(line).trim())
    .filter(Boolean)
    .slice(0, MAX_ITEMS)
    .map(clip);

const inForm = (value: unknown, form: RegExp): string | null => form.exec(textOf(value))?.[0] ?? null;

function gameOf(game: unknown): Release["game"] {
  if (!isRecord(game)) return null;
  return {
    version: typeof game.version === "string" ? game.version.slice(0, MAX_GAME_VERSION) : null,
    commit: inForm(game.commit, /^[0-9a-f]{40}$/),
    changes: linesOf(game.changes),
  };
}

function releaseFrom(entry: unknown): Release | null {
  const { version, date, title, hotfixFor, launcher, game } = recordOf(entry);
  if (!isVersion(version)) return null;
  const release = {
    version,
    date: inForm(date, /^\d{4}-\d\d-\d\d$/),
    title: textOf(title).trim().slice(0, MAX_TITLE),
    hotfixFor: isVersion(hotfixFor) ? hotfixFor : null,
    launcher: linesOf(launcher),
    game: gameOf(game),
  };
  return release.launcher.length || release.game?.changes.length ? release : null;
}

/** Newest first; of two with one version the first is kept. */
function inOrder(releases: readonly (Release | null)[]): Release[] {
  const kept = new Map<string, Release>();
  for (const release of releases) {
    if (release && !kept.has(release.version)) kept.set(release.version, release);
  }
  return [...kept.values()].sort((a, b) => compareVersions(b.version, a.version));
}

export function normalize(data: unknown): Changelog {
  const { releases, beta } = recordOf(data);
  const notes = { launcher: linesOf(recordOf(beta).launcher), game: linesOf(recordOf(beta).game) };
  return {
    releases: inOrder(listOf(releases).map(releaseFrom)),
    beta: notes.launcher.length || notes.game.length ? notes : null,
  };
}

/** Published notes may be corrections; a preview ships notes that aren't published yet. */
export const merge = (published: Changelog, shipped: Changelog): Changelog => ({
  releases: inOrder([...published.releases, ...shipped.releases]),
  beta: published.beta,
});

/** Names one wording of the Beta notes. */
export function betaKey(beta: BetaNotes | null): string | null {
  if (!beta) return null;
  const wording = JSON.stringify([beta.launcher, beta.game]);
  return createHash("sha256").update(wording).digest("hex").slice(0, 16);
}

type Reader = {
  /** What was shown last. */
  seen: string | null;
  /** The running launcher's version. */
  current: string;
  /** A new install has nothing to catch up on. */
  returning: boolean;
};

export function unseen(releases: readonly Release[], { seen, current, returning }: Reader): Release[] {
  const [running, last] = [baseVersion(current), baseVersion(seen)];
  if (!running) return [];
  if (!last) return releases.filter(({ version }) => returning && version === running);
  return releases.filter(
    ({ version }) => compareVersions(version, last) > 0 && compareVersions(version, running) <= 0,
  );
}

export const unseenBeta = (beta: BetaNotes | null, { seen, current, returning }: Reader): boolean =>
  isBeta(current) && beta !== null && betaKey(beta) !== seen && (seen !== null || returning);
