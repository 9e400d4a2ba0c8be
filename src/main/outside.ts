import { net } from "electron";

/**
 * Asks a server on the internet. The shell answers every `https` address itself, for the page; the launcher's
 * own requests go past that.
 */
export const fetchOutside = (url: string, init?: RequestInit): Promise<Response> =>
  net.fetch(url, { ...init, bypassCustomProtocolHandlers: true });

export type Fetch = typeof fetchOutside;

/** The same, given up after so many milliseconds: a server can accept a request and never answer it. */
export const fetchWithin =
  (limit: number): Fetch =>
  (url, init) =>
    fetchOutside(url, { ...init, signal: AbortSignal.timeout(limit) });
