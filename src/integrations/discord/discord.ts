import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { recordOf, textOf } from "../../rules/values.ts";
import { createDecoder, encode, OP, socketPaths } from "./discord-ipc.ts";

/** Hands an activity to the Discord client on this computer, and keeps looking for one while there is none. */

/** Discord takes five activities in twenty seconds. */
export const MIN_INTERVAL = 4000;
export const RETRY = 20_000;

const LONGEST_REASON = 300;

type Options = {
  clientId: string;
  log?: (sentence: string) => void;
  /** The sockets to try now, in order. */
  candidates?: () => string[];
};

export type PresenceClient = {
  clientId: string;
  set(activity: object): void;
  /** Discord drops the activity when its socket closes. A later `set` connects again. */
  stop(): void;
};

/** Windows' pipes can't be looked for without using them up. */
const presentSockets = (): string[] =>
  socketPaths().filter((path) => process.platform === "win32" || existsSync(path));

const open = (path: string): Promise<Socket | null> =>
  new Promise((done) => {
    // After an error comes the close, which is all that matters.
    const socket = connect(path, () => done(socket)).on("error", () => done(null));
  });

const reasonIn = (data: unknown): string => textOf(recordOf(data).message).slice(0, LONGEST_REASON);

export function createPresence({ clientId, log, candidates = presentSockets }: Options): PresenceClient {
  let wanted: object | null = null;
  let connection: { socket: Socket; ready: boolean; written: string | null } | null = null;
  let connecting = false;
  let timer: NodeJS.Timeout | undefined;
  let writtenAt = Number.NEGATIVE_INFINITY;

  function updateAfter(wait: number): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      update();
    }, wait);
  }

  function attach(socket: Socket): void {
    const own = { socket, ready: false, written: null };
    connection = own;
    const decode = createDecoder((op, data) => {
      const { evt, data: details } = recordOf(data);
      if (op === OP.PING) socket.write(encode(OP.PONG, data));
      else if (op === OP.CLOSE) {
        log?.(`Discord closed the connection: ${reasonIn(data) || "no reason given"}`);
        socket.destroy();
      } else if (evt === "READY") {
        own.ready = true;
        update();
      } else if (evt === "ERROR") {
        log?.(`Discord did not accept the activity: ${reasonIn(details) || "unknown error"}`);
      }
    });
    socket.on("data", (chunk) => {
      try {
        decode(chunk);
      } catch {
        socket.destroy();
      }
    });
    socket.on("close", () => {
      if (connection !== own) return;
      connection = null;
      if (wanted) updateAfter(RETRY);
    });
    socket.write(encode(OP.HANDSHAKE, { v: 1, client_id: clientId }));
  }

  async function findDiscord(): Promise<void> {
    connecting = true;
    let socket: Socket | null = null;
    for (const path of candidates()) {
      if (socket || !wanted) break;
      socket = await open(path);
    }
    connecting = false;
    if (!wanted) socket?.destroy();
    else if (socket) attach(socket);
    else updateAfter(RETRY);
  }

  /** The one way an activity is ever written: only the newest, and never the same twice. */
  function update(): void {
    if (!wanted) return;
    if (!connection && !connecting) void findDiscord();
    const text = JSON.stringify(wanted);
    if (!connection?.ready || connection.written === text) return;
    const now = performance.now();
    if (now < writtenAt + MIN_INTERVAL) {
      updateAfter(writtenAt + MIN_INTERVAL - now);
      return;
    }
    connection.written = text;
    writtenAt = now;
    const args = { pid: process.pid, activity: wanted };
    connection.socket.write(encode(OP.FRAME, { cmd: "SET_ACTIVITY", args, nonce: randomUUID() }));
  }

  return {
    clientId,
    set(activity) {
      wanted = activity;
      update();
    },
    stop() {
      wanted = null;
      clearTimeout(timer);
      timer = undefined;
      connection?.socket.destroy();
      connection = null;
    },
  };
}
