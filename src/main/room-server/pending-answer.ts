import { REPLY_WAIT } from "./socket.ts";

export type PendingAnswer<T> = {
  answer: Promise<T>;
  resolve(value: T): void;
  reject(error: Error): void;
};

/** A room's answer that is waited for. The first to settle it counts; `silence` is the sentence for none. */
export function pendingAnswer<T>(silence: string, wait = REPLY_WAIT): PendingAnswer<T> {
  let settle!: Omit<PendingAnswer<T>, "answer">;
  const answer = new Promise<T>((resolve, reject) => {
    settle = { resolve, reject };
  });
  const late = setTimeout(() => settle.reject(new Error(silence)), wait);
  const stop = (): void => clearTimeout(late);
  // Also keeps a failure that nobody waits for any more from counting as unhandled.
  answer.then(stop, stop);
  return { answer, ...settle };
}
