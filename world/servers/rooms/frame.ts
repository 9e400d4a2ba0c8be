import { randomInt } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import { type WebSocket, WebSocketServer } from "ws";
import { type AnyRecord, recordOf } from "../../../src/rules/values.ts";
import { bodyOf } from "../report-server.ts";
import { openOnLoopback } from "../server.ts";

/** What every service of the room server stands on: routes, sockets, codes, and ways to fail. */

/** `parts` are what the route's groups matched. */
type Asked = { parts: string[]; query: URLSearchParams };
type Posted = Asked & { body: AnyRecord; bytes: Buffer; headers: IncomingMessage["headers"] };
export type Reply = { status?: number; body: unknown };

/** One launcher's socket. A service sets the handlers it wants. */
export type Peer = {
  /** A text goes as it is. */
  send(message: object | string): void;
  sendBytes(bytes: Uint8Array): void;
  close(code?: number, reason?: string): void;
  onMessage?: (message: AnyRecord) => void;
  onBytes?: (bytes: Buffer) => void;
  /** `left`: the launcher said goodbye, where else its connection dropped. */
  onClose?: (left: boolean) => void;
};

/**
 * `hang`: accepted and never answered. `lose`: a request is carried out and its answer lost; a socket opens
 * and is cut at once. `late`: carried out and answered after a pause. `twice`: carried out twice, as one that was asked
 * again, and answered for the second. `page`: a network on the way answers with a page of its own, as a success. A
 * reply refuses in the service's stead.
 */
type Trouble = "hang" | "late" | "lose" | "page" | "twice" | Reply;
const PAGE = "<!DOCTYPE html><title>Sign in to this network</title>";

export type Frame = Awaited<ReturnType<typeof openFrame>>;

const ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const NOT_FOUND: Reply = { status: 404, body: { error: "Not found." } };

function jsonOf(bytes: Buffer): AnyRecord {
  try {
    return recordOf(JSON.parse(bytes.toString()));
  } catch {
    return {};
  }
}

/** A route that doesn't admit what is asked isn't there. */
type Route<Answer> = [path: RegExp, answer: Answer, admits?: (asked: Asked) => boolean];

function routeTo<Answer>(routes: Route<Answer>[], address = "/"): [Answer, Asked] | [] {
  const { pathname, searchParams: query } = new URL(address, "http://localhost");
  const route = routes.find(([path]) => path.test(pathname));
  if (!route) return [];
  const [path, answer, admits] = route;
  const asked = { parts: path.exec(pathname)!.slice(1), query };
  return admits?.(asked) === false ? [] : [answer, asked];
}

export async function openFrame() {
  const gets: Route<(asked: Posted) => Reply>[] = [];
  const posts: typeof gets = [];
  const sockets: Route<(peer: Peer, asked: Asked) => void>[] = [];
  const troubles = new Set<{ path: RegExp; trouble: Trouble; times: number }>();
  const open = new Map<WebSocket, string>();
  const requests: string[] = [];
  let closed = false;
  let lost: (message: AnyRecord, path: string) => boolean = () => false;

  function troubleOf({ url = "/" }: IncomingMessage): Trouble | undefined {
    requests.push(url);
    return [...troubles].find((one) => one.path.test(url) && one.times-- > 0)?.trouble;
  }

  const server = createServer(async (request, response) => {
    const trouble = troubleOf(request);
    const bytes = await bodyOf(request).catch(() => null);
    if (!bytes || trouble === "hang") return;
    if (trouble === "page") return void response.writeHead(200, { "content-type": "text/html" }).end(PAGE);
    const [answer, asked] = routeTo(request.method === "POST" ? posts : gets, request.url);
    const served = () =>
      asked && answer?.({ ...asked, body: jsonOf(bytes), bytes, headers: request.headers });
    if (trouble === "late") await new Promise((later) => setTimeout(later, 150));
    if (trouble === "twice") served();
    const { status = 200, body } = typeof trouble === "object" ? trouble : (served() ?? NOT_FOUND);
    if (trouble === "lose") response.destroy();
    else response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  });

  function peerOf(socket: WebSocket, path: string): Peer {
    const peer: Peer = {
      send: (message) => socket.send(typeof message === "string" ? message : JSON.stringify(message)),
      sendBytes: (bytes) => socket.send(bytes),
      close: (code = 1000, reason) => socket.close(code, reason),
    };
    socket.on("message", (data: Buffer, binary) => {
      if (binary) return peer.onBytes?.(data);
      if (String(data) === "ping") return socket.send("pong");
      const message = jsonOf(data);
      if (!lost(message, path)) peer.onMessage?.(message);
    });
    socket.on("close", (code) => peer.onClose?.(code === 1000));
    return peer;
  }

  const upgrades = new WebSocketServer({ noServer: true, maxPayload: 16 * 1024 });
  server.on("upgrade", (request, raw, head) => {
    const trouble = troubleOf(request);
    const [accept, asked] = routeTo(sockets, request.url);
    raw.on("error", () => {});
    if (trouble === "page") return void raw.end(`HTTP/1.1 200 OK\r\n\r\n${PAGE}`);
    if (typeof trouble === "object" || !accept || !asked)
      return void raw.end("HTTP/1.1 404 Not Found\r\n\r\n");
    upgrades.handleUpgrade(request, raw, head, (socket) => {
      open.set(socket, request.url ?? "");
      socket.on("error", () => {}).on("close", () => open.delete(socket));
      if (trouble === "lose") socket.terminate();
      else if (!trouble) accept(peerOf(socket, request.url ?? ""), asked);
    });
  });
  // It is a company's proxy too, which leads here whatever is asked for.
  server.on("connect", (_, socket) => {
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    server.emit("connection", socket);
  });
  const { address, close } = await openOnLoopback(server);

  function cut(path: RegExp): void {
    for (const [socket, url] of open) if (path.test(url)) socket.terminate();
  }

  return {
    /** What `TEKO_TELEMETRY_URL` names. */
    url: address,
    get: (...route: (typeof gets)[number]) => void gets.push(route),
    post: (...route: (typeof posts)[number]) => void posts.push(route),
    socket: (...route: (typeof sockets)[number]) => void sockets.push(route),
    newCode: () => Array.from({ length: 6 }, () => ALPHABET[randomInt(ALPHABET.length)]).join(""),
    /** A timer that keeps no process alive and ends with the server; gives what cancels it. */
    later(wait: number, run: () => void): () => void {
      const timer = setTimeout(() => closed || run(), wait).unref();
      return () => clearTimeout(timer);
    },

    /** Every address asked for, sockets too. */
    requests,
    /** Troubles the next requests and sockets whose address matches; gives what ends the trouble. */
    fail(path: RegExp, trouble: Trouble, times = Number.POSITIVE_INFINITY): () => void {
      const entry = { path, trouble, times };
      troubles.add(entry);
      return () => void troubles.delete(entry);
    },
    /** Drops the open sockets whose address matches, as a network does. */
    cut,
    /** Has the open sockets whose address matches die without a word, as when Wi-Fi is lost: neither side is told. */
    silence(path: RegExp): void {
      for (const [socket, url] of open) {
        if (!path.test(url)) continue;
        socket.pause();
        socket.send = () => {};
        socket.close = () => {};
      }
    },
    /** From now on the launchers' messages that pass this test never arrive. */
    loseMessages(test: typeof lost): void {
      lost = test;
    },
    async close(): Promise<void> {
      closed = true;
      cut(/^/);
      await close();
    },
  };
}
