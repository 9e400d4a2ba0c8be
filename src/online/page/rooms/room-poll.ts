/** Asks for the room lists only while someone could use them: the room server pays for every request. */

const FASTEST = 30_000;
const SLOWEST = 120_000;

type PollOptions = {
  /** Gives a text that changes when the lists do. */
  load(): Promise<string>;
  paused(): boolean;
};

export function createRoomPoll({ load, paused }: PollOptions) {
  let running = false;
  let planned: ReturnType<typeof setTimeout> | undefined;
  let delay = FASTEST;
  let seen: string | null = null;
  let askedAt = Number.NEGATIVE_INFINITY;
  let asking: Promise<void> | null = null;

  const wanted = (): boolean => running && !paused();

  function ask(): Promise<void> {
    asking ??= Promise.resolve()
      .then(load)
      .catch(() => seen)
      .then((answer) => {
        delay = answer === seen ? Math.min(delay * 2, SLOWEST) : FASTEST;
        seen = answer;
        askedAt = performance.now();
        asking = null;
      });
    return asking;
  }

  function plan(): void {
    clearTimeout(planned);
    planned = wanted() ? setTimeout(tick, delay) : undefined;
  }

  function tick(): void {
    planned = undefined;
    if (wanted()) void ask().then(plan);
  }

  /** Something changed that may mean the lists are wanted again. */
  function wake(): void {
    if (!wanted()) return;
    if (performance.now() - askedAt >= FASTEST) void ask().then(plan);
    else if (planned === undefined) plan();
  }

  return {
    wake,
    start(): void {
      running = true;
      delay = FASTEST;
      wake();
    },
    stop(): void {
      running = false;
      plan();
    },
    /** Asks now, paused or not. */
    async refresh(): Promise<void> {
      await ask();
      delay = FASTEST;
      plan();
    },
  };
}
