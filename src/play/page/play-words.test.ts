/*
 * Checks the words of the Play button, its menu and the headline, and which setup step is due, on
 * plain records without a page. Each case hands stateRecord just the parts that differ from its
 * defaults, so an empty object is a game that is ready to play. The button cases put one record
 * through readyButton, playMenu and readyHeadline together, which shows at once when one of them
 * changes and the others don't.
 */
import { describe, expect, it } from "vitest";
import { stateRecord } from "../../../world/page/page-state.ts";
import type { TaskRecord } from "../../main/state-record.ts";
import type { TaskKind } from "../../main/tasks/task-kinds.ts";
import { otherWays, playMenu, readyButton, readyHeadline } from "./play-words.ts";
import { requiredStep, stepToShow } from "./setup-words.ts";

type Parts = Parameters<typeof stateRecord>[0];

/**
 * The wording looks at the kind, and at `within` where a case adds it; the other fields just
 * complete the type.
 */
const task = (kind: TaskKind): TaskRecord => ({
  kind,
  label: "",
  detail: "",
  percent: null,
  startedAt: 0,
  canStop: true,
});
const waiting = { needsUpdate: true, availableVersion: "2026.12.1" };
const noTools = { ready: false, mode: "missing" } as const;
/**
 * Both have to be false: once the files and a disc are there, either one alone makes requiredStep
 * return 0.
 */
const newcomer = { binaryReady: false, config: { completedSetup: false } };

describe("the Play button", () => {
  // The columns are the name, the record's parts, the button, the menu's other entries in their
  // order, and the headline. Finish HD setup has an empty symbol, so its expected text begins with
  // the space that joins symbol and words.
  it.each<[string, Parts, string, string[], string]>([
    ["a game that is ready", {}, "▶ Play", [], "Ready when you are."],
    [
      "an update, installed automatically",
      { game: waiting },
      "↻ Update & play",
      ["Update only", "Play now"],
      "Game update 2026.12.1 is ready. Your saves carry over.",
    ],
    [
      "an update the player decides on",
      { game: waiting, settings: { autoUpdate: false } },
      "▶ Play",
      ["Update & play", "Update only"],
      "Game update 2026.12.1 is ready. Your saves carry over.",
    ],
    [
      "a version that isn't built",
      { binaryReady: false, game: waiting },
      "▶ Prepare & play",
      ["Prepare only"],
      "This version of the game is not set up yet. Prepare & play gets it ready and starts it, or ▾ Prepare only gets it ready for later.",
    ],
    [
      "HD textures still to download",
      { hdVisualsReady: false },
      " Finish HD setup",
      ["Play now"],
      "Set up HD visuals to finish setup. ▾ Play now starts the game without them.",
    ],
  ])("speaks for %s", (_name, parts, button, others, line) => {
    const record = stateRecord(parts);
    const { symbol, words } = readyButton(record, false);
    expect(`${symbol} ${words}`).toBe(button);
    expect(otherWays(playMenu(record))).toEqual(others);
    // readyButton and playMenu each work out these words for themselves, so only this comparison
    // ties them together.
    expect(playMenu(record).normal.label).toBe(words);
    expect(readyHeadline(record).line).toBe(line);
  });

  it("leads to the disc file while that is away, and says that the game runs", () => {
    const romError = "Your disc file isn't there any more.";
    // An update waits as well, yet the disc error comes first in both functions.
    const away = stateRecord({ romReady: false, romError, game: waiting });
    expect(readyButton(away, false).words).toBe("Choose disc image");
    expect(readyHeadline(away).line).toBe(romError);
    expect(readyHeadline({ ...away, active: task("play") }).line).toBe("Game running");
  });

  it("promises no update while that is being built, and says nothing new when a play begins", () => {
    const lineOf = (parts: Parts) => readyHeadline(stateRecord(parts)).line;
    // The task downloads textures, but `within` outranks its kind. With an update due, the line
    // then drops the version it would otherwise announce.
    expect(lineOf({ game: waiting, active: { ...task("textures"), within: "update" } })).toBe(
      "Your saves carry over.",
    );
    expect(lineOf({ active: task("build") })).toBe("Your saves carry over.");
    expect(lineOf({ active: task("update") })).toBe("Ready when you are.");
  });

  it("names what Play now puts off", () => {
    // Updates are automatic by default, so normal takes in both jobs and Play now puts off both.
    const both = stateRecord({ game: waiting, hdVisualsReady: false });
    expect(playMenu(both).playNow?.detail).toBe("Update and HD visuals later");
    expect(playMenu(both).normal.detail).toBe("Update to 2026.12.1 and set up HD, then start");
  });
});

describe("the setup step", () => {
  // A finished setup stays at 0 without a built game, but missing files bring back step 1, and a
  // missing disc without a romError step 2. With a romError the finished game stays at 0, while a
  // newcomer still gets step 2.
  it.each<[number, Parts]>([
    [0, {}],
    [0, { binaryReady: false }],
    [1, { ...newcomer, repoReady: false }],
    [1, { ...newcomer, tools: noTools }],
    [1, { repoReady: false }],
    [2, { romReady: false }],
    [0, { romReady: false, romError: "It isn't there any more." }],
    [2, { ...newcomer, romReady: false, romError: "It is another game's." }],
    [3, newcomer],
    // A Mac that is still being looked at.
    [3, { ...newcomer, tools: { ...noTools, checked: false, privateInstalled: true } }],
    [1, { ...newcomer, tools: { ...noTools, checked: false, privateInstalled: false } }],
  ])("is %i", (step, parts) => {
    expect(requiredStep(stateRecord(parts))).toBe(step);
  });

  // The first number is the step on show, the second the one due. With 3 shown and 2 due the page
  // falls back to 2; both 0 and null count as no step shown, so the due one is taken.
  it("stays where the player went back to, until an earlier one is due or none", () => {
    expect(stepToShow(2, 3)).toBe(2);
    expect(stepToShow(3, 2)).toBe(2);
    expect(stepToShow(0, 3)).toBe(3);
    expect(stepToShow(null, 3)).toBe(3);
    expect(stepToShow(2, 0)).toBe(0);
  });
});
