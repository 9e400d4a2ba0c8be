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

export function createBridge(onLine: (line: string) => void) {
  let game: Socket | null = null;
  /** Lines for the next game. They stay until whoever got them has said a line, and so is one. */
  let kept: string[] | null = [];

  function letGo(): void {
    game?.destroySoon();
    game = null;
  }

  function accept(socket: Socket): void {
    // Its close follows.
    socket.on("error", () => {});
    if (game) return void socket.destroy();
    game = socket.setNoDelay(true).setEncoding("utf8");
    if (kept?.length) socket.write(kept.join(""));

    let started = "";
    socket.on("data", (text: string) => {
      if (game !== socket) return;
      const lines = (started + text).split("\n");
      if (kept && !beginsLikeGame(lines[0]!)) return letGo();
      if (lines.length > 1) kept = null;
      started = lines.pop()!.slice(0, LONGEST_LINE);
      for (const line of lines) if (line.trim() && game === socket) onLine(line.trim());
    });
    socket.on("close", () => {
      if (game === socket) game = null;
    });
  }

  const server = createServer(accept);

  return {
    async listen(): Promise<number> {
      await once(server.listen(0, "127.0.0.1"), "listening");
      const address = server.address();
      return typeof address === "object" && address ? address.port : 0;
    },
    send(line: string): void {
      if (game && game.writableLength < MOST_UNREAD) game.write(`${line}\n`);
      if (kept && kept.length < MOST_KEPT) kept.push(`${line}\n`);
    },
    /** The connected game is done with; lines from now on wait for the next one. */
    reset(): void {
      letGo();
      kept = [];
    },
    /** A game's exit can be noticed before its last lines are read. */
    async lastWords(): Promise<void> {
      const closed = new Promise((done) => (game ? game.once("close", done) : done(null)));
      await Promise.race([closed, sleep(LAST_WORDS_WAIT, null, { ref: false })]);
    },
    close(): void {
      letGo();
      server.close();
    },
  };
}
