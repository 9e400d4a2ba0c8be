/*
 * These tests drive `exclusive` through success, refusal, failure, stopping and quitting, and
 * watch what it leaves behind: events, activity payloads, log lines and offers to report. `events`
 * and `activity` are emptied before each test, and some tests empty `events` again midway to look
 * at one step alone. Several expectations build on what an earlier step in the same test left, so
 * the order of steps matters. The quitting test comes last because a build is refused once
 * `endTasksForQuit` has run.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { standAlone, withHooks } from "../../../world/alone.ts";
import { isAwake } from "../../../world/electron.ts";
import { eventually } from "../../../world/test-time.ts";
import { sendEventsTo } from "../events.ts";
import { useFolders } from "../folders.ts";
import { activityLog, log } from "../logs/log.ts";
import { readPreferences, useConfig } from "../preferences.ts";
import { launch } from "../programs/child-runner.ts";
import { offerOpengl, openglOffer } from "../reports/opengl-offer.ts";
import { dismissReport, manualReportOffer, reportOffer } from "../reports/report-offer.ts";
import type { TaskError } from "./task-error.ts";
import { endTasksForQuit, slots, stopActive, taskProgress, watchStop } from "./task-slots.ts";
import { exclusive, playLabel } from "./tasks.ts";

const folder = mkdtempSync(join(tmpdir(), "tasks-"));
let events: string[] = [];
let activity: unknown[] = [];
beforeAll(() => {
  useFolders({ data: folder });
  useConfig(readPreferences({}));
});
beforeEach(() => {
  events = [];
  activity = [];
  standAlone();
  sendEventsTo((event, payload) => {
    events.push(event);
    if (event === "activity") activity.push(payload);
  });
});
afterAll(() => rmSync(folder, { recursive: true }));

const BUSY = "Wait for the current task to finish, or stop it first.";
/**
 * Runs a build that rejects with an error carrying the given marks, and hands the error back
 * instead of throwing it. The marks are what choose the branch in the catch block of `exclusive`.
 */
const fail = (message: string, marks: Partial<TaskError> = {}) =>
  exclusive("build", "Build game", () => Promise.reject(Object.assign(new Error(message), marks))).catch(
    (error: TaskError) => error,
  );
const lastLine = () => activityLog.snapshot().at(-1)?.text;

test("one task runs at a time, and frees the way whatever happens", async () => {
  // Not awaited: `exclusive` takes the slot before its first await, so the next call already finds
  // it taken.
  const first = exclusive("build", "Build game", async () => {
    taskProgress("Half way", 50);
    return "built";
  });
  await expect(exclusive("cleaning", "Clean build output", () => {})).rejects.toThrow(BUSY);
  expect(await first).toBe("built");
  await fail("no");
  // Two runs make five entries: start, progress and end for the first, start and end for the
  // failed one. The refused cleaning adds none, as it throws before any activity is pushed.
  expect(activity).toEqual([
    expect.objectContaining({ label: "Build game", detail: "Starting…", percent: null }),
    expect.objectContaining({ detail: "Half way", percent: 50 }),
    null,
    expect.objectContaining({ label: "Build game" }),
    null,
  ]);
  // Tools being prepared block a task even with no operation in the slot. The flag is put back by
  // hand, or later tasks would be refused.
  slots.preparingTools = true;
  await expect(exclusive("build", "Build game", () => {})).rejects.toThrow(BUSY);
  slots.preparingTools = false;
});

test("the computer stays awake while a task runs, and not after a failed one", async () => {
  // `isAwake` is itself the task, so its answer is taken while the slot is held.
  expect(await exclusive("build", "Build game", isAwake)).toBe(true);
  await fail("no luck");
  expect(isAwake()).toBe(false);
});

test("a play begins a new log, unless it is refused", async () => {
  // A log line, a manual offer and an OpenGL offer: the three things that a new play clears.
  log("from before");
  manualReportOffer();
  offerOpengl(new Error("lost"), "play");
  const build = exclusive("build", "Build game", () => new Promise<void>((done) => setTimeout(done, 20)));
  // The build has already sent its starting activity, so whatever arrives from here until the
  // check would come from the refused play.
  events = [];
  await expect(exclusive("play", playLabel(), () => {}, true)).rejects.toThrow(BUSY);
  expect([events, lastLine(), reportOffer()?.kind]).toEqual([[], "from before", "manual"]);
  await build;
  events = [];
  await exclusive("play", playLabel(), () => {}, true);
  // The clearing comes before the task's own two activity events, its start and its end.
  expect(events).toEqual(["log-reset", "report-offer", "opengl-offer", "activity", "activity"]);
  expect([activityLog.snapshot(), reportOffer(), openglOffer()]).toEqual([[], null, null]);
});

