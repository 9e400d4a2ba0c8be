/*
 * Runs the room poll on fake time, with a scripted list of answers in place of the server. The
 * second of each request is noted, so a test compares a whole schedule with what pausing, waking,
 * refreshing and stopping should make of it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRoomPoll } from "./room-poll.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

function polled(answers: (string | null)[]) {
  const world = { paused: false, asked: [] as number[] };
  // `push` gives the new length, so the first request takes answer 0. A null and a missing answer
  // both count as a failed request.
  const load = async () =>
    answers[world.asked.push(performance.now() / 1000) - 1] ?? Promise.reject(new Error("down"));
  return { world, poll: createRoomPoll({ load, paused: () => world.paused }) };
}

test("slows while nothing changes or nobody answers, and hurries once something does", async () => {
  const { world, poll } = polled(["a", "a", null, "a", "b", "b"]);
  poll.start();
  await pass(360);
  // The waits are 30, 60, 120 and 120 seconds, then 30 again because "b" arrives at 330.
  expect(world.asked).toEqual([0, 30, 90, 210, 330, 360]);
  poll.stop();
  await pass(1000);
  expect(world.asked).toHaveLength(6);
});

test("a pause asks only on Refresh, and a wake only for an old list", async () => {
  const { world, poll } = polled(["a", "b", "c", "d"]);
  poll.start();
  world.paused = true;
  await pass(100);
  await Promise.all([poll.refresh(), poll.refresh()]);
  await pass(10);
  world.paused = false;
  poll.wake();
  await pass(30);
  world.paused = true;
  await pass(100);
  // The computer's clock was set back meanwhile.
  vi.setSystemTime(0);
  world.paused = false;
  poll.wake();
  await pass(0);
  // Both refreshes at 100 share one request. The wake at 110 finds a list 10 seconds old and plans
  // the next for 140.
  expect(world.asked).toEqual([0, 100, 140, 240]);
});
