/*
 * Follows one set of data through the whole chain: plan decides what there is to get, then
 * summary, news, card, chip and modal put it into words. The fixtures describe a launcher 2.0.0
 * whose notes pin game G2 while G1 is installed, and the tests vary one part at a time. Nothing is
 * downloaded or built, as the flows and tasks are plain objects.
 */
import { expect, test } from "vitest";
import { stateRecord } from "../../../world/page/page-state.ts";
import type { TaskKind } from "../../main/tasks/task-kinds.ts";
import { normalize } from "../changelog/changelog.ts";
import type { AppUpdate } from "./app-update.ts";
import { type ModalContext, modal, modeOf } from "./update-modal-view.ts";
import { type Flow, type Notes, plan, type UpdateData } from "./update-plan.ts";
import { card, chip, news, summary } from "./update-status.ts";

/**
 * The notes of 2.0.0 name game G2, which is how a launcher update can announce a game. Beta's
 * notes stand apart and belong to no version.
 */
const NOTES = {
  ...normalize({
    releases: [
      {
        version: "2.0.0",
        launcher: ["Saves: it works!", "Two. More."],
        game: { version: "G2", changes: ["Three", "Four"] },
      },
    ],
  }),
  beta: { launcher: ["Beta's own"], game: ["Beta's game"], unseen: false },
};

const waiting = (more: Partial<AppUpdate> = {}): AppUpdate => ({
  state: "available",
  kind: "auto",
  version: "2.0.0",
  percent: null,
  message: "",
  ...more,
});
/**
 * Both versions are G1, so a G2 in a plan for a waiting launcher can come from the release notes
 * alone.
 */
const GAME = { installedVersion: "G1", availableVersion: "G1" };
const launcherWaits = (more?: Partial<AppUpdate>) => stateRecord({ appUpdate: waiting(more), game: GAME });
const gameWaits = stateRecord({ game: { ...GAME, availableVersion: "G2", needsUpdate: true } });
const otherGame = { id: "xd", name: "Pokémon XD", needsUpdate: true } as const;
/**
 * The third argument names the larger task that this one is a part of, which the chip's cases
 * depend on.
 */
const task = (kind: TaskKind, percent: number | null = null, within?: TaskKind) => ({
  kind,
  within,
  label: "",
  detail: "battle.c",
  percent,
  startedAt: 0,
});

/**
 * The plan and the mode are worked out from the same data and flow, so a test can't pair a view
 * with a plan that doesn't fit it.
 */
const view = (
  data: UpdateData,
  flow: Flow | null = null,
  context: ModalContext = null,
  notes: Notes = NOTES,
) => modal(modeOf(flow), { data, notes, flow, context, value: plan(data, notes) });

// 2.0.0-beta.4 finds the notes of 2.0.0 once its suffix is cut. 3.0.0 has no notes, so its game is
// unknown and laterGame is true. Without a built game no game is planned at all, and a failed
// check offers no launcher.
test.each([
  ["a launcher that pins a newer game", launcherWaits(), "Launcher 2.0.0 and game G2", false],
  ["its Beta", launcherWaits({ version: "2.0.0-beta.4" }), "Launcher 2.0.0-beta.4 and game G2", false],
  ["a launcher without notes", launcherWaits({ version: "3.0.0" }), "Launcher 3.0.0", true],
  ["a game that isn't built", { ...launcherWaits(), binaryReady: false }, "Launcher 2.0.0", false],
  ["a failed check", launcherWaits({ state: "error" }), "", false],
  ["the game alone", gameWaits, "Game G2", false],
])("the plan for %s", (_, data, words, laterGame) => {
  expect([summary(plan(data, NOTES)), plan(data, NOTES).laterGame]).toEqual([words, laterGame]);
});

test("the news are three headlines of the release, the game or Beta", () => {
  const of = (data: UpdateData) => news(NOTES, plan(data, NOTES));
  // Each entry is cut to its first sentence and ends in a full stop. The launcher's two entries
  // come first, which leaves room for one of the game's two.
  expect(of(launcherWaits())).toEqual(["Saves: It works.", "Two.", "Three."]);
  expect(of(gameWaits)).toEqual(["Three.", "Four."]);
  // No release matches 3.0.0, even without the suffix, so Beta's own notes are used.
  expect(of(launcherWaits({ version: "3.0.0-beta.1" }))).toEqual(["Beta's own.", "Beta's game."]);
  expect(card(plan(launcherWaits(), null), []).detail).toBe(
    "Fixes and improvements. The launcher restarts once.",
  );
});

