import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/** How one request is answered. Without any of these the body is sent whole, with its length. */
type Answer = {
  body?: string | Uint8Array;
  status?: number;
  /** Sends the client on to this address. */
  redirect?: string;
  /** Hangs up after so many bytes, having promised the whole body. */
  breakAfter?: number;
  /** Sends so many bytes, then nothing more, with the connection left open. */
  stallAfter?: number;
  /** Leaves the length out. */
  noLength?: boolean;
  headers?: Record<string, string>;
};

/** A path's answers, one a request; the last one stands for all later requests. */
export type Answers = Answer | Answer[];

export type WorldServer = {
  /** The address of a path on this server. */
  url: (path: string) => string;
  /** Sets what a path answers from now on. */
  serve: (path: string, answers: Answers) => string;
  /** How often a path was asked for. */
  count: (path: string) => number;
  requests: { path: string; headers: IncomingMessage["headers"] }[];
  close: () => Promise<void>;
};

/** A file server on the loopback interface that fails as real ones do, when asked to. */
export async function startServer(paths: Record<string, Answers> = {}): Promise<WorldServer> {
  const answers = new Map(Object.entries(paths));
  const requests: WorldServer["requests"] = [];
  const count = (path: string) => requests.filter((request) => request.path === path).length;

  const server = createServer((request, response) => {
    const path = new URL(request.url ?? "/", "http://localhost").pathname;
    const known = answers.get(path);
    const turn = count(path);
    requests.push({ path, headers: request.headers });
    const answer = Array.isArray(known) ? known[Math.min(turn, known.length - 1)] : known;
    send(response, answer ?? { status: 404 });
  });
  const { address, close } = await openOnLoopback(server);
  const url = (path: string) => address + path;

  return {
    url,
    serve: (path, next) => {
      answers.set(path, next);
      return url(path);
    },
    count,
    requests,
    close,
  };
}

/** Has a server listen on this computer alone. */
export async function openOnLoopback(server: Server) {
  // Electron asks again when a server has just closed the connection that it kept; Node.js, in its place, doesn't.
  server.keepAliveTimeout = 0;
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((closed) => {
        server.close(() => closed());
        server.closeAllConnections();
      }),
  };
}

function send(response: ServerResponse, answer: Answer): void {
  const { body: given = "" } = answer;
  const body = typeof given === "string" ? Buffer.from(given) : given;
  const headers: Record<string, string | number> = { ...answer.headers };
  if (answer.redirect) headers.location = answer.redirect;
  if (!answer.noLength) headers["content-length"] = body.length;
  response.writeHead(answer.status ?? (answer.redirect ? 302 : 200), headers);
  const cut = answer.breakAfter ?? answer.stallAfter;
  if (cut === undefined) response.end(body);
  else if (answer.breakAfter === undefined) response.write(body.subarray(0, cut));
  // What a busy client hasn't read when the connection breaks is lost to it.
  else response.write(body.subarray(0, cut), () => setTimeout(() => response.destroy(), 50));
}
