/*
 * Makes the update mode for a launcher that can only point to the releases page. manualMode first
 * publishes a notice without a tag, then, when packaged, starts a check in the background. Each
 * check passes the tag it read through updateNotice into the shared update state, and download
 * opens the releases page instead of fetching a file.
 */
import { isPackaged, launcherVersion } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { baseVersion, compareVersions } from "../../rules/launcher-versions.ts";
import { openPublished } from "../links.ts";
import { releasesPage } from "../publishing.ts";
import { type AppUpdate, appUpdate, setAppUpdate, type UpdateMode } from "./app-update.ts";
import { latestTag } from "./code-host.ts";

/**
 * A launcher that can't put a new release in its own place only tells of it. The portable one is such: the
 * updater would replace it with the installed build. `obstacle` is what stands in another's way.
 */
export function updateNotice(
  current: string,
  tag = "",
  obstacle: string | null = null,
): Pick<AppUpdate, "state" | "latest" | "message"> {
  const [running, latest] = [baseVersion(current), baseVersion(tag.replace(/^v/, ""))];
  // An equal or older release gives the same notice as no usable version: with 1.5.0 running, the
  // tag v1.5.0 is no news, while v1.6.0 is.
  if (!running || !latest || compareVersions(latest, running) <= 0) {
    return {
      state: "unconfigured",
      message: `${obstacle ?? "Portable launcher"}: download new versions from the releases page.`,
    };
  }
  return {
    state: "available",
    latest,
    message: `Launcher ${latest} is out. ${obstacle ?? "Portable launchers don't update themselves"}: download it from the releases page.`,
  };
}

export const openReleasesPage = () => openPublished(releasesPage(), "releases page");

export function manualMode(obstacle: string | null = null): UpdateMode {
  function showNotice(tag?: string): void {
    const notice = updateNotice(launcherVersion(), tag, obstacle);
    // Read before setAppUpdate overwrites the state, so that a repeated check doesn't log the same
    // news again.
    const news = notice.state === "available" && appUpdate().state !== "available";
    const version = notice.latest ?? null;
    setAppUpdate({ ...notice, kind: "portable", version, percent: null, ...(obstacle && { obstacle }) });
    if (news) log(notice.message);
  }

  async function check(): Promise<void> {
    const tag = await latestTag();
    // A tag that couldn't be read leaves the last notice standing.
    if (tag !== null) showNotice(tag);
  }

  showNotice();
  if (isPackaged()) void check();
  return { check, download: async () => void (await openReleasesPage()) };
}
