/*
 * Reads trainers' battle models in a worker, on request by operation name.
 */
import { answerWith } from "../main/workers/answer.ts";
import { readTrainer } from "./trainer-model.ts";

const operations = { readTrainer };
export type TrainerModelOperations = typeof operations;

answerWith(operations);
