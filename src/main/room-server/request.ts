import { fetchOutside, jsonOf } from "../outside.ts";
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
    return { ok: response.ok, status: response.status, body: await jsonOf(response) };
  } catch (cause) {
    throw new Error(signal.aborted ? NO_ANSWER : UNREACHABLE, { cause });
  }
}
