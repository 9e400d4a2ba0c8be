/** Draws only while someone looks: some graphics drivers give out under a steady load. */

/** How long after the player's last action the picture comes to rest, in milliseconds. */
export const IDLE_MS = 15_000;
/** A screen's frames never come quite on time; without this every other due frame would be one late. */
const SLACK_MS = 2;

type Host = {
  now(): number;
  requestFrame(run: (now: number) => void): void;
  /** Frames a second; infinite for every frame of the screen. */
  rate(): number;
  /** Drawing begins again after a rest. */
  resume(now: number): void;
  draw(now: number): void;
};

export type FrameLoop = {
  /** The player did something. */
  wake(): void;
  /** Something changed: it is drawn even in the background, once. */
  redraw(): void;
  setBackground(background: boolean): void;
  end(): void;
};

export function createFrameLoop(host: Host): FrameLoop {
  let running = false;
  let background = false;
  let ended = false;
  let asked = false;
  let changed = false;
  let lastActive = 0;
  let lastDraw = Number.NEGATIVE_INFINITY;

  function ask(): void {
    if (!asked && !ended) host.requestFrame(tick);
    asked = true;
  }

  function tick(now: number): void {
    asked = false;
    if (ended) return;
    if (background || now - lastActive > IDLE_MS) running = false;
    if (running ? now - lastDraw >= 1000 / host.rate() - SLACK_MS : changed) {
      if (!running) host.resume(now);
      changed = false;
      lastDraw = now;
      host.draw(now);
    }
    if (running) ask();
  }

  function wake(): void {
    lastActive = host.now();
    if (running || background) return;
    running = true;
    host.resume(lastActive);
    ask();
  }

  return {
    wake,
    redraw() {
      changed = true;
      wake();
      ask();
    },
    setBackground(on) {
      background = on;
      wake();
    },
    end() {
      ended = true;
    },
  };
}
