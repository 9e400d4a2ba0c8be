/*
 * Runs the frame loop against a simulated screen, with no real time passing. Each simulated frame
 * moves the clock on and runs the callbacks asked for before it, while counters record draws and
 * resumptions. The tests share no state, as each makes its own screen.
 */
import { expect, test } from "vitest";
import { createFrameLoop, IDLE_MS } from "./frame-loop.ts";

/** A screen of 60 frames a second, under a loop of 30. */
function screen() {
  let now = 0;
  let asked: ((now: number) => void)[] = [];
  const seen = { drawn: 0, resumed: 0 };
  const loop = createFrameLoop({
    now: () => now,
    requestFrame: (run) => asked.push(run),
    rate: () => 30,
    resume: () => seen.resumed++,
    draw: () => seen.drawn++,
  });
  function drawnIn(time: number): number {
    seen.drawn = 0;
    for (let frame = 0; frame < (time * 60) / 1000; frame++) {
      now += 1000 / 60;
      // The list is swapped first, because a callback may ask for the next frame while it runs.
      const due = asked;
      asked = [];
      for (const run of due) run(now);
    }
    return seen.drawn;
  }
  return { loop, seen, drawnIn, waiting: () => asked.length };
}

test("it draws at its rate, rests a while after the player's last action, and goes on from there", () => {
  const { loop, seen, drawnIn, waiting } = screen();
  loop.wake();
  loop.redraw();
  expect(drawnIn(1000)).toBe(30);
  // This brings the clock to 15,100 ms, just past `IDLE_MS` since the wake at 0.
  drawnIn(IDLE_MS - 900);
  expect([drawnIn(1000), waiting(), seen.resumed]).toEqual([0, 0, 1]);
  loop.wake();
  expect([drawnIn(1000), seen.resumed]).toEqual([30, 2]);
});

test("in the background only a change is drawn, once; after its end nothing is", () => {
  const { loop, drawnIn, waiting } = screen();
  loop.wake();
  loop.setBackground(true);
  expect(drawnIn(1000)).toBe(0);
  loop.redraw();
  loop.redraw();
  expect([drawnIn(1000), waiting()]).toEqual([1, 0]);
  loop.setBackground(false);
  expect(drawnIn(1000)).toBe(30);
  loop.redraw();
  // The frame already asked for still runs, but its tick returns without drawing or asking again.
  loop.end();
  expect([drawnIn(1000), waiting()]).toEqual([0, 0]);
});
