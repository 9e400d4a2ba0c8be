/*
 * Keeps at most one offer to send logs, and sends them when the player accepts. A failed task or
 * the player's own request puts a new offer in `offer`, replacing the one before; dismissing or
 * sending acts on it only if the given id still matches. The page sees a reduced view of it, in
 * which the crash report is just a yes or no. The log, the crash report and the versions are read
 * when the report is sent, not when it is offered, and pass through redaction on the way to `send`
 * where they hold free text.
 */
import { statSync } from "node:fs";
import { homedir, release, userInfo } from "node:os";
import { textOf } from "../../rules/values.ts";
import { allFields } from "../../settings/game-fields.ts";
import { type GameId, get } from "../../settings/games.ts";
import { gameArch } from "../../settings/platform.ts";
import { broadcast } from "../events.ts";
import { attempt } from "../files/files.ts";
import { isPackaged, launcherVersion } from "../launcher.ts";
import { formatEntries } from "../logs/activity-log.ts";
import { activityLog, log, sessionLog, unfinishedLines } from "../logs/log.ts";
import { type Home, redact, redactRecord, withoutLogin } from "../logs/redact.ts";
import { fetchWithin } from "../outside.ts";
import { activeGame, changeSettings, config, portableRoot } from "../preferences.ts";
import type { ReportOffer } from "../state-record.ts";
import type { TaskError } from "../tasks/task-error.ts";
import { hooks } from "../tasks/task-hooks.ts";
import type { TaskKind } from "../tasks/task-kinds.ts";
import { activityState } from "../tasks/task-slots.ts";
import { read as readCrashReport } from "./crash-reports.ts";
import { endpoint, newId, type ReportKind, readBounded, send } from "./log-report.ts";
import { changeLines, type LongText } from "./long-text.ts";

/** Offers to send a session's log to the developers. Nothing is sent unless the player says so. */

type Offer = Pick<ReportOffer, "id" | "kind" | "task" | "label" | "message"> & {
  /**
   * Names the crash report for `readCrashReport`; its text is read only on sending.
   */
  crashReport: string | null;
  /**
   * Kept from the time of the offer, so choosing another game before sending doesn't change what
   * the report is about.
   */
  game: GameId;
  gameName: string;
  at: number;
};

/** Enough for the largest report on a slow line. */
const UPLOAD_LIMIT = 5 * 60_000;

let offer: Offer | null = null;

/** Failures the player let go in this run; they aren't offered again. */
const declined = new Set<string>();
/**
 * Leaves out `id` and `at`, which differ for each offer. The same label with the same message is
 * thus recognized as the same failure.
 */
const keyOf = ({ label, message }: Offer): string => `${label}\n${message}`;

function makeOffer(kind: ReportKind, label: string, error?: TaskError, task?: TaskKind): Offer {
  const { id: game, name: gameName } = activeGame();
  const message = withoutLogin(error?.message ?? "");
  const crashReport = error?.crashReport ?? null;
  return { id: newId(), kind, task, label, message, crashReport, game, gameName, at: Date.now() };
}

/** What the page sees of the offer that stands. */
export function reportOffer(): ReportOffer | null {
  if (!offer) return null;
  const { id, kind, task, label, message, gameName: game } = offer;
  // The size of the log file right now, before redaction and compression, so the upload can be
  // much smaller. It is 0 when the size can't be had.
  const logSize = attempt(() => statSync(sessionLog().file()).size) ?? 0;
  return { id, kind, task, label, message, game, crashReport: Boolean(offer.crashReport), logSize };
}

export function offerReport(task: TaskKind, label: string, error: TaskError): void {
  if (!config?.settings.offerLogReports || error.noReport) return;
  const made = makeOffer(error.gameCrash ? "crash" : "step", label, error, task);
  // Returning here leaves an earlier offer standing.
  if (declined.has(keyOf(made))) return;
  // Has to be set before the broadcast, because `reportOffer` reads it.
  offer = made;
  broadcast("report-offer", reportOffer());
}

