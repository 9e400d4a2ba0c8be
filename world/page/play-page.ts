import { afterAll, afterEach, beforeAll, expect } from "vitest";
import type { StateRecord, TaskRecord } from "../../src/main/state-record.ts";
import { stateRecord } from "./page-state.ts";
import { type PageWindow, pageWindows } from "./page-window.ts";

/** The Play page in a window of its own, for one test file: each test shows it in the state it is about. */

type Parts = NonNullable<Parameters<typeof stateRecord>[0]>;
type Windows = Awaited<ReturnType<typeof pageWindows>>;
type Options = Omit<NonNullable<Parameters<Windows["open"]>[0]>, "record">;

/** Someone who starts the launcher for the first time. */
export const newcomer: Parts = {
  repoReady: false,
  romReady: false,
  binaryReady: false,
  hdVisualsReady: false,
  texturesInstalled: false,
  tools: { ready: false, mode: "missing" },
  config: { rom: "", completedSetup: false },
};

export const building: TaskRecord = {
  kind: "build",
  label: "Build Pokémon Colosseum",
  detail: "Compiling",
  percent: 42,
  startedAt: Date.now(),
  canStop: true,
};

/** A request that is only answered when the test says so. */
export function held() {
  let answer = () => {};
  const waiting = new Promise<void>((resolve) => {
    answer = resolve;
  });
  return { answer, request: () => waiting };
}

export function playPage(drawing: Parameters<typeof pageWindows>[0] = {}) {
  let windows: Windows;
  let open: PageWindow | null = null;
  const shown = () => {
    if (!open) throw new Error("Show the page first.");
    return open;
  };
  const close = () => {
    if (!open) return;
    expect(open.faults).toEqual([]);
    open.release();
    open = null;
  };
  beforeAll(async () => {
    windows = await pageWindows(drawing);
  });
  afterEach(close);
  afterAll(() => windows.close());

  const launcher = {
    /** What the launcher has, as its main process would tell it. */
    record: stateRecord(),
    async show(parts: Parts = {}, { answers, ...options }: Options = {}) {
      close();
      launcher.record = stateRecord(parts);
      const noLogos = () => ({ colosseum: null, xd: null });
      open = await windows.open({
        ...options,
        answers: { state: () => launcher.record, "game-logos": noLogos, ...answers },
      });
      return open.page;
    },
    push: (...event: Parameters<PageWindow["push"]>) => shown().push(...event),
    /** Has the page ask for the record again. */
    renew: () => shown().push("settings-changed", undefined),
    startTask(task: TaskRecord) {
      launcher.record = { ...launcher.record, active: task };
      return shown().push("activity", task);
    },
    change(parts: Partial<StateRecord>) {
      launcher.record = { ...launcher.record, ...parts };
      return launcher.record;
    },
    requests: () => shown().requests,
    asked: () => shown().requests.map(({ channel }) => channel),
    text: (id: string) => shown().page.locator(`#${id}`).innerText(),
    button: () => shown().page.locator("#play-button"),
    buttonWords: () => shown().page.locator("#play-button .label").innerText(),
  };
  return launcher;
}
