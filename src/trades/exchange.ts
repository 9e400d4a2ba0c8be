import { shortText } from "../rules/short-text.ts";
import { type AnyRecord, recordOf } from "../rules/values.ts";
import type { AskServer } from "./surroundings.ts";

/** Asking the room server about a trade, and reading what others wrote. */

const LONGEST_TEXT = 300;
const LONGEST_NAME = 40;

export const sentenceFrom = (value: unknown): string | null => shortText(value, LONGEST_TEXT) || null;
export const nameFrom = (value: unknown): string => shortText(value, LONGEST_NAME);

class Refusal extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export const wasAnswered = (error: unknown, ...statuses: number[]): boolean =>
  error instanceof Refusal && statuses.includes(error.status);

const SERVER_FAULTS = 500;

/** Whether a server can do nothing now: it gave no answer, or one of a fault of its own. */
export const isDown = (error: unknown): boolean =>
  !(error instanceof Refusal) || error.status >= SERVER_FAULTS;

export const NOT_FOUND = 404;
export const CONFLICT = 409;

/** For `catch`: a server that doesn't know a trade any more has nothing left to be told. */
export function unlessForgotten(error: unknown): void {
  if (!wasAnswered(error, NOT_FOUND)) throw error;
}

/** Posts to one of the server's services, which is named so in the failure of an answer without words. */
export const exchangeWith =
  (ask: AskServer, service: string) =>
  async (path: string, body: object): Promise<AnyRecord> => {
    const { ok, status, body: sent } = await ask(path, { body });
    const answer = recordOf(sent);
    if (ok) return answer;
    const words = sentenceFrom(answer.error);
    const message = words ?? `The ${service} server answered ${status}.`;
    // A proxy answers so too while the server starts, and the trade that it doesn't know may well be there.
    throw !words && status === NOT_FOUND ? new Error(message) : new Refusal(message, status);
  };
