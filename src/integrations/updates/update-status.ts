/*
 * Turns a plan, the current update data and a running flow into the words and percentages that a
 * player sees. It works only from its arguments and keeps no state, so a call with newer data
 * gives the newer picture. While a flow runs, its phase decides what is busy; without one, the
 * plan and the active task do. In the list of steps the launcher comes first, then the game, then
 * the other game, and each is worded by comparing its own phase with where the flow is or where it
 * stopped.
 */
import { splitChange } from "../changelog/changelog-text.ts";
import { type Flow, hasUpdate, type Notes, type Plan, releaseOf, type UpdateData } from "./update-plan.ts";

/** What the top bar's chip, its card and the steps of an update say. */

const NEWS_LINES = 3;

export const SAVES_CARRY_OVER = "Your saves carry over.";

export type Chip = { label: string; busy: boolean; title: string };

/** "stopped" is where an error ended the update. */
export type Step = {
  /**
   * An empty string marks a step that is still ahead.
   */
  state: "done" | "active" | "stopped" | "";
  title: string;
  detail: string;
  percent: number | null;
};

/**
 * Zero stays 0 and doesn't become null, so a download that has just begun can show 0%; null means
 * that no progress is known.
 */
const whole = (percent: number | null | undefined): number | null =>
  typeof percent === "number" ? Math.round(percent) : null;

/**
 * A launcher going to 0.2.0 and a game going to 2.0 give "Launcher 0.2.0 and game 2.0"; the game
 * alone gives "Game 2.0". A null version reads as "update".
 */
export function summary({ launcher, game }: Plan): string {
  const parts = [
    launcher && `Launcher ${launcher.to ?? "update"}`,
    game && `${launcher ? "game" : "Game"} ${game.to ?? "update"}`,
  ];
  return parts.filter(Boolean).join(" and ");
}

function linesFor(notes: Notes, { launcher, game }: Plan): string[] {
  if (launcher) {
    const release = releaseOf(notes, launcher.to);
    if (release) return [...release.launcher, ...(release.game?.changes ?? [])];
    // Beta notes stand in only if no release matched and the target itself is a beta; a stable
    // target without notes gets no lines.
    return notes?.beta && launcher.to?.includes("-beta") ? [...notes.beta.launcher, ...notes.beta.game] : [];
  }
  if (!game) return [];
  // A null target matches no release, so it falls through to the beta's game notes, as a version
  // without a listed release does.
  const release = notes?.releases.find((one) => game.to !== null && one.game?.version === game.to);
  return release?.game?.changes ?? notes?.beta?.game ?? [];
}

export const news = (notes: Notes, plan: Plan): string[] =>
  linesFor(notes, plan)
    .slice(0, NEWS_LINES)
    .map((line) => {
      const { tag, headline, runOn } = splitChange(line);
      // One closing mark is dropped before the full stop is added, so "Faster loading!" and
      // "Faster loading" both end as "Faster loading."
      return `${tag ? `${tag}: ` : ""}${(headline + runOn).replace(/[.!?]$/, "")}.`;
    });

export function chip(data: UpdateData, plan: Plan, flow: Flow | null): Chip | null {
  // With 41.6 the label "Updating" becomes "Updating 42%"; without a percentage it becomes
  // "Updating…".
  const busy = (label: string, title: string, percent?: number | null): Chip => ({
    label: `${label}${whole(percent) === null ? "…" : ` ${whole(percent)}%`}`,
    busy: true,
    title,
  });
  const built = data.active?.percent;
  switch (flow?.phase) {
    case "launcher":
      return busy("Updating", "Downloading the new launcher", data.appUpdate.percent);
    case "restart":
      return busy("Restarting", "The launcher restarts to finish its update");
    case "game":
      return busy("Updating game", "Updating the game", built);
    case "other":
      return busy("Updating game", `Updating ${flow.other?.name ?? "the other game"}`, built);
  }
  if (!hasUpdate(plan)) return null;
  // A task without a `within` counts as its own kind. With no active task both are undefined, and
  // the test below fails.
  const { kind, within = kind } = data.active ?? {};
  // An update or build can run without a flow. It makes the chip busy only if no launcher update
  // is planned and the task isn't Play's, which may build on its way to the game.
  if (!plan.launcher && kind !== "play" && (within === "update" || within === "build")) {
    return busy("Updating game", "Updating the game");
  }
  return { label: "Update ready", busy: false, title: summary(plan) };
}

