import type { IncomingMessage } from "node:http";
import { AppImageUpdater } from "electron-updater/out/AppImageUpdater.js";
import type { AppUpdater } from "electron-updater/out/AppUpdater.js";
import type { InstallOptions } from "electron-updater/out/BaseUpdater.js";
import { MacUpdater } from "electron-updater/out/MacUpdater.js";
import { NsisUpdater } from "electron-updater/out/NsisUpdater.js";
import { CancellationToken } from "electron-updater/out/types.js";
import { installAppImage } from "./appimage-update.ts";

/**
 * The updater library, in a bundle of its own (`updater.cjs`) that is read only once the window stands.
 * It must import nothing that keeps state: this bundle would have a second copy.
 */

const MOST_FEED_TEXT = 4 * 1024 * 1024;

class PathKeepingUpdater extends AppImageUpdater {
  protected override doInstall({ isForceRunAfter }: InstallOptions): boolean {
    installAppImage(this.installerPath, isForceRunAfter);
    return true;
  }
}

type Reject = (error: Error) => void;
type FeedReader = {
  handleResponse(response: IncomingMessage, ...rest: [unknown, unknown, unknown, Reject, ...unknown[]]): void;
};

/** The library has no setting for this, and would read a feed for as long as it comes. */
function boundFeeds(updater: AppUpdater): void {
  const reader: FeedReader = Reflect.get(updater, "httpExecutor");
  const read = reader.handleResponse.bind(reader);
  reader.handleResponse = (response, ...rest) => {
    read(response, ...rest);
    let length = 0;
    response.on("data", (text: string) => {
      length += text.length;
      if (length <= MOST_FEED_TEXT) return;
      rest[3](new Error("The update feed is too large."));
      response.destroy();
    });
  };
}

export type SelfUpdater = { updater: AppUpdater; downloads: CancellationToken };

export function createUpdater(): SelfUpdater {
  const kinds: Partial<Record<string, new () => AppUpdater>> = { win32: NsisUpdater, darwin: MacUpdater };
  const updater = new (kinds[process.platform] ?? PathKeepingUpdater)();
  updater.logger = null;
  boundFeeds(updater);
  return { updater, downloads: new CancellationToken() };
}
