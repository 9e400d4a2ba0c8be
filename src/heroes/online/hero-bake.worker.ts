/*
 * Lets a worker thread answer calls to bake looks.
 */
import { answerWith } from "../../main/workers/answer.ts";
import { bakeLooks } from "./bake.ts";

const operations = { bakeLooks };
export type BakeOperations = typeof operations;

answerWith(operations);
