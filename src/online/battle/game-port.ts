import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/** The loopback port on which one game at a time and its launcher exchange the lines of a battle. */

const LONGEST_LINE = 64 * 1024;
const MOST_KEPT = 50_000;
/** Bytes for a game that has stopped reading; more than the longest replay. */
const MOST_UNREAD = 16 * 1024 * 1024;
const LAST_WORDS_WAIT = 1000;

/** Any web page can reach a loopback port, over HTTP, TLS or TURN. None of these begins as the game's words do. */
const beginsLikeGame = (text: string): boolean => /^[a-z]/.test(text);

export function createGamePort(onLine: (line: string) => void) {
  /** The game, or all who may be: a page can also connect and say nothing, and some games are silent to the end. */
  const callers = new Set<Socket>();
  /** The next game's lines, for each caller until one has said a line, and so is the game. */
  let kept: string[] | null = [];

  function letGo(socket: Socket): void {
    callers.delete(socket);
    socket.destroySoon();
  }

  function accept(socket: Socket): void {
    // Its close follows.
    socket.on("error", () => {});
    if (!kept) return void socket.destroy();
    callers.add(socket.setNoDelay(true).setEncoding("utf8"));
    if (kept.length) socket.write(kept.join(""));

    let started = "";
    socket.on("data", (text: string) => {
      if (!callers.has(socket)) return;
      const lines = (started + text).split("\n");
      if (kept && !beginsLikeGame(lines[0]!)) return letGo(socket);
      if (kept && lines.length > 1) {
        kept = null;
        for (const caller of callers) if (caller !== socket) letGo(caller);
      }
      started = lines.pop()!.slice(0, LONGEST_LINE);
      for (const line of lines) if (line.trim() && callers.has(socket)) onLine(line.trim());
    });
    socket.on("close", () => callers.delete(socket));
  }

  const server = createServer(accept);

  return {
    async listen(): Promise<number> {
      await once(server.listen(0, "127.0.0.1"), "listening");
      const address = server.address();
      return typeof address === "object" && address ? address.port : 0;
    },
    send(line: string): void {
      for (const caller of callers) if (caller.writableLength < MOST_UNREAD) caller.write(`${line}\n`);
      if (kept && kept.length < MOST_KEPT) kept.push(`${line}\n`);
    },
    /** The connected game is done with; lines from now on wait for the next one. */
    reset(): void {
      callers.forEach(letGo);
      kept = [];
    },
    /** A game's exit can be noticed before its last lines are read. */
    async lastWords(): Promise<void> {
      const closed = Promise.all(
        [...callers].map((caller) => new Promise((done) => caller.once("close", done))),
      );
      await Promise.race([closed, sleep(LAST_WORDS_WAIT, null, { ref: false })]);
    },
    close(): void {
      callers.forEach(letGo);
      server.close();
    },
  };
}
