import { app } from "electron";
import { broadcast } from "./events.ts";
import { fetchOutside } from "./outside.ts";
import { config } from "./preferences.ts";
import { isPlayLabel, slots } from "./tasks.ts";
import {
  createReporter,
  endpoint,
  type HeartbeatValues,
  type OnlineCount,
  type Reporter,
} from "./telemetry.ts";

/** The players online, shown in the top bar, and the launcher's own part in that count. */

let reporter: Reporter | null = null;
let count: OnlineCount | null = null;

export const usageCount = (): OnlineCount | null => count;

/** Runs in a packaged launcher only, or against a test server that the environment names. */
export function setupTelemetry(
  versions: () => Pick<HeartbeatValues, "gameVersion" | "availableVersion">,
): void {
  if (!app.isPackaged && !process.env.TEKO_TELEMETRY_URL) return;
  reporter = createReporter({
    url: endpoint(),
    fetch: fetchOutside,
    sharing: () => config.settings.shareUsage,
    getPayload: () => ({
      ...versions(),
      installId: config.installId,
      launcherVersion: app.getVersion(),
      channel: config.settings.updateChannel,
      // The task around it may be named for what Play does first.
      playing: isPlayLabel(slots.active?.label ?? ""),
    }),
    onCount(latest) {
      count = latest;
      broadcast("usage", latest);
    },
  });
  void reporter.start();
}

export const refreshUsage = async (): Promise<void> => reporter?.refresh();
