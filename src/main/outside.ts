import { net, session } from "electron";
import { attempt } from "./files/files.ts";
import { mayPass, refused, type TaskError } from "./tasks/task-error.ts";

/**
 * Asks a server on the internet. The shell answers every `https` address itself, for the page; the launcher's
 * own requests go past that, and past the browser's cache, which would give a wrong answer again at every try.
 */
export const fetchOutside = (url: string, init?: RequestInit): Promise<Response> =>
  net.fetch(url, { cache: "no-store", ...init, bypassCustomProtocolHandlers: true });

export type Fetch = typeof fetchOutside;

/** The same, given up after so many milliseconds: a server can accept a request and never answer it. */
export const fetchWithin =
  (limit: number): Fetch =>
  (url, init) =>
    fetchOutside(url, { ...init, signal: AbortSignal.timeout(limit) });

/** An answer's body; null, and the rest left unread, once it is longer than `most` bytes. */
export async function bodyWithin(most: number, { body }: Response): Promise<Buffer | null> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.length;
    if (size > most) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

const LARGEST_JSON = 4 * 1024 * 1024;

/** The JSON that a service answered; null for anything else, such as the page of a hotel's network. */
export async function jsonOf(response: Response): Promise<unknown> {
  const body = await bodyWithin(LARGEST_JSON, response);
  return attempt(() => JSON.parse(String(body)));
}

/** Curl's names for the kinds of proxy that the system tells. */
const PROXY_KINDS = { PROXY: "http", HTTPS: "https", SOCKS: "socks4a", SOCKS4: "socks4a", SOCKS5: "socks5h" };

/** The system's proxy for an address, as programs take it that don't ask the system themselves; null for none. */
export async function proxyFor(address: string): Promise<string | null> {
  // Such as "PROXY proxy.example:8080; DIRECT".
  const [kind, host] = (await session.defaultSession.resolveProxy(address)).split(/[\s;]+/);
  return host && Object.hasOwn(PROXY_KINDS, kind!)
    ? `${PROXY_KINDS[kind as keyof typeof PROXY_KINDS]}://${host}`
    : null;
}

/** Gives a server up that says nothing for so long. */
export function silenceLimit(ms: number, message: string) {
  const limit = new AbortController();
  const giveUp = () => limit.abort(new Error(message));
  let timer = setTimeout(giveUp, ms);
  return {
    signal: limit.signal,
    /** The server has said something. */
    broken(): void {
      clearTimeout(timer);
      timer = setTimeout(giveUp, ms);
    },
    /** The answer is read, or given up: its connection would otherwise stay open for the rest. */
    end(): void {
      clearTimeout(timer);
      limit.abort();
    },
  };
}

/** For a server that isn't reached at all, which is nearly always for the player to put right. */
export const unreachable = (host: string, why: string): TaskError =>
  mayPass(refused(`Check your internet connection: the launcher couldn't reach ${host} (${why}).`));
