/*
 * Connects the telemetry reporter to the launcher's settings, tasks and events. Setup creates and
 * starts the reporter; each valid count it receives is kept here and broadcast, so the latest can
 * also be asked for later. Where setup declines to run, the count stays null and a refresh does
 * nothing.
 */
import { broadcast } from "../../main/events.ts";
import { isPackaged, launcherVersion } from "../../main/launcher.ts";
import { fetchWithin } from "../../main/outside.ts";
import { config } from "../../main/preferences.ts";
import { endpoint } from "../../main/room-server/address.ts";
import { REQUEST_LIMIT } from "../../main/room-server/request.ts";
import { slots } from "../../main/tasks/task-slots.ts";
import { binaryReady } from "../../port/checkout.ts";
import { currentSource } from "../../port/source/source-tasks.ts";
import { installed } from "../../port/versions/versions.ts";
import { createReporter, type HeartbeatValues, type OnlineCount, type Reporter } from "./telemetry.ts";

/** The players online, shown in the top bar, and the launcher's own part in that count. */

let reporter: Reporter | null = null;
/**
 * Null until the first valid reply; later failures leave the last count in place.
 */
let count: OnlineCount | null = null;

export const usageCount = (): OnlineCount | null => count;

/**
 * Reads the config and the active task at each call, so every heartbeat tells the state of that
 * moment.
 */
export function heartbeatPayload(): HeartbeatValues {
  const { repo, game, installId, settings } = config;
  return {
    installId,
    launcherVersion: launcherVersion(),
    gameVersion: binaryReady(repo, game) ? installed(repo)?.gameVersion : null,
    availableVersion: currentSource()?.version,
    channel: settings.updateChannel,
    playing: slots.active?.kind === "play",
  };
}

/** Runs in a packaged launcher only, or against a test server that the environment names. */
export function setupTelemetry(): void {
  if (!isPackaged() && !process.env.TEKO_TELEMETRY_URL) return;
  reporter = createReporter({
    url: endpoint(),
    fetch: fetchWithin(REQUEST_LIMIT),
    // Passed as a function, so a changed setting takes effect at the next tick without a new
    // reporter.
    sharing: () => config.settings.shareUsage,
    getPayload: heartbeatPayload,
    onCount(latest) {
      // Stored before the broadcast, so a listener that asks for the count gets this one.
      count = latest;
      broadcast("usage", latest);
    },
  });
  // Not awaited, so setup doesn't wait for the network; a failed request is caught within the
  // tick.
  void reporter.start();
}

export const refreshUsage = async (): Promise<void> => reporter?.refresh();
