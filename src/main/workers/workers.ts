import { Worker } from "node:worker_threads";
import { workerFile } from "../folders.ts";
import type { Operations, Reply } from "./messages.ts";

/** Worker threads. One that ends without an answer fails what it was asked: nothing waits for ever. */

export type WorkerKind = {
  /** Its file's name without `.worker.ts`. */
  name: string;
  /** The sentence for a request that it left unanswered. */
  ended: string;
  /** That sentence for a thread that ended by itself, where it names the exit code. */
  exited?(code: number): string;
  /** Hears of the thread's own failure; its requests then fail with `ended` instead of with that. */
  failed?(error: Error): void;
};

export type Asker<Offered extends Operations> = {
  ask<Name extends keyof Offered & string>(
    operation: Name,
    ...args: Parameters<Offered[Name]>
  ): Promise<Awaited<ReturnType<Offered[Name]>>>;
  /** Ends the thread and fails what it still owes; the next request starts another. */
  end(sentence?: string): void;
};

type Owed = { resolve(result: unknown): void; reject(error: Error): void };
type Thread = { worker: Worker; owed: Map<number, Owed>; end(sentence?: string): void };

const threads = new Set<Thread>();

function startThread({ name, ended, exited, failed }: WorkerKind): Thread {
  // A worker is a plain bundle: what tools and tests start with, to read TypeScript, would only hold it up.
  const worker = new Worker(workerFile(name), { execArgv: [] });
  const owed = new Map<number, Owed>();
  const fail = (error: Error): void => {
    if (!threads.delete(thread)) return;
    for (const { reject } of owed.values()) reject(error);
    owed.clear();
    void worker.terminate();
  };
  const thread: Thread = { worker, owed, end: (sentence = ended) => fail(new Error(sentence)) };
  worker.on("message", (reply: Reply) => {
    const asker = owed.get(reply.id);
    owed.delete(reply.id);
    // An idle worker doesn't keep the launcher from ending.
    if (!owed.size) worker.unref();
    if ("result" in reply) asker?.resolve(reply.result);
    else asker?.reject(Object.assign(new Error(reply.failure.message), reply.failure.notes));
  });
  worker.on("error", (error) => {
    failed?.(error);
    fail(failed ? new Error(ended) : error);
  });
  worker.on("messageerror", fail);
  worker.on("exit", (code) => thread.end(exited?.(code)));
  threads.add(thread);
  return thread;
}

/** A worker that starts with its first request and stays for the next. */
export function keptWorker<Offered extends Operations>(kind: WorkerKind): Asker<Offered> {
  let thread: Thread | undefined;
  let asked = 0;
  return {
    ask: (operation, ...args) =>
      new Promise((resolve, reject) => {
        if (!thread || !threads.has(thread)) thread = startThread(kind);
        const id = ++asked;
        thread.worker.postMessage({ id, operation, args });
        thread.owed.set(id, { resolve: resolve as Owed["resolve"], reject });
        thread.worker.ref();
      }),
    end: (sentence) => thread?.end(sentence),
  };
}

/** A worker for each job: every request has a thread of its own, which ends with the answer. */
export function jobWorker<Offered extends Operations>(kind: WorkerKind): Pick<Asker<Offered>, "ask"> {
  return {
    ask(operation, ...args) {
      const worker = keptWorker<Offered>(kind);
      return worker.ask(operation, ...args).finally(() => worker.end());
    },
  };
}

export function endWorkers(): void {
  for (const thread of threads) thread.end();
}
