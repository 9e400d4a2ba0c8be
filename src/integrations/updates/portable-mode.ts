/*
 * Keeps the update state of a launcher that can't replace itself: it compares the running version
 * with the code host's latest tag and stores the result through setAppUpdate. Starting the mode
 * stores a notice without a tag first, then a packaged launcher checks in the background.
 * Downloading means opening the releases page.
 */
import { isPackaged, launcherVersion } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { baseVersion, compareVersions } from "../../rules/launcher-versions.ts";
import { openPublished } from "../links.ts";
import { releasesPage } from "../publishing.ts";
import { type AppUpdate, appUpdate, setAppUpdate, type UpdateMode } from "./app-update.ts";
import { latestTag } from "./code-host.ts";

/** A portable launcher only tells of a new release: the updater would replace it with the installed build. */

export function updateNotice(current: string, tag = ""): Pick<AppUpdate, "state" | "latest" | "message"> {
  // Both sides lose their suffix before comparing, so 0.7.2-beta.1 against v0.7.2 is no news.
  const [running, latest] = [baseVersion(current), baseVersion(tag.replace(/^v/, ""))];
  if (!running || !latest || compareVersions(latest, running) <= 0) {
    return {
      state: "unconfigured",
      message: "Portable launcher: download new versions from the releases page.",
    };
  }
  return {
    state: "available",
    latest,
    message: `Launcher ${latest} is out. Portable launchers don't update themselves: download it from the releases page.`,
  };
}

function showNotice(tag?: string): void {
  const notice = updateNotice(launcherVersion(), tag);
  // Read before setAppUpdate overwrites the state, so repeated checks log a release once.
  const news = notice.state === "available" && appUpdate().state !== "available";
  setAppUpdate({ ...notice, kind: "portable", version: notice.latest ?? null, percent: null });
  if (news) log(notice.message);
}

async function check(): Promise<void> {
  const tag = await latestTag();
  // A null tag leaves the earlier notice standing.
  if (tag !== null) showNotice(tag);
}

export const openReleasesPage = () => openPublished(releasesPage(), "releases page");

export function portableMode(): UpdateMode {
  showNotice();
  if (isPackaged()) void check();
  return { check, download: async () => void (await openReleasesPage()) };
}
