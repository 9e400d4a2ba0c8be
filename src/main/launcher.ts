import { app } from "electron";

/** The launcher itself, as it runs now. */

export const launcherVersion = (): string => app.getVersion();

/** False for one that is run from its source. */
export const isPackaged = (): boolean => app.isPackaged;

/** On a Mac: the launcher then opens again from there. Fails when the system won't let it. */
export const moveToApplications = (): boolean => app.moveToApplicationsFolder();

/** For starting the launcher's successor: by then the window is gone, and so is the lock that it would meet. */
export function afterQuit(work: () => void): void {
  app.once("quit", () => {
    app.releaseSingleInstanceLock();
    work();
  });
}
