/*
 * Plays the room's side of a trade session and checks that hosting fails with the right sentence
 * when the greeting is answered by something other than a state.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { openFrame } from "../../../world/servers/rooms/frame.ts";
import { REPLY_WAIT } from "../../main/room-server/socket.ts";
import { TradeSession } from "./trade-session.ts";

test.each([
  [{ type: "refused", reason: "launcher" }, "another version of the launcher"],
  [{ type: "refused", reason: "constructor" }, "The trade room turned you away."],
  [{ type: "closed" }, "The other player closed the trade room."],
  [{ type: "news" }, "The trade server didn't answer."],
])("a room that says %j isn't entered", async (message, sentence) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const frame = await openFrame();
  vi.stubEnv("TEKO_TELEMETRY_URL", frame.url);
  const session = new TradeSession({ name: "WES", game: "colosseum", launcher: "1.0.0" });
  onTestFinished(async () => {
    vi.useRealTimers();
    session.close();
    await frame.close();
  });
  let greeted = false;
  frame.socket(/new$/, (peer) => {
    peer.onMessage = () => {
      peer.send(message);
      greeted = true;
    };
    // The session greets the room on hearing this, which sets off the handler above.
    peer.send({ type: "room", code: "KQ7M2D", key: "k" });
  });
  // Caught at once, so the rejection becomes a string and isn't unhandled during the poll.
  const entered = session.host().catch((error: Error) => error.message);
  await expect.poll(() => greeted).toBe(true);
  // The session passes over "news" and goes on waiting for a state, so the faked clock has to run
  // the wait out.
  if (message.type === "news") vi.advanceTimersByTime(REPLY_WAIT);
  expect(await entered).toContain(sentence);
});