test("a failure is told once and offered to the developers", async () => {
  await fail("It broke.");
  expect(lastLine()).toBe("✕ Build game: It broke.");
  expect(reportOffer()).toMatchObject({ kind: "step", label: "Build game", message: "It broke." });
  expect(reportOffer()!.logSize).toBeGreaterThan(0);

  // Marked as logged, the error adds no line and the earlier one stays last. It is offered all the
  // same, and the offer tells only that there is a crash report, not its path.
  await fail("Told already", { activityLogged: true, gameCrash: true, crashReport: "/x" });
  expect(lastLine()).toBe("✕ Build game: It broke.");
  expect(reportOffer()).toMatchObject({ kind: "crash", crashReport: true });

  const { id } = reportOffer()!;
  // Neither failure replaces the crash offer, so its id stays. A full disk leaves `exclusive`
  // before `offerReport` is reached.
  for (const marks of [{ noReport: true }, { buildHint: "disk-full" }]) {
    await fail("Nothing for the developers", marks);
    expect(reportOffer()?.id).toBe(id);
  }
  // This hint isn't among the self-explained causes, so a new offer takes the old one's place.
  await fail("The compiler is damaged", { buildHint: "damaged-compiler" });
  expect(reportOffer()?.id).not.toBe(id);
});

test("a failure that the player let go isn't offered again", async () => {
  await fail("Again");
  dismissReport({ id: reportOffer()!.id, never: false });
  await fail("Again");
  expect(reportOffer()).toBeNull();
  // Another message counts as another failure, so it is offered although the first was let go.
  await fail("Another");
  dismissReport({ id: "", never: true });
  expect(events).toContain("settings-changed");
  // Clears the offer still standing, so that null at the end shows that the third failure made
  // none.
  dismissReport({ id: reportOffer()!.id, never: false });
  await fail("A third");
  expect(reportOffer()).toBeNull();
});

test("a hint takes the failure's place", async () => {
  withHooks({
    hintedError: (error, { gameFolder }) => new Error(`${error.message} The drive of ${gameFolder} is full.`),
  });
  // The mark is on the original error only. The hint is a new error without it, so the hint is
  // logged.
  const error = await fail("exit 1.", { activityLogged: true });
  expect(error).toMatchObject({ message: expect.stringMatching(/^exit 1\. The drive of .*game is full\.$/) });
  expect(lastLine()).toBe(`✕ Build game: ${(error as Error).message}`);
  // A hint that fails counts as no hint: `hinted` returns null and the original message goes
  // through.
  withHooks({ hintedError: () => Promise.reject(new Error("hint broke")) });
  expect(await fail("plain")).toMatchObject({ message: "plain" });
});

test("a task waits for old versions to be left alone", async () => {
  const order: string[] = [];
  withHooks({
    endOldVersionRemoval: async () => {
      // Without an await on the removal, this delay would let the build come first in the list.
      await new Promise((done) => setTimeout(done, 10));
      order.push("removal ended");
    },
    broadcastOnline: () => order.push("online"),
  });
  await exclusive("build", "Build game", () => order.push("build"));
  expect(order).toEqual(["removal ended", "build", "online"]);
});

test.skipIf(process.platform === "win32")("Stop is no failure to explain or report", async () => {
  const offered = reportOffer();
  const build = exclusive("build", "Build game", () =>
    launch("/bin/sleep", ["9"], {}, "build", "Build Pokémon Colosseum"),
  );
  // `exclusive` awaits before it launches the program, so there may be nothing to stop at first;
  // hence the repeated tries.
  await eventually(() => expect(stopActive()).toBe(true));
  await expect(build).rejects.toThrow("Stopped before it was finished. Start it again whenever you like.");
  // The last line is the program's own end under its own label. The message the player gets is
  // marked as logged and adds no line.
  expect(lastLine()).toBe("Build Pokémon Colosseum terminated by SIGTERM. See the activity log.");
  expect(reportOffer()).toEqual(offered);
});

test.skipIf(process.platform === "win32")("quitting ends a build for good, but no game", async () => {
  // With nothing running, `stopActive` returns false and the watch sees no stop. Quitting later
  // counts as one for this same watch.
  const wasStopped = watchStop();
  expect([stopActive(), wasStopped()]).toEqual([false, false]);
  // Started before the quit, the play runs to its end and succeeds, while the build launched
  // afterwards is refused.
  const play = launch("/bin/sh", ["-c", "sleep 0.1"], {}, "play", playLabel());
  endTasksForQuit();
  expect(await play).toEqual({ ok: true });
  await expect(launch("/bin/true", [], {}, "build", "Build game")).rejects.toThrow(
    "The launcher is closing.",
  );
  expect(wasStopped()).toBe(true);
});
