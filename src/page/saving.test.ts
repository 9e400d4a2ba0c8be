/*
 * Drives `saver` through sends that each test settles by hand, so answers can come late, out of
 * order or as errors. A bare `EventTarget` stands in for the window and fake timers for the clock,
 * so closing the page and waiting out a delay need no browser or real time.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { saver } from "./saving.ts";

let window: EventTarget;
beforeEach(() => {
  window = new EventTarget();
  // `saver` adds its listeners when it is made, so this stub must be in place before a test calls
  // `make`.
  vi.stubGlobal("addEventListener", window.addEventListener.bind(window));
  vi.useFakeTimers();
});
afterEach(() => void vi.useRealTimers());

function make(delay?: number) {
  const sends: { resolve(answer: string): void; reject(error: Error): void }[] = [];
  const [saved, failed] = [vi.fn(), vi.fn()];
  // The executor runs at once, so `sends` has its entry as soon as the saver sends.
  const send = () => new Promise<string>((resolve, reject) => sends.push({ resolve, reject }));
  return { sends, saved, failed, saving: saver({ send, saved, failed, delay }) };
}

test("only the answer to the newest change is taken", async () => {
  const { sends, saved, saving } = make();
  saving.changed();
  saving.changed();
  sends[0]!.resolve("older");
  await vi.runAllTimersAsync();
  expect([saved.mock.calls, saving.ahead()]).toEqual([[], true]);
  sends[1]!.resolve("newer");
  await vi.runAllTimersAsync();
  expect([saved.mock.calls, saving.ahead()]).toEqual([[["newer"]], false]);
});

test("changes wait for each other, but not past the page's closing", () => {
  const { sends, saving } = make(300);
  saving.changed();
  vi.advanceTimersByTime(200);
  saving.changed();
  vi.advanceTimersByTime(200);
  // 400 ms have passed, but only 200 since the second change restarted the 300 ms wait.
  expect(sends).toHaveLength(0);
  window.dispatchEvent(new Event("pagehide"));
  expect(sends).toHaveLength(1);
  vi.runAllTimers();
  expect(sends).toHaveLength(1);
});

test("a failed save stays unsaved until a flush gets it through", async () => {
  const { sends, failed, saving } = make(300);
  saving.changed();
  const first = saving.flush();
  sends[0]!.reject(new Error("The drive is full."));
  expect([await first, saving.unsaved(), failed.mock.calls.length]).toEqual([false, true, 1]);
  // Nothing has changed since, so this flush gives the failed change a new number, 2, to send it
  // again.
  const second = saving.flush();
  sends[1]!.resolve("kept");
  expect([await second, saving.unsaved()]).toEqual([true, false]);
});

test("a save that failed is tried again when the page closes", async () => {
  const { sends, saving } = make();
  saving.changed();
  sends[0]!.reject(new Error("The drive is full."));
  await vi.runAllTimersAsync();
  window.dispatchEvent(new Event("pagehide"));
  expect(sends).toHaveLength(2);
});
