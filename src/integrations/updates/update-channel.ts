import { listOf, recordOf, textOf } from "../../rules/values.ts";
import { channelLabel, normalizeChannel } from "../../settings/update-channel.ts";
import type { Repository } from "../publishing.ts";

/**
 * Stable is the code host's latest release. Beta and each pull request's preview are moving pre-releases,
 * tagged with the channel's id.
 */

export type ChannelEntry = {
  id: string;
  label: string;
  detail: string;
  publishedAt?: string | null;
  /** Still followed, but no longer published. */
  missing?: true;
};

export type Feed =
  | { provider: "github"; owner: string; repo: string; host: string; protocol: "http" | "https" }
  | { provider: "generic"; url: string };

const MAX_DETAIL = 120;

export function feedFor(channel: unknown, { owner, name, downloads }: Repository): Feed {
  const id = normalizeChannel(channel);
  if (id !== "stable") {
    return { provider: "generic", url: `${downloads}/${owner}/${name}/releases/download/${id}` };
  }
  const { host, protocol } = new URL(downloads);
  return { provider: "github", owner, repo: name, host, protocol: protocol === "http:" ? "http" : "https" };
}

const entry = (id: string, detail: string): ChannelEntry => ({ id, label: channelLabel(id), detail });

function previewOf(release: unknown): ChannelEntry[] {
  const { draft, prerelease, tag_name, name, published_at } = recordOf(release);
  const id = normalizeChannel(tag_name);
  if (draft || !prerelease || id === "stable") return [];
  return [{ ...entry(id, textOf(name).slice(0, MAX_DETAIL)), publishedAt: textOf(published_at) || null }];
}

/** The channels to offer; `releases` is no list when it couldn't be read. */
export function channelsFromReleases(releases: unknown): ChannelEntry[] {
  const stable = entry("stable", "Released versions (recommended)");
  if (!Array.isArray(releases)) {
    return [stable, entry("beta", "Newest launcher and game (pull request previews could not be listed)")];
  }
  const rank = ({ id }: ChannelEntry) => (id === "beta" ? Number.MAX_SAFE_INTEGER : Number(id.slice(3)));
  const previews = listOf(releases).flatMap(previewOf);
  return [stable, ...previews.sort((a, b) => rank(b) - rank(a))];
}

export const withChosen = (offered: ChannelEntry[], chosen: string): ChannelEntry[] =>
  offered.some(({ id }) => id === chosen)
    ? offered
    : [...offered, { ...entry(chosen, "No longer available"), missing: true }];

/**
 * Whether a download installs when the launcher quits. A Mac takes it over at once and can't be told to forget
 * it, so there a preview waits for the player's word: they may leave its channel first.
 */
export const installsAtQuit = (channel: string, platform: string): boolean =>
  platform !== "darwin" || channel === "stable";

/** Leaving a preview for Stable may go back to the newest release; a Stable launcher never moves backwards. */
export const allowances = (channel: string, running: string) => ({
  allowPrerelease: channel !== "stable",
  allowDowngrade: channel !== "stable" || running.includes("-"),
});