// A source task within an update counts as updating the game, while playing within an update or
// fetching tools for textures doesn't. After an error the chip offers the update again.
test.each<[UpdateData, Flow | null, string | undefined]>([
  [stateRecord(), { phase: "done" }, undefined],
  [gameWaits, { phase: "error" }, "Update ready"],
  [{ ...gameWaits, active: task("update", 5) }, null, "Updating game…"],
  [{ ...gameWaits, active: task("source", 5, "update") }, null, "Updating game…"],
  [{ ...gameWaits, active: task("play", null, "update") }, null, "Update ready"],
  [{ ...gameWaits, active: task("tools", 5, "textures") }, null, "Update ready"],
  [{ ...gameWaits, active: task("build", 5) }, { phase: "other" }, "Updating game 5%"],
  [launcherWaits({ state: "downloading", percent: 40 }), { phase: "launcher" }, "Updating 40%"],
  [launcherWaits(), { phase: "restart" }, "Restarting…"],
])("the chip, case %#", (data, flow, label) => {
  expect(chip(data, plan(data, NOTES), flow)?.label).toBe(label);
});

test("the offer suits who asks: the chip, Play, a room, a portable launcher", () => {
  const data = { ...launcherWaits(), otherGame };
  expect(view(data)).toMatchObject({
    title: "Update the launcher and game",
    rows: [
      { from: "v1.0.0", to: "v2.0.0" },
      { detail: "Updated after the restart. Your saves carry over.", to: "G2" },
    ],
    both: { label: "Also update Pokémon XD" },
  });
  expect(view(gameWaits, null, "play")).toMatchObject({
    title: "A game update is ready",
    secondary: { label: "Play G1", action: "play" },
    primary: { action: "update-play" },
  });
  // A new launcher has to restart, so the button stays a plain update even when Play was pressed.
  expect(view(data, null, "play")).toMatchObject({ both: null, primary: { action: "update" } });
  expect(view(data, null, { title: "Update to join", warn: "Hurry" })).toMatchObject({
    eyebrow: "UPDATE TO BATTLE",
    title: "Update to join",
    warn: "Hurry",
    news: [],
    auto: null,
    secondary: { action: "close" },
  });
  // The other game is in the data, yet its box is missing because a portable launcher can't start
  // the update from here.
  const portable = { ...launcherWaits({ kind: "portable" }), otherGame };
  expect(view(portable)).toMatchObject({ both: null, primary: { action: "releases" } });
});

test("the steps tell where the update stands, and never that a failed one is done", () => {
  // Two different percentages show which one a step reads: the launcher's download 40, the running
  // build 7.
  const data = { ...launcherWaits({ state: "downloading", percent: 40 }), active: task("build", 7) };
  const told = (more: Partial<Flow>) => {
    const flow: Flow = {
      phase: "launcher",
      launcher: { from: "0.9.0", to: "1.0.0" },
      game: { to: "G2" },
      ...more,
    };
    const { eyebrow, steps } = view(data, flow);
    // An empty state before the first bar is a step that hasn't begun.
    return [eyebrow, ...steps!.map(({ state, title, detail }) => `${state}|${title}|${detail}`)];
  };
  expect(told({})).toEqual([
    "UPDATING · STEP 1 OF 3",
    "active|Downloading launcher 1.0.0|40%",
    "|Restart the launcher|By itself, once the download is done.",
    "|Update the game to G2|After the restart. Your saves carry over.",
  ]);
  // The other game adds a fourth step, and a skipped game counts as done but says that it was
  // already up to date.
  expect(told({ phase: "other", resumed: true, gameSkipped: true, other: otherGame })).toEqual([
    "UPDATING · STEP 4 OF 4",
    "done|Downloaded launcher 1.0.0|",
    "done|Restarted the launcher|Now on v1.0.0",
    "done|The game is up to date|It was already up to date.",
    "active|Updating Pokémon XD|7% · battle.c",
  ]);
  // Index 0 is the eyebrow, so this is the first step. It goes back from "Downloading" to
  // "Download", as it never finished.
  expect(told({ phase: "error", stoppedIn: "launcher" })[1]).toBe(
    "stopped|Download launcher 1.0.0|The update stopped here.",
  );
});
