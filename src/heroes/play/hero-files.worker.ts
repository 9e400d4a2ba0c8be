/*
 * Answers requests to this worker by running the hero file makers.
 */
import { answerWith } from "../../main/workers/answer.ts";
import { fieldModels, rides } from "./hero-files.ts";

const operations = { fieldModels, rides };
export type HeroFileOperations = typeof operations;

answerWith(operations);
