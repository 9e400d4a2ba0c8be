import { asError } from "../../main/tasks/task-error.ts";
import { answerWith } from "../../main/workers/answer.ts";
import { makeStoryPack, type PackOrder } from "./story-pack.ts";

const operations = {
  // Marked, so that the log can tell a pack that failed from a thread that did.
  storyPack: (order: PackOrder) =>
    makeStoryPack(order).catch((error) => Promise.reject(Object.assign(asError(error), { inMaking: true }))),
};
export type StoryOperations = typeof operations;

answerWith(operations);
