/*
 * Declares the names and types of what the page and the launcher say to each other about the
 * integrations. Nothing is done here: the calls carry argument and answer types, and
 * integration-requests.ts holds the functions that answer.
 */
import { type Cancelled, event, request } from "../main/bridge.ts";
import type { AdapterAllowed } from "./adapter/adapter-check.ts";
import type { AdapterStatus } from "./adapter/gc-adapter.ts";
import type { WhatsNew } from "./changelog/changelog.ts";
import type { LinkAnswer } from "./links.ts";
import type { SteamAdded } from "./steam/add-to-steam.ts";
import type { SteamStatus } from "./steam/steam-status.ts";
import type { AppUpdate } from "./updates/app-update.ts";
import type { ChannelEntry } from "./updates/update-channel.ts";

/**
 * The first type is the list of arguments, the second the answer. The handlers are checked against
 * this object, so a changed type here has to be followed there.
 */
export const integrationsChannels = {
  "add-to-steam": request<[options: { play: boolean }], SteamAdded | Cancelled>(),
  "steam-status": request<[], SteamStatus>(),
  "steam-offered": request<[prompt: "play" | "fix"], void>(),
  "gc-adapter-status": request<[], AdapterStatus>(),
  "gc-adapter-allow": request<[], AdapterAllowed>(),
  "gc-adapter-copy-command": request<[], void>(),
  "gc-adapter-open-zadig": request<[], void>(),
  "update-channels": request<[], ChannelEntry[]>(),
  changelog: request<[], WhatsNew>(),
  "changelog-seen": request<[], void>(),
  "open-changelog-page": request<[], LinkAnswer>(),
  "open-discord": request<[], LinkAnswer>(),
  "check-app-update": request<[], AppUpdate>(),
  "download-app-update": request<[], AppUpdate>(),
  "install-app-update": request<[], void>(),
  "open-releases-page": request<[], LinkAnswer>(),
};

/**
 * These go the other way, pushed to the page without being asked for.
 */
export const integrationsEvents = {
  "app-update": event<AppUpdate>(),
  usage: event<{ online: number; playing: number }>(),
};
