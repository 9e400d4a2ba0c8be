import { threadId } from "node:worker_threads";
import { refused } from "../src/main/tasks/task-error.ts";
import { answerWith, handOver } from "../src/main/workers/answer.ts";

/** A worker that answers, fails and ends in every way that one can. */
const operations = {
  thread: () => threadId,
  after: (ms: number) => new Promise<number>((done) => setTimeout(done, ms, ms)),
  bytes(count: number) {
    const bytes = new Uint8Array(count).fill(7);
    return handOver({ bytes }, [bytes.buffer]);
  },
  refuse(): never {
    throw refused("Choose another file.");
  },
  leave: () => process.exit(0),
};

export type Trial = typeof operations;
answerWith(operations);
