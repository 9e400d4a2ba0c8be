import { parentPort } from "node:worker_threads";
import { asError } from "../tasks/task-error.ts";
import type { Failure, Operations, Question, Reply } from "./messages.ts";

/** The worker's side. Every `….worker.ts` is bundled by itself and must not reach `electron`. */

const handedOver = new WeakMap<object, ArrayBuffer[]>();

/** Has a result's buffers moved to the asker instead of copied; the worker can't use them afterwards. */
export function handOver<Result extends object>(result: Result, buffers: ArrayBuffer[]): Result {
  handedOver.set(result, buffers);
  return result;
}

function failureOf(thrown: unknown): Failure {
  const error = asError(thrown);
  const plain = Object.entries(error).filter(([, value]) => Object(value) !== value);
  return { message: error.message, notes: Object.fromEntries(plain) };
}

/** Answers with these operations; export `typeof` them for the asker. */
export function answerWith(operations: Operations): void {
  const reply = (message: Reply, buffers?: ArrayBuffer[]) => parentPort?.postMessage(message, buffers);
  parentPort?.on("message", async ({ id, operation, args }: Question) => {
    try {
      const result = await operations[operation]!(...(args as never[]));
      reply({ id, result }, handedOver.get(result as object));
    } catch (thrown) {
      reply({ id, failure: failureOf(thrown) });
    }
  });
}
