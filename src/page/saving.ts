/**
 * Saves a record that the page edits. Saves are numbered, so that the answer to an older one never undoes a
 * newer change, and what still waits, or failed before, is sent when the page hides or closes.
 */

type Options<Answer> = {
  /** Sends the record as it stands now. */
  send(): Promise<Answer>;
  /** The answer to the newest change; any other is dropped. */
  saved?(answer: Answer): void;
  /** The newest change could not be saved. */
  failed(error: unknown): void;
  /** Milliseconds to wait for more changes; without it each is sent at once. */
  delay?: number;
};

export type Saver = {
  /** Grows with every change. */
  changes(): number;
  /** The record has changed. */
  changed(): void;
  /** Sends what waits, or what failed before; true once all is saved. */
  flush(): Promise<boolean>;
  /** A change waits or is on its way: the page's copy is newer than any that the main process tells of. */
  ahead(): boolean;
  /** As `ahead`, and also after a save that failed. */
  unsaved(): boolean;
};

export function saver<Answer>({ send, saved, failed, delay }: Options<Answer>): Saver {
  const newest = { change: 0, sent: 0, answered: 0, saved: 0 };
  let timer: ReturnType<typeof setTimeout> | undefined;
  let underWay = Promise.resolve();

  async function sendNow(): Promise<void> {
    clearTimeout(timer);
    const change = newest.change;
    newest.sent = change;
    const isNewest = (): boolean => {
      newest.answered = Math.max(newest.answered, change);
      return change === newest.change;
    };
    try {
      const answer = await send();
      newest.saved = Math.max(newest.saved, change);
      if (isNewest()) saved?.(answer);
    } catch (error) {
      if (isNewest()) failed(error);
    }
  }

  function sendWaiting(): void {
    if (newest.sent < newest.change) underWay = sendNow();
  }

  const ahead = (): boolean => newest.answered < newest.change;
  const unsaved = (): boolean => newest.saved < newest.change;

  async function flush(): Promise<boolean> {
    if (unsaved() && !ahead()) newest.change++;
    while (ahead()) {
      sendWaiting();
      await underWay;
    }
    return !unsaved();
  }

  addEventListener("pagehide", flush);
  addEventListener("visibilitychange", flush);

  return {
    changes: () => newest.change,
    changed() {
      newest.change++;
      clearTimeout(timer);
      if (delay) timer = setTimeout(sendWaiting, delay);
      else sendWaiting();
    },
    flush,
    ahead,
    unsaved,
  };
}
