import { attempt } from "../files/files.ts";
import { bodyWithin, fetchOutside } from "../outside.ts";
import { endpoint, NO_ANSWER, UNREACHABLE } from "./address.ts";

type Options = {
  /** Sent as JSON, with POST. */
  body?: unknown;
  /** Milliseconds for the whole exchange: a server that accepts and never answers can't be reached. */
  limit?: number;
};

export type RoomAnswer = {
  ok: boolean;
  status: number;
  /** Null when it isn't JSON. */
  body: unknown;
};

export const REQUEST_LIMIT = 15_000;
const LARGEST_ANSWER = 4 * 1024 * 1024;

async function readJson(response: Response): Promise<unknown> {
  const body = await bodyWithin(LARGEST_ANSWER, response);
  return attempt(() => JSON.parse(String(body)));
}

/** Asks the room server. Fails only when no answer came; what a status means is the caller's to say. */
export async function askRoomServer(
  path: string,
  { body, limit = REQUEST_LIMIT }: Options = {},
): Promise<RoomAnswer> {
  const signal = AbortSignal.timeout(limit);
  const sent = {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
  try {
    const response = await fetchOutside(endpoint() + path, {
      ...(body !== undefined && sent),
      signal,
    });
    return { ok: response.ok, status: response.status, body: await readJson(response) };
  } catch (cause) {
    throw new Error(signal.aborted ? NO_ANSWER : UNREACHABLE, { cause });
  }
}
