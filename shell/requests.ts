import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Protocol } from "electron";
import type { Protocol as Devtools } from "../node_modules/playwright-core/types/protocol.d.ts";
import type { Session } from "./browser.ts";

/**
 * What the pages load. Every request is held and answered by the launcher's own handlers; nothing reaches
 * the network. Bodies take a loopback address with a random path, as the browser's pipe is slow.
 */

/** Up to here the browser's pipe is faster than a request of its own; so fonts come in time. */
const SMALL = 60_000;

type Handler = (request: Request) => Response | Promise<Response>;
type Paused = Devtools.Fetch.requestPausedPayload;

const handlers = new Map<string, Handler>();
const token = randomBytes(24).toString("base64url");
const parcels = new Map<string, { headers: Record<string, string>; status: number; body: Uint8Array }>();
let address: Promise<string> | undefined;
let lastParcel = 0;

export const protocol = {
  registerSchemesAsPrivileged: (_schemes: unknown[]): void => {},
  handle(scheme: string, handler: Handler): void {
    if (handlers.has(scheme)) throw new Error("The scheme is already registered.");
    handlers.set(scheme, handler);
  },
} satisfies Pick<Protocol, "registerSchemesAsPrivileged" | "handle">;

/** As in Electron, the application's own requests meet its handlers first unless they ask to go past them. */
export async function fetchForApp(
  url: string,
  { bypassCustomProtocolHandlers, ...init }: RequestInit & { bypassCustomProtocolHandlers?: boolean } = {},
): Promise<Response> {
  const handler = bypassCustomProtocolHandlers ? undefined : handlers.get(new URL(url).protocol.slice(0, -1));
  return handler ? handler(new Request(url, init)) : fetch(url, init);
}

function serve(request: IncomingMessage, response: ServerResponse): void {
  const key = request.url?.slice(1) ?? "";
  const parcel = parcels.get(key);
  parcels.delete(key);
  if (!parcel) return void response.writeHead(404).end();
  response.writeHead(parcel.status, { ...parcel.headers, "content-length": parcel.body.length });
  response.end(parcel.body);
}

/** Starts the loopback address; the first page needs it a moment later. */
export function openRoad(): Promise<string> {
  address ??= new Promise((resolve, reject) => {
    const server: Server = createServer(serve).once("error", reject);
    server.listen(0, "127.0.0.1", () =>
      resolve(`http://127.0.0.1:${(server.address() as AddressInfo).port}`),
    );
  });
  return address;
}

/** Keeps bytes for one fetch and tells their name. */
export function leaveParcel(body: Uint8Array, headers: Record<string, string> = {}, status = 200): string {
  const key = `${token}/${++lastParcel}`;
  parcels.set(key, { headers, status, body });
  return key;
}

/** Node.js reads its web classes at their first use: better while the browser starts than at its first request. */
export function getReady(): void {
  const { url, headers } = new Request("https://first.invalid/");
  void new Response(url, { headers }).arrayBuffer();
}

async function fromHandler(request: Paused["request"], own?: Handler): Promise<Response | undefined> {
  const handler = own ?? handlers.get(new URL(request.url).protocol.slice(0, -1));
  if (!handler) return undefined;
  const hasBody = request.hasPostData && request.postData !== undefined;
  return handler(
    new Request(request.url, {
      method: request.method,
      headers: request.headers,
      ...(hasBody ? { body: request.postData } : {}),
    }),
  );
}

/** Answers a held request as the launcher's handler says; without one it fails. */
export async function answer(session: Session, paused: Paused, own?: Handler): Promise<void> {
  const { requestId, request, resourceType } = paused;
  const response = await fromHandler(request, own).catch((error) => {
    console.error(error);
    return undefined;
  });
  if (!response || response.type === "error") {
    await session.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" });
    return;
  }
  const body = new Uint8Array(await response.arrayBuffer());
  const headers = Object.fromEntries(response.headers);
  // A document keeps its own address this way: its content policy's 'self' is taken from where it came from.
  if (resourceType === "Document" || body.length < SMALL || !request.url.startsWith("http")) {
    await session.send("Fetch.fulfillRequest", {
      requestId,
      responseCode: response.status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: Buffer.from(body).toString("base64"),
    });
    return;
  }
  const url = `${await openRoad()}/${leaveParcel(body, headers, response.status)}`;
  await session.send("Fetch.continueRequest", { requestId, url, method: "GET" });
}
