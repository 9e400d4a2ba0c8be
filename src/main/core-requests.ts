/*
 * Answers requests from the page by their names, mostly by handing them to the log, the reports or
 * the running task. Where an answer takes a record from the page, it comes as `unknown` and is
 * taken apart with `recordOf` first. What the page gets back is a small result, a new state, or a
 * failed request.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { clipboard, shell } from "electron";
import { recordOf } from "../rules/values.ts";
import type { Handlers } from "./bridge.ts";
import { chooseSavePath } from "./dialogs.ts";
import { downloadsFolder } from "./folders.ts";
import { sessionLog, unfinishedLines } from "./log.ts";
import { directory, list, read } from "./reports/crash-reports.ts";
import { useOpengl } from "./reports/opengl-offer.ts";
import { dismissReport, manualReportOffer, sendReport } from "./reports/report-offer.ts";
import type { StateRecord } from "./state-record.ts";
import { stopActive } from "./task-slots.ts";
import { refreshUsage } from "./usage.ts";

/** Stop, the logs, and what is offered after a failure. */
export const coreRequests = ({ state }: { state: () => StateRecord | Promise<StateRecord> }): Handlers => ({
  stop: () => stopActive(),

  "copy-activity-log": async () => {
    await clipboard.writeText(sessionLog().read(unfinishedLines()));
    return { copied: true };
  },
  "save-activity-log": async (sender) => {
    const file = await chooseSavePath(sender, {
      title: "Save activity log",
      defaultPath: join(downloadsFolder(), "Colosseum-activity.log"),
      filters: [{ name: "Activity log", extensions: ["log"] }],
    });
    // Cancelling is a result like another, not a failure, and nothing is written.
    if (!file) return { cancelled: true };
    // The unfinished lines are asked for after the dialog has closed, so they are those of that
    // moment.
    sessionLog().save(file, unfinishedLines());
    return { saved: true };
  },

  "report-offer-manual": () => manualReportOffer(),
  "send-report": (_, input) => {
    // Only these three fields go on; whatever else the page sent ends here.
    const { id, note, contact } = recordOf(input);
    return sendReport({ id, note, contact });
  },
  "dismiss-report": (_, input) => {
    const { id, never } = recordOf(input);
    return dismissReport({ id, never });
  },
  "use-opengl": (_, id) => {
    // Called before `state()`, so that the page gets the state that follows the choice.
    useOpengl(id);
    return state();
  },

  "copy-crash-report": async () => {
    const newest = list(directory())[0];
    // With an empty list the request fails before the clipboard is touched, which keeps what it
    // held.
    if (!newest) throw new Error("There are no crash reports.");
    await clipboard.writeText(read(newest.file));
  },
  "open-crash-reports": () => {
    const folder = directory();
    // There may be no folder yet to open; with `recursive`, an existing one is no error.
    mkdirSync(folder, { recursive: true });
    return shell.openPath(folder);
  },

  "usage-refresh": () => refreshUsage(),
});
