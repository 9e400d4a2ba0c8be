/** Runs jobs one at a time, in the order asked, whether or not the one before failed. */
export class Queue {
  private last: Promise<unknown> = Promise.resolve();
  private jobs = 0;

  /** Settles when the jobs asked so far have ended; null when there is none. */
  get busy(): Promise<unknown> | null {
    return this.jobs ? this.last : null;
  }

  run<T>(job: () => T | Promise<T>): Promise<T> {
    this.jobs++;
    const turn = this.last.then(job).finally(() => this.jobs--);
    this.last = turn.catch(() => {});
    return turn;
  }
}
