/*
 * Turns a plan and the flow of a running update into the words, rows, steps and buttons of one
 * dialog, without changing any state. A flow that has begun gives the progress, done or stopped
 * view; otherwise the general offer is built first and then reshaped for Play or for a room. The
 * views lay their own fields over a shared blank one, and buttons carry action names for the
 * caller to carry out.
 */
import type { Flow, Notes, Plan, UpdateData } from "./update-plan.ts";
import { news, SAVES_CARRY_OVER, type Step, steps } from "./update-status.ts";

/** What the update dialog says: the offer, and then how the update goes. */

export type ModalMode = "offer" | "progress" | "done" | "error";

/** The Online page's words for an update that would let the player into a room. */
export type OnlineWords = { eyebrow?: string; title?: string; lead?: string; warn?: string | null };
/**
 * "play" is the question before a game starts, an object carries a room's words, and null is the
 * plain offer.
 */
export type ModalContext = "play" | OnlineWords | null;

export type ModalAction =
  | "later"
  | "close"
  | "hide"
  | "log"
  | "changelog"
  | "releases"
  | "update"
  | "update-play"
  | "play"
  | "play-now";

type Button = { label: string; action: ModalAction };
export type Row = { kind: "launcher" | "game"; title: string; detail: string; from: string; to: string };

/**
 * The steps are null in an offer and a list once a flow is shown; the rows are filled in offers
 * and stay empty afterwards.
 */
export type ModalView = {
  eyebrow: string;
  title: string;
  lead: string;
  rows: Row[];
  steps: Step[] | null;
  news: string[];
  note: string | null;
  warn: string | null;
  /** The boxes for updating automatically, and for the other game too. */
  auto: { label: string } | null;
  both: { label: string } | null;
  secondary: Button | null;
  primary: Button;
};

type Inputs = { data: UpdateData; notes: Notes; value: Plan; flow: Flow | null; context: ModalContext };

/**
 * Spread first in a view, so that the fields after it win. Its arrays are shared by the views that
 * don't replace them, so a caller must not change them in place.
 */
const PLAIN = { rows: [], steps: null, news: [], note: null, warn: null, auto: null, both: null };

/**
 * With no launcher in the plan both this and restarts are false, so neither is the opposite of the
 * other.
 */
const isPortable = ({ launcher }: Plan): boolean => launcher?.kind === "portable";
const restarts = ({ launcher }: Plan): boolean => launcher?.kind === "auto";

function rowsOf(plan: Plan): Row[] {
  const { launcher, game } = plan;
  const rows: Row[] = [];
  if (launcher) {
    const detail = restarts(plan) ? "Restarts once, by itself" : "Download it from the releases page";
    // An unknown version shows as "v?", so a null never reaches the text.
    const [from, to] = [`v${launcher.from ?? "?"}`, `v${launcher.to ?? "?"}`];
    rows.push({ kind: "launcher", title: "Launcher", detail, from, to });
  }
  if (game) {
    // The restart is mentioned just for a launcher that updates itself, as the game then has to
    // wait for the new launcher.
    const detail = `${restarts(plan) ? "Updated after the restart. " : ""}${SAVES_CARRY_OVER}`;
    rows.push({ kind: "game", title: "Game", detail, from: game.from ?? "?", to: game.to ?? "?" });
  }
  return rows;
}

/**
 * A launcher whose new version is unknown gives "Launcher update is out."
 */
function offerWords({ launcher, game }: Plan): Pick<ModalView, "title" | "lead"> {
  if (!launcher) return { title: "Update the game", lead: SAVES_CARRY_OVER };
  return game
    ? { title: "Update the launcher and game", lead: `One update brings both. ${SAVES_CARRY_OVER}` }
    : { title: "Update the launcher", lead: `Launcher ${launcher.to ?? "update"} is out.` };
}

/**
 * The portable case comes first because its player has to download by hand, whether or not the
 * plan also holds a game.
 */
function offerNote(plan: Plan, { appUpdate }: UpdateData): string {
  if (isPortable(plan)) {
    const how = appUpdate.obstacle
      ? `${appUpdate.obstacle}. Download the new one from the releases page.`
      : "A portable launcher updates by downloading the new one from the releases page.";
    return `${how} The new launcher then updates the game.`;
  }
  if (!plan.launcher) return "The launcher updates the game by itself. It takes a few minutes.";
  // A game the new launcher may bring counts here too, though the plan can't name its version and
  // rowsOf shows no row for it.
  return plan.game || plan.laterGame
    ? "The launcher downloads, restarts and updates the game by itself. There's nothing to press in between."
    : "The launcher downloads and restarts by itself. There's nothing to press in between.";
}

/**
 * The box for the other game needs another game in the data and a launcher that isn't portable,
 * since a portable one leads to the releases page and starts no update here.
 */
function offer({ data, notes, value: plan }: Inputs): ModalView {
  return {
    ...PLAIN,
    ...offerWords(plan),
    eyebrow: "UPDATE READY",
    rows: rowsOf(plan),
    news: news(notes, plan),
    note: offerNote(plan, data),
    auto: { label: "Update automatically from now on" },
    both: data.otherGame && !isPortable(plan) ? { label: `Also update ${data.otherGame.name}` } : null,
    secondary: { label: "Later", action: "later" },
    primary: isPortable(plan)
      ? { label: "Open releases page", action: "releases" }
      : { label: "Update now", action: "update" },
  };
}

