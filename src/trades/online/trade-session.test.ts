import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WebSocket } from "ws";
import { TradeSession } from "./trade-session.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Hosts on a socket that the test speaks for; the server can't be reached a second time. */
async function hosting() {
  const socket = Object.assign(new EventEmitter(), { send: vi.fn(), close() {}, resume() {} });
  const paths: string[] = [];
  const session = new TradeSession(
    async (path) =>
      paths.push(path) > 1 ? Promise.reject(new Error("down")) : (socket as unknown as WebSocket),
    { name: "WES", game: "colosseum", launcher: "1.0.0" },
  );
  const entered = session.host().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(0);
  const say = (message: object) => socket.emit("message", JSON.stringify(message));
  say({ type: "room", code: "KQ7M2D", key: "k" });
  return { session, socket, paths, entered, say };
}

test.each([
  [{ type: "refused", reason: "launcher" }, "another version of the launcher"],
  [{ type: "refused", reason: "constructor" }, "The trade room turned you away."],
  [{ type: "news" }, "The trade server didn't answer."],
])("a room that says %j isn't entered", async (message, sentence) => {
  const { entered, say } = await hosting();
  say(message);
  await vi.advanceTimersByTimeAsync(8000);
  expect(await entered).toContain(sentence);
});

test("a connection is kept alive, and once lost is tried for five minutes", async () => {
  const { session, socket, paths, say } = await hosting();
  const closed = vi.fn();
  session.on("closed", closed);
  say({ type: "state" });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(socket.send).toHaveBeenLastCalledWith("ping");

  socket.emit("close", 1006);
  await vi.advanceTimersByTimeAsync(299_000);
  expect([paths.at(-1), closed.mock.calls]).toEqual(["/v1/trades/new?code=KQ7M2D&key=k", []]);
  await vi.advanceTimersByTimeAsync(2000);
  expect([closed.mock.calls, vi.getTimerCount()]).toEqual([[["dropped"]], 0]);
});
