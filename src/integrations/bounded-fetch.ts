import { bodyWithin, fetchOutside } from "../main/outside.ts";
import { httpError } from "../main/retry.ts";

/** Small things from other people's servers, which may send without end or never answer. */

export const MIB = 1024 * 1024;

type Bounds = {
  /** The most bytes of the body. */
  most: number;
  /** Milliseconds for the whole answer. */
  within: number;
  /** What stands before the status in the failure's message. */
  naming?: string;
};

export async function fetchBounded(url: string, bounds: Bounds, init: RequestInit = {}): Promise<Buffer> {
  const { most, within, naming = "" } = bounds;
  const response = await fetchOutside(url, { ...init, signal: AbortSignal.timeout(within) });
  if (!response.ok) throw httpError(`${naming}HTTP ${response.status}`, response.status);
  const body = await bodyWithin(most, response);
  if (!body) throw Object.assign(new Error(`${naming}The answer is too large.`), { permanent: true });
  return body;
}

export const fetchJson = async (url: string, within: number, init?: RequestInit): Promise<unknown> =>
  JSON.parse((await fetchBounded(url, { most: 16 * MIB, within }, init)).toString());
