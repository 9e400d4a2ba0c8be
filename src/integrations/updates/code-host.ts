import { config } from "../../main/preferences.ts";
import { recordOf, textOf } from "../../rules/values.ts";
import { fetchJson } from "../bounded-fetch.ts";
import { releasesInterface } from "../publishing.ts";
import { type ChannelEntry, channelsFromReleases, withChosen } from "./update-channel.ts";

/** The launcher's releases, asked without signing in: the host's hourly limit is as usual as being offline. */

const LATEST_TIME_LIMIT = 8000;
const LIST_TIME_LIMIT = 60_000;

async function ask(path: string, within: number): Promise<unknown> {
  const url = releasesInterface(path);
  const headers = { Accept: "application/vnd.github+json" };
  return url ? fetchJson(url, within, { headers }).catch(() => null) : null;
}

export async function updateChannels(): Promise<ChannelEntry[]> {
  const offered = channelsFromReleases(await ask("releases?per_page=100", LIST_TIME_LIMIT));
  return withChosen(offered, config.settings.updateChannel);
}

/** The tag of the latest release, or null when it couldn't be read. */
export async function latestTag(): Promise<string | null> {
  const release = await ask("releases/latest", LATEST_TIME_LIMIT);
  return release === null ? null : textOf(recordOf(release).tag_name);
}