export function clearReportOffer(): void {
  if (!offer) return;
  offer = null;
  broadcast("report-offer", null);
}

export function manualReportOffer(): ReportOffer {
  // Takes the place of an offer for a failure, too. Nothing is broadcast, as the caller gets the
  // new offer as the result.
  offer = makeOffer("manual", activityState()?.label ?? "");
  return reportOffer()!;
}

export function dismissReport({ id, never }: { id: unknown; never: unknown }): true {
  if (offer && offer.id === id) {
    // A manual offer isn't a failure, so closing it must not silence anything later.
    if (offer.kind !== "manual") declined.add(keyOf(offer));
    offer = null;
  }
  // Holds even when the id no longer matches: the setting doesn't depend on which offer stood.
  if (never === true && config.settings.offerLogReports) {
    changeSettings({ ...config.settings, offerLogReports: false });
    broadcast("settings-changed");
  }
  return true;
}

/** On what the failure happened. */
function reportVersions(id: GameId): { game: string; launcher: string; system: string } {
  const built = hooks.installed(allFields(config)[id]?.repo ?? "");
  const commit = built?.commit && `(${built.commit.slice(0, 10)})`;
  const { updateChannel, renderer } = config.settings;
  const arch = gameArch();
  const launcher = [launcherVersion(), updateChannel];
  if (portableRoot()) launcher.push("portable");
  if (!isPackaged()) launcher.push("from source");
  // Names both when they differ: a launcher on arm64 with an x64 game gives "arm64 (game x64)".
  const processor = arch === process.arch ? arch : `${process.arch} (game ${arch})`;
  return {
    game: [get(id).name, built?.gameVersion, commit].filter(Boolean).join(" "),
    launcher: launcher.join(" · "),
    system: [`${process.platform} ${release()}`, processor, renderer].join(" · "),
  };
}

/** The session log with the lines that have not ended; if it can't be read, what is still remembered. */
async function sessionText(): Promise<LongText> {
  try {
    return [...(await readBounded(sessionLog().file())), Buffer.from(formatEntries(unfinishedLines()))];
  } catch (error) {
    // The error's message may contain a path. It becomes part of the text, so `sendReport` redacts
    // it with the rest.
    const why = `(The session log could not be read: ${(error as Error).message})\n`;
    return [Buffer.from(why + formatEntries(activityLog.snapshot()))];
  }
}

export async function sendReport(input: {
  id: unknown;
  note: unknown;
  contact: unknown;
}): Promise<{ id: string }> {
  // Held on to because `offer` can be replaced or cleared during the awaits below.
  const sent = offer;
  if (!sent || sent.id !== input.id) {
    throw new Error("Those logs are no longer there to send: a new log started since.");
  }
  // `userInfo` throws when the system has no name for the user; redaction then goes without one.
  const user = attempt(() => userInfo().username) ?? undefined;
  const where: Home = { home: homedir(), platform: process.platform, user };
  const { crashReport: file } = sent;
  const crashReport = file && attempt(() => readCrashReport(file));
  // The log is redacted in pieces that end at line breaks, so nothing within a line is split
  // between two calls. If sending throws, the offer stays and the player can try again.
  const { id } = await send({
    fetch: fetchWithin(UPLOAD_LIMIT),
    url: endpoint(),
    report: {
      id: sent.id,
      kind: sent.kind,
      label: sent.label,
      error: redact(sent.message, where),
      at: sent.at,
      note: redact(textOf(input.note).trim(), where),
      contact: textOf(input.contact).trim(),
      ...reportVersions(sent.game),
    },
    log: await changeLines(await sessionText(), (text) => redact(text, where)),
    crashReport: crashReport && redact(crashReport, where),
    settings: redactRecord(config.settings, where),
  });
  log(`Sent the logs to the developers (report ${id}).`);
  // A newer offer made during the upload is left alone.
  if (offer === sent) offer = null;
  return { id };
}
