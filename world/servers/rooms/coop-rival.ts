import { WebSocket } from "ws";
import { block } from "../../bytes.ts";
import { COOP_PROTOCOL } from "./coop-rooms.ts";
import type { Frame } from "./frame.ts";
import { VERSIONS } from "./rivals.ts";

const NAME = "Juniper";
const WELCOME = `welcome ${NAME}`;

/** Somebody who always hosts Colosseum's story at this commit, and answers as the world's game would. */
export function hostStory(frame: Frame, commit: string): void {
  const socket = new WebSocket(`${frame.url.replace("http", "ws")}/v1/coop/new`);
  const game = { game: "colosseum", build: `colosseum-${commit.slice(0, 16)}`, version: VERSIONS.version };
  const hello = { type: "hello", protocol: COOP_PROTOCOL, name: NAME, ...game, listed: true };
  // A batch holds each packet after its length.
  const answer = block(2 + WELCOME.length)
    .u16(0, WELCOME.length)
    .text(2, WELCOME).bytes;
  socket.on("open", () => socket.send(JSON.stringify(hello)));
  socket.on("message", (data, isBatch) => isBatch && String(data).includes("hello ") && socket.send(answer));
  socket.on("error", () => {});
}
