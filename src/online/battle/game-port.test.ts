/*
 * Drives the port through real loopback sockets to pin down who gets the kept lines and who is
 * heard. Each test opens its own port, sends lines before and after callers connect, and reads two
 * ends: `heard` for what a caller received, `events` for what the port passed on. Sockets deliver
 * in their own time, so most expectations poll or wait for a close.
 */
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { connectGame } from "../../../world/port/battle-game.ts";
import { createGamePort } from "./game-port.ts";

/**
 * `events` is the live array that the port's callback fills, so a test can watch it grow.
 */
async function open() {
  const events: string[] = [];
  const gamePort = createGamePort((line) => events.push(line));
  onTestFinished(gamePort.close);
  return { gamePort, events, port: await gamePort.listen() };
}

test("one game at a time gets its lines in order, and is heard by whole lines", async () => {
  const { gamePort, events, port } = await open();
  gamePort.send("early");
  const game = await connectGame(port);
  gamePort.send("late");
  game.socket.write("act ");
  await expect.poll(game.heard).toEqual(["early", "late"]);
  game.say("1\r\n");
  await expect.poll(() => events).toEqual(["act 1"]);
  // By now "act 1" has made the first caller the game, so a further connection is destroyed at
  // once.
  await once((await connectGame(port)).socket, "close");
  game.socket.end("end 0\n");
  await gamePort.lastWords();
  await expect.poll(() => events).toEqual(["act 1", "end 0"]);
});

test("a reset lets the old game go without a word", async () => {
  const { gamePort, events, port } = await open();
  gamePort.send("old");
  const old = await connectGame(port);
  await expect.poll(old.heard).toEqual(["old"]);
  // Without the emptied list, the next game would be given "old" before "new".
  gamePort.reset();
  gamePort.send("new");
  await once(old.socket, "close");
  await expect.poll((await connectGame(port)).heard).toEqual(["new"]);
  expect(events).toEqual([]);
});

test("nobody who isn't the game takes its lines, or is heard", async () => {
  const { gamePort, events, port } = await open();
  gamePort.send("config 0 50 6 0");
  await expect(fetch(`http://127.0.0.1:${port}/`, { method: "POST", body: "\nend 1\n" })).rejects.toThrow();
  // A page's `turn:` server, one that only knocks, and one that says half a word.
  const turn = await connectGame(port);
  // The first byte is zero, not a lower-case letter, so the port lets this caller go before any
  // line is complete.
  turn.socket.write(Buffer.from("000300082112a442", "hex"));
  await once(turn.socket, "close");
  await (await connectGame(port)).quit();
  const half = await connectGame(port);
  // "en" begins as a game's words do, but without a line break it neither claims the port nor
  // reaches `events`.
  half.socket.write("en");
  await half.quit();
  // A page can also connect ahead of a request that never comes.
  const silent = await connectGame(port);
  const game = await connectGame(port);
  await expect.poll(game.heard).toEqual(["config 0 50 6 0"]);
  expect(events).toEqual([]);
  // The first whole line decides which caller is the game, and the silent one is let go.
  game.say("act 1");
  await once(silent.socket, "close");
  expect(events).toEqual(["act 1"]);
});
