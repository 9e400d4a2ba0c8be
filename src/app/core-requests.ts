/*
 * Answers the page's requests to stop a task, to copy or save the log, to send or dismiss a
 * report, to switch to OpenGL and to look at crash reports. The handlers are thin: they unpack
 * what the page sent, call the module that does the work, and shape its result into an answer. A
 * refusal is an error thrown here or further down, which rejects the request.
 */
import { dirname, join } from "node:path";
import { refreshUsage } from "../integrations/usage/usage.ts";
import type { Answers } from "../main/bridge.ts";
import { copyText, openFolder } from "../main/desktop.ts";
import { chooseSavePath } from "../main/dialogs.ts";
import { writeForPlayer } from "../main/files/write-for-player.ts";
import { downloadsFolder } from "../main/folders.ts";
import { sessionLog, unfinishedLines } from "../main/logs/log.ts";
import type { mainChannels } from "../main/main-channels.ts";
import { directory, list, read } from "../main/reports/crash-reports.ts";
import { useOpengl } from "../main/reports/opengl-offer.ts";
import { dismissReport, manualReportOffer, sendReport } from "../main/reports/report-offer.ts";
import type { StateRecord } from "../main/state-record.ts";
import { stopActive } from "../main/tasks/task-slots.ts";
import { recordOf } from "../rules/values.ts";

/** Stop, the logs, and what is offered after a failure. */
export const coreRequests = ({ state }: { state: () => StateRecord | Promise<StateRecord> }) =>
  ({
    stop: () => stopActive(),

    "copy-activity-log": async () => {
      // The log is read together with the lines still being printed, which would otherwise be
      // absent from the copy.
      const { text, isWhole } = await sessionLog().read(unfinishedLines());
      await copyText(text);
      return { copied: true, isWhole };
    },
    "save-activity-log": async (sender) => {
      const file = await chooseSavePath(sender, {
        title: "Save activity log",
        defaultPath: join(downloadsFolder(), "Quarn-activity.log"),
        filters: [{ name: "Activity log", extensions: ["log"] }],
      });
      if (!file) return { cancelled: true };
      // Saving is passed as a function so that it runs inside `writeForPlayer`, which turns a
      // failed write into a sentence naming the folder.
      await writeForPlayer("The log", dirname(file), () => sessionLog().save(file, unfinishedLines()));
      return { saved: true };
    },

    "report-offer-manual": () => manualReportOffer(),
    "send-report": (_, input) => {
      // The page may send anything, even `null`. `recordOf` makes it possible to pick fields from
      // it, but their values are still unchecked when `sendReport` gets them.
      const { id, note, contact } = recordOf(input);
      return sendReport({ id, note, contact });
    },
    "dismiss-report": (_, input) => {
      const { id, never } = recordOf(input);
      return dismissReport({ id, never });
    },
    "use-opengl": (_, id) => {
      // This throws when the offer is gone or a task is running, so the state is read and returned
      // only after the switch has been made.
      useOpengl(id);
      return state();
    },

    "copy-crash-report": async () => {
      // The list starts with the newest report; when it is empty, the first entry is `undefined`
      // and the request is refused.
      const newest = list(directory())[0];
      if (!newest) throw new Error("There are no crash reports.");
      await copyText(read(newest.file));
    },
    "open-crash-reports": () => openFolder(directory()),

    "usage-refresh": () => refreshUsage(),
  }) satisfies Partial<Answers<typeof mainChannels>>;