export function card(plan: Plan, lines: readonly string[]): { title: string; detail: string } {
  const how = { auto: " The launcher restarts once.", portable: " Get it from the releases page." };
  const detail = (lines[0] ?? "Fixes and improvements.") + (plan.launcher ? how[plan.launcher.kind] : "");
  return { title: summary(plan), detail };
}

/**
 * Titles are built with the version last, so trimming removes the space left behind when the
 * version is unknown.
 */
const step = (state: Step["state"], title: string, detail = "", percent: number | null = null): Step => ({
  state,
  title: title.trim(),
  detail,
  percent,
});

/** A step that hasn't been taken, or where the update stopped. */
const openStep = (flow: Flow, phase: Flow["phase"], title: string, detail?: string): Step =>
  flow.stoppedIn === phase ? step("stopped", title, "The update stopped here.") : step("", title, detail);

/**
 * Waiting replaces the progress text, but the percentage is still passed on. An empty detail
 * counts as missing and reads "Starting…".
 */
function buildingStep(title: string, { active }: UpdateData, flow: Flow): Step {
  const percent = whole(active?.percent);
  const progress = `${percent === null ? "" : `${percent}% · `}${active?.detail || "Starting…"}`;
  return step("active", title, flow.waiting ? "Waiting for the current task to finish…" : progress, percent);
}

const outcome = (skipped = false): string =>
  skipped ? "It was already up to date." : "Your saves carried over.";

function whenGameFollows({ launcher, resumed, game, laterGame }: Flow): string {
  if (!launcher || resumed) return SAVES_CARRY_OVER;
  const perhaps = "After the restart, if the new launcher brings a newer game.";
  if (game) return `After the restart. ${SAVES_CARRY_OVER}`;
  return laterGame ? `${perhaps} ${SAVES_CARRY_OVER}` : perhaps;
}

/**
 * The game is behind the flow when the phase is "done", or when the flow is at, or stopped in, the
 * other game. `stoppedIn` outranks the phase here.
 */
function gameStep(data: UpdateData, flow: Flow): Step {
  const to = flow.game?.to ? ` to ${flow.game.to}` : "";
  if (flow.phase === "game") return buildingStep(`Updating the game${to}`, data, flow);
  // An update that stopped at the other game has this one behind it.
  if (flow.phase !== "done" && (flow.stoppedIn ?? flow.phase) !== "other") {
    return openStep(flow, "game", `Update the game${to}`, whenGameFollows(flow));
  }
  const title = flow.gameSkipped ? "The game is up to date" : `Updated the game${to}`;
  return step("done", title, outcome(flow.gameSkipped));
}

/**
 * The other game's own state is tested before the phase, so once it is done or skipped it stays so
 * whatever the flow does next.
 */
function otherSteps(data: UpdateData, flow: Flow): Step[] {
  if (!flow.other) return [];
  const { name, state } = flow.other;
  if (state === "skipped") return [step("done", `${name} is up to date`, outcome(true))];
  if (state === "done") return [step("done", `Updated ${name}`, outcome())];
  if (flow.phase === "other") return [buildingStep(`Updating ${name}`, data, flow)];
  return [openStep(flow, "other", `Update ${name}`, `Next, if it needs it. ${SAVES_CARRY_OVER}`)];
}

/**
 * The download is the first step, so a flow that neither is in it nor stopped in it must have
 * passed it.
 */
function downloadStep({ appUpdate }: UpdateData, flow: Flow): Step {
  const to = flow.launcher?.to ?? "";
  const percent = whole(appUpdate.percent);
  if (flow.phase === "launcher") {
    return step(
      "active",
      `Downloading launcher ${to}`,
      percent === null ? "Starting…" : `${percent}%`,
      percent,
    );
  }
  if (flow.stoppedIn === "launcher") return openStep(flow, "launcher", `Download launcher ${to}`);
  return step("done", `Downloaded launcher ${to}`);
}

function restartStep({ game }: UpdateData, flow: Flow): Step {
  if (flow.phase === "restart") {
    const detail = flow.waiting ? "Waiting for the game and any task to finish…" : "Restarting now…";
    return step("active", "Restarting the launcher", detail);
  }
  // `resumed` is tested before `stoppedIn`, so an update that stops after the restart still shows
  // the restart as done.
  return flow.resumed
    ? step("done", "Restarted the launcher", `Now on v${game.launcherVersion || flow.launcher?.to}`)
    : openStep(flow, "restart", "Restart the launcher", "By itself, once the download is done.");
}

export const steps = (data: UpdateData, flow: Flow): Step[] => [
  ...(flow.launcher ? [downloadStep(data, flow), restartStep(data, flow)] : []),
  gameStep(data, flow),
  ...otherSteps(data, flow),
];
