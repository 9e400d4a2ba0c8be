/*
 * Runs the room server's client code against real HTTP and WebSocket servers on the loopback
 * address. `serve` starts one and points the environment variable at it, which works after the
 * imports because `endpoint` reads the environment at each call. The tests cover plain requests
 * first, then opening a socket, then how `RoomSocket` holds, loses and regains a connection, and
 * last the way through a proxy. Servers, fake timers and mocks are undone by `onTestFinished`, so
 * a failed expectation doesn't leave them behind.
 */
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import type { AddressInfo } from "node:net";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { isAwake, session } from "../../../world/electron.ts";
import { OWN_CERTIFICATE, systemCertificates } from "../../../world/servers/certificates.ts";
import { NO_ANSWER, UNREACHABLE } from "./address.ts";
import { askRoomServer } from "./request.ts";
import { PATIENCE, RoomSocket } from "./room-socket.ts";
import { openRoomSocket } from "./socket.ts";

async function serve(answer?: RequestListener) {
  // Port 0 lets the system choose a free one, which `address()` can tell only after "listening".
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  vi.stubEnv("TEKO_TELEMETRY_URL", `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  // `close` alone would wait for connections that a test leaves hanging on purpose.
  onTestFinished(() => void server.close().closeAllConnections());
  return server;
}

test("sends JSON and gives every answer with its status", async () => {
  // The echo answers 409 to show that an error status is returned and not thrown. The other path
  // answers with something that isn't JSON, which has to give a null body.
  await serve((request, response) => {
    if (request.url === "/echo") request.pipe(response.writeHead(409));
    else response.end("<html>");
  });
  expect(await askRoomServer("/echo", { body: { a: 1 } })).toEqual({
    ok: false,
    status: 409,
    body: { a: 1 },
  });
  expect(await askRoomServer("/other")).toEqual({ ok: true, status: 200, body: null });
});

test("gives up on a server that accepts and never finishes, and tells one that is gone", async () => {
  // "/silent" gets no answer at all, while "/half" gets headers and an unfinished body. The limit
  // must therefore also cover the reading of the body.
  const server = await serve((request, response) => request.url === "/half" && response.write("{"));
  for (const path of ["/silent", "/half"]) {
    await expect(askRoomServer(path, { limit: 50 })).rejects.toThrow(NO_ANSWER);
  }
  await expect(openRoomSocket("/room", 50)).rejects.toThrow(NO_ANSWER);
  server.close().closeAllConnections();
  await expect(askRoomServer("/")).rejects.toThrow(UNREACHABLE);
  await expect(openRoomSocket("/room")).rejects.toThrow(UNREACHABLE);
});

test("a message that comes with the opening waits for its listener", async () => {
  new WebSocketServer({ server: await serve() }).on("connection", (peer) => peer.send("first"));
  const socket = await openRoomSocket("/room");
  // The listener has to be there before `resume`, which lets the waiting message through.
  const first = once(socket, "message");
  socket.resume();
  expect(String((await first)[0])).toBe("first");
  socket.terminate();
});

test("a room opened again while the last socket still closes keeps the computer awake once", async () => {
  new WebSocketServer({ server: await serve() });
  const room = new RoomSocket({ protocol: 1, onMessage() {}, onClose() {} });
  await room.open("/room");
  // Opened without closing the first. If that one's hold on the computer weren't released,
  // `isAwake` would still be true after `close`.
  await room.open("/room");
  expect(isAwake()).toBe(true);
  room.close();
  expect(isAwake()).toBe(false);
});

test.each([
  ["one ping without an answer when a way leads back", 1, () => ({ path: "/room" })],
  ["six when none does, since the network may only stand still", 6, undefined],
])("a silent connection counts as lost after %s", async (_, most, wayBack) => {
  // Only intervals are faked. `RoomSocket` pings from a real `setImmediate` inside its interval,
  // and `nextTurn` gives that the time to run.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const peers: WebSocket[] = [];
  new WebSocketServer({ server: await serve() }).on("connection", (peer) => peers.push(peer));
  const room = new RoomSocket({ protocol: 1, onMessage() {}, onClose() {}, wayBack });
  onTestFinished(() => room.close());
  await room.open("/room");
  const ping = async (times: number): Promise<void> => {
    for (let sent = 0; sent < times; sent++) {
      vi.advanceTimersByTime(PATIENCE.ping);
      await nextTurn();
    }
  };
  // The first round shows that an answer resets the count: the peer reads again, and `hasAll`
  // waits for a pong. The second round starts from zero and leaves the peer silent, with the last
  // allowed ping sent.
  for (const stands of [true, false]) {
    peers[0]!.pause();
    await ping(most);
    expect(room.isOpen).toBe(true);
    if (!stands) continue;
    peers[0]!.resume();
    expect(await room.hasAll()).toBe(true);
  }
  // One ping too many. With a way back, the second ping finds one unanswered and ends the
  // connection; without one, the seventh finds six.
  await ping(1);
  expect(room.isOpen).toBe(false);
});

test("a room that speaks up as it is knocked at again lets this launcher in by one door", async () => {
  const rooms = new WebSocketServer({ noServer: true });
  const doors: WebSocket[] = [];
  const say = (door: number) => doors[door]?.send(JSON.stringify({ type: "state", door }));
  (await serve()).on("upgrade", async (request, socket, head) => {
    // The first door is the one that gets cut, and the second lets the launcher in but says
    // nothing, so after `patience.ping` it knocks a third time. Just then the second door speaks.
    const isThird = doors.length === 2;
    if (isThird) {
      say(1);
      await sleep(50);
    }
    rooms.handleUpgrade(request, socket, head, (door) => doors.push(door));
    if (isThird) say(2);
  });
  const heard: unknown[] = [];
  const room = new RoomSocket({
    protocol: 1,
    onMessage: ({ door }) => heard.push(door),
    onClose() {},
    wayBack: () => ({ path: "/room" }),
    patience: { ping: 50, retry: 10 },
  });
  await room.open("/room");
  doors[0]?.terminate();
  await expect.poll(() => heard).toContain(2);
  // The message from door 1 must not arrive: `open` lets go of the old socket before it connects
  // anew. Otherwise the launcher would count as back by a door that is about to close.
  expect(heard).toEqual([2]);
  room.close();
});

test("a room is reached through a proxy that looks into HTTPS, as the system trusts it", async () => {
  const proxy = await serve();
  // Never listens on a port. It is handed the tunnelled connections below and does the TLS
  // handshake on them, as a proxy that looks into HTTPS does.
  const inside = createHttpsServer({ key: OWN_CERTIFICATE, cert: OWN_CERTIFICATE });
  new WebSocketServer({ server: inside });
  proxy.on("connect", ({ url }, socket) => {
    if (url !== "rooms.invalid:443") return void socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    // A client that rejects the certificate may break the connection off, and a socket error
    // without a listener would end the test run.
    socket.on("error", () => {}).write("HTTP/1.1 200 OK\r\n\r\n");
    inside.emit("connection", socket);
  });
  const resolveProxy = vi.spyOn(session.defaultSession, "resolveProxy");
  onTestFinished(() => resolveProxy.mockRestore());
  resolveProxy.mockResolvedValue(`PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port}; DIRECT`);
  const { system, restore } = systemCertificates();
  onTestFinished(restore);

  vi.stubEnv("TEKO_TELEMETRY_URL", "https://rooms.invalid");
  // The tunnel opens, but the certificate isn't among the system's yet. Adding it is the only
  // change before the next attempt, which succeeds.
  await expect(openRoomSocket("/room")).rejects.toThrow(UNREACHABLE);
  system.push(OWN_CERTIFICATE);
  (await openRoomSocket("/room")).terminate();
  // The proxy refuses this host with 403. Names under .invalid never resolve, so going direct
  // can't help either.
  vi.stubEnv("TEKO_TELEMETRY_URL", "https://other.invalid");
  await expect(openRoomSocket("/room")).rejects.toThrow(UNREACHABLE);
});
