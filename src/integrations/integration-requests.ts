/*
 * Answers the page's requests for the integrations, one function for each channel name. Most pass
 * straight on to the module that does the work and return its result or promise, so an error there
 * reaches whoever asked. What the page sends along is checked here before use, and the addresses
 * to open come from the launcher's side, never from the request.
 */
import type { Answers } from "../main/bridge.ts";
import { copyText } from "../main/desktop.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { recordOf } from "../rules/values.ts";
import { allowGcAdapter, gcAdapterStatus, ZADIG_URL } from "./adapter/adapter-check.ts";
import { terminalCommand } from "./adapter/udev-rule.ts";
import { FILE } from "./changelog/changelog.ts";
import { changelogState, markChangelogSeen } from "./changelog/release-notes.ts";
import type { integrationsChannels } from "./integrations-channels.ts";
import { openLink, openPublished } from "./links.ts";
import { discordInvite, filePage } from "./publishing.ts";
import { addToSteam } from "./steam/add-to-steam.ts";
import { markSteamOffered, steamStatus } from "./steam/steam-status.ts";
import { updateChannels } from "./updates/code-host.ts";
import { openReleasesPage } from "./updates/manual-mode.ts";
import { checkAppUpdate, downloadAppUpdate, installAppUpdate } from "./updates/updater.ts";

/** Steam, Discord, the GameCube adapter, What's new and the launcher's own updates. */
export const integrationRequests = {
  "steam-status": () => steamStatus(),
  "steam-offered": (_, prompt) => {
    // The declared type of the prompt isn't checked when the program runs, so the value is
    // compared here. Anything but "play" or "fix" is ignored without an error, and nothing is
    // marked as offered.
    if (prompt === "play" || prompt === "fix") markSteamOffered(prompt);
  },
  "add-to-steam": (sender, options) =>
    exclusive("other", "Add to Steam", () => addToSteam(sender, recordOf(options).play === true)),

  "open-discord": () => openPublished(discordInvite(), "Discord server to join"),

  "gc-adapter-status": () => gcAdapterStatus(),
  "gc-adapter-allow": () => allowGcAdapter(),
  "gc-adapter-copy-command": () => copyText(terminalCommand()),
  "gc-adapter-open-zadig": () => openLink(ZADIG_URL),

  changelog: () => changelogState(),
  "changelog-seen": () => markChangelogSeen(),
  "open-changelog-page": () => openPublished(filePage(FILE), "published changelog"),

  "update-channels": () => updateChannels(),
  "check-app-update": () => checkAppUpdate(),
  "download-app-update": () => downloadAppUpdate(),
  "install-app-update": () => installAppUpdate(),
  "open-releases-page": () => openReleasesPage(),
} satisfies Answers<typeof integrationsChannels>;