/**
 * Starts from the offer, so its rows and news stay. A plan with a launcher also keeps the offer's
 * main button; a game alone can be updated and then played in one go. With G1 installed, the other
 * button reads "Play G1".
 */
function beforePlay(offered: ModalView, { data, value: plan }: Inputs): ModalView {
  return {
    ...offered,
    eyebrow: "BEFORE YOU PLAY",
    title: plan.launcher ? "An update is ready" : "A game update is ready",
    lead: "Update first, or play the version you have.",
    auto: { label: "Always update before playing" },
    both: null,
    note: restarts(plan) ? "The launcher restarts once. Press Play when it's done." : offered.note,
    secondary: { label: `Play ${data.game.installedVersion ?? "now"}`, action: "play" },
    primary: plan.launcher ? offered.primary : { label: "Update and play", action: "update-play" },
  };
}

/**
 * Starts from the blank view, not from the offer, so the news and both boxes are gone and just the
 * named fields carry over. An empty string in the room's words falls back like a missing one.
 */
const forRoom = (offered: ModalView, plan: Plan, words: OnlineWords): ModalView => ({
  ...PLAIN,
  eyebrow: words.eyebrow || "UPDATE TO BATTLE",
  title: words.title || offered.title,
  lead: words.lead || offered.lead,
  rows: offered.rows,
  note: isPortable(plan) ? offered.note : null,
  warn: words.warn || null,
  secondary: { label: "Not now", action: "close" },
  primary: offered.primary,
});

/**
 * The other game and a resumed flow are tested first: such a flow can still hold the launcher that
 * was installed before the restart, and would otherwise be titled as a launcher update.
 */
function progressTitle({ game }: UpdateData, flow: Flow): string {
  if (flow.phase === "other") return `Updating ${flow.other?.name ?? "the other game"}`;
  if (flow.phase === "game" && flow.resumed) {
    return `Launcher ${game.launcherVersion || flow.launcher?.to} is installed. Finishing the game.`;
  }
  if (!flow.launcher) return "Updating the game";
  return flow.game || flow.laterGame ? "Updating the launcher and game" : "Updating the launcher";
}

/**
 * The game and the other game share one lead. Done and error never get here, as modal sends them
 * to views of their own.
 */
function progressLead({ phase, waiting }: Flow): string {
  if (phase === "launcher") {
    return "You can keep using the launcher. It restarts by itself once the download is done.";
  }
  if (phase !== "restart") return "Play comes back as soon as the game is ready.";
  return waiting
    ? "The launcher restarts as soon as the game and any task have finished."
    : "The launcher closes and opens again in a moment.";
}

function progress(data: UpdateData, flow: Flow): ModalView {
  const all = steps(data, flow);
  // With no active step findIndex gives -1 and the place is 0, which drops the count from the
  // eyebrow. The first of three active steps gives "STEP 1 OF 3", and a single step is never
  // counted.
  const place = all.findIndex(({ state }) => state === "active") + 1;
  // The build log is offered in these two phases, not while the launcher downloads or restarts.
  const builds = flow.phase === "game" || flow.phase === "other";
  return {
    ...PLAIN,
    eyebrow: all.length > 1 && place ? `UPDATING · STEP ${place} OF ${all.length}` : "UPDATING",
    title: progressTitle(data, flow),
    lead: progressLead(flow),
    steps: all,
    secondary: builds ? { label: "View build log", action: "log" } : null,
    primary: { label: "Hide", action: "hide" },
  };
}

const done = (data: UpdateData, flow: Flow): ModalView => ({
  ...PLAIN,
  eyebrow: "UP TO DATE",
  title: "You're up to date",
  lead: `Launcher v${data.game.launcherVersion || "?"} and game ${data.game.installedVersion ?? "?"}.`,
  steps: steps(data, flow),
  secondary: { label: "What's new", action: "changelog" },
  primary: { label: "Play", action: "play-now" },
});

/**
 * The steps stay visible to show where the update ended, and trying again sends the same action as
 * the offer's "Update now".
 */
const stopped = (data: UpdateData, flow: Flow): ModalView => ({
  ...PLAIN,
  eyebrow: "UPDATE STOPPED",
  title: "The update didn't finish",
  lead: flow.error || "Something went wrong.",
  steps: steps(data, flow),
  note: "Nothing is lost: your game and saves are as they were. The activity log says more.",
  secondary: { label: "Close", action: "close" },
  primary: { label: "Try again", action: "update" },
});

/**
 * The two final phases share their names with modes, so they pass straight through; the phases
 * before them count as progress.
 */
export function modeOf(flow: Flow | null): ModalMode {
  if (!flow) return "offer";
  return flow.phase === "done" || flow.phase === "error" ? flow.phase : "progress";
}

export function modal(mode: ModalMode, inputs: Inputs): ModalView {
  const { data, flow, context, value } = inputs;
  // A mode other than "offer" without a flow falls through to the offer, as there would be no
  // steps to tell.
  if (mode !== "offer" && flow) return { progress, done, error: stopped }[mode](data, flow);
  const offered = offer(inputs);
  if (context === "play") return beforePlay(offered, inputs);
  return context ? forRoom(offered, value, context) : offered;
}
