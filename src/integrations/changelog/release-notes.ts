import { readFileSync } from "node:fs";
import { shippedFile } from "../../main/folders.ts";
import { isPackaged, launcherVersion } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { changeConfig, config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { baseVersion, compareVersions, isBeta } from "../../rules/launcher-versions.ts";
import { fetchJson } from "../bounded-fetch.ts";
import { rawFile } from "../publishing.ts";
import {
  type BetaNotes,
  betaKey,
  type Changelog,
  FILE,
  merge,
  normalize,
  unseen,
  unseenBeta,
  type WhatsNew,
} from "./changelog.ts";

/** The changelog of this run: the shipped copy, with the published one over it. */

const TIME_LIMIT = 8000;

let releaseNotes: Promise<Changelog> | null = null;
let betaShown: BetaNotes | null = null;

function shippedChangelog(): Changelog {
  try {
    return normalize(JSON.parse(readFileSync(shippedFile(FILE), "utf8")));
  } catch (error) {
    log(`Could not read the bundled changelog: ${asError(error).message}`);
    return normalize(null);
  }
}

/** A development run shows its own file, so that edits to it can be seen. */
const publishedAt = (): string | null =>
  process.env.TEKO_CHANGELOG_URL || (isPackaged() ? rawFile(FILE) : null);

async function readChangelog(): Promise<Changelog> {
  const shipped = shippedChangelog();
  const url = publishedAt();
  try {
    return url ? merge(normalize(await fetchJson(url, TIME_LIMIT, { cache: "no-cache" })), shipped) : shipped;
  } catch (error) {
    // Not kept, so that the next request tries again.
    releaseNotes = null;
    log(`Showing the changelog bundled with this launcher: ${asError(error).message}`);
    return shipped;
  }
}

export async function changelogState(): Promise<WhatsNew> {
  releaseNotes ??= readChangelog();
  const { releases, beta } = await releaseNotes;
  const reader = { current: launcherVersion(), returning: config.completedSetup };
  betaShown = isBeta(reader.current) ? beta : null;
  return {
    releases,
    current: baseVersion(reader.current),
    unseen: unseen(releases, { ...reader, seen: config.changelogSeen }).map(({ version }) => version),
    beta: betaShown && {
      ...betaShown,
      unseen: unseenBeta(betaShown, { ...reader, seen: config.changelogBetaSeen }),
    },
  };
}

/** The seen version only moves forward: coming back from an older preview shows nothing again. */
export function markChangelogSeen(): void {
  const { changelogSeen, changelogBetaSeen } = config;
  const running = baseVersion(launcherVersion());
  const newer = running !== null && (!changelogSeen || compareVersions(running, changelogSeen) > 0);
  const key = betaKey(betaShown) ?? changelogBetaSeen;
  if (!newer && key === changelogBetaSeen) return;
  changeConfig({ changelogSeen: newer ? running : changelogSeen, changelogBetaSeen: key });
}
