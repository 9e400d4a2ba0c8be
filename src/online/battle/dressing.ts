import type { BattleStart } from "./battle-start.ts";

/** The players' heroes in their own colours, made while a game of a battle is about to start. */

/** The game's look lines, and the folders of the repainted HD images. */
export type Looks = { lines: readonly string[]; folders: readonly string[] };
export type Dress = (start: BattleStart) => Promise<Looks | null | undefined>;

/** After this the game starts with its usual trainers. */
export const DRESS_WAIT = 20_000;
const NONE: Looks = { lines: [], folders: [] };

/** Keeps the looks of one start at a time. */
export function createDressing(dress: Dress | undefined) {
  let current: { start: BattleStart; looks: Looks; ready: Promise<void> } | null = null;

  return {
    /** Begins to make the looks, unless that has begun; settles once they are made or the wait is over. */
    async dress(start: BattleStart): Promise<void> {
      if (!dress) return;
      if (current?.start === start) return current.ready;
      const { promise: ready, done } = waitAtMost(DRESS_WAIT);
      const made = { start, looks: NONE, ready };
      current = made;
      void (async () => {
        made.looks = (await dress(start)) ?? NONE;
      })().then(done, done);
      return ready;
    },
    looksOf: (start: BattleStart | null): Looks => (current?.start === start ? current.looks : NONE),
  };
}

function waitAtMost(wait: number) {
  let done = (): void => {};
  const promise = new Promise<void>((resolve) => {
    const late = setTimeout(resolve, wait).unref();
    done = () => {
      clearTimeout(late);
      resolve();
    };
  });
  return { promise, done };
}
