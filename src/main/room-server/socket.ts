import type { WebSocket } from "ws";
import { trustedCertificates } from "../certificates.ts";
import { proxyFor } from "../outside.ts";
import { endpoint, NO_ANSWER, UNREACHABLE } from "./address.ts";

export const REPLY_WAIT = 8000;
const LARGEST_MESSAGE = 1024 * 1024;
/** Node's codes for a certificate that nobody in its list has signed. */
const UNTRUSTED = /^(CERT|DEPTH_ZERO|SELF_SIGNED|UNABLE_TO)_/;

/**
 * Opens a WebSocket to the room server, on the way that the browser's own requests take. It is handed over paused,
 * since its first message may have come with the opening: listen, then `resume()`. A later error shows as its close.
 * The path may hold a room's key, so no failure names it. The server's own refusal has its `status`.
 */
export async function openRoomSocket(path: string, limit = REPLY_WAIT, ca?: string[]): Promise<WebSocket> {
  const [{ WebSocket }, { HttpsProxyAgent }, proxy] = await Promise.all([
    import("ws"),
    import("https-proxy-agent"),
    proxyFor(endpoint()),
  ]);
  const socket = new WebSocket(endpoint().replace(/^http/, "ws") + path, {
    maxPayload: LARGEST_MESSAGE,
    ca,
    agent: proxy?.startsWith("http") ? new HttpsProxyAgent(proxy) : undefined,
  });
  return new Promise((resolve, reject) => {
    const late = setTimeout(() => {
      reject(new Error(NO_ANSWER));
      socket.terminate();
    }, limit);
    socket.once("open", () => {
      clearTimeout(late);
      socket.pause();
      resolve(socket);
    });
    let status: number | undefined;
    socket.on("unexpected-response", (_, { statusCode }) => {
      status = statusCode;
      socket.terminate();
    });
    socket.on("error", ({ code = "" }: NodeJS.ErrnoException) => {
      clearTimeout(late);
      if (ca || !UNTRUSTED.test(code)) return reject(Object.assign(new Error(UNREACHABLE), { status }));
      // Not before it must: the system can take long to tell whom it trusts.
      resolve(trustedCertificates().then((trusted = []) => openRoomSocket(path, limit, trusted)));
    });
  });
}
