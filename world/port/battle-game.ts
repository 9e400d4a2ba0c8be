import { once } from "node:events";
import { connect } from "node:net";

/** A battle's game that only listens, and says what it is told to. */
export async function connectGame(port: number) {
  const socket = connect(port, "127.0.0.1").setNoDelay(true).setEncoding("utf8");
  let text = "";
  socket.on("data", (more) => (text += more)).on("error", () => {});
  await once(socket, "connect");
  return {
    socket,
    heard: (): string[] => text.split("\n").slice(0, -1),
    say: (...lines: string[]) => void socket.write(lines.map((line) => `${line}\n`).join("")),
    quit: () => once(socket.end(), "close"),
  };
}
