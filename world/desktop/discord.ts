import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Discord's desktop client, as far as a program on the same computer meets it. */

type Frame = { op: number; body: { client_id?: string; args?: { activity: Record<string, unknown> } } };

export function discordFrame(op: number, body: unknown): Buffer {
  const text = Buffer.from(typeof body === "string" ? body : JSON.stringify(body));
  return Buffer.concat([new Uint8Array(Uint32Array.of(op, text.length).buffer), text]);
}

export async function startDiscord() {
  // Apart from the world's folder: a socket's path may be only about a hundred bytes long.
  const folder = mkdtempSync(join(tmpdir(), "discord-"));
  const path = join(folder, "discord-ipc-0");
  const sockets = new Set<Socket>();
  const heard: Frame[] = [];
  const manner = { answers: true };

  const server = createServer((socket) => {
    sockets.add(socket);
    let held = Buffer.alloc(0);
    socket.on("error", () => {}).on("close", () => sockets.delete(socket));
    socket.on("data", (chunk) => {
      held = Buffer.concat([held, chunk]);
      while (held.length >= 8 && held.length >= 8 + held.readUInt32LE(4)) {
        const [op, end] = [held.readUInt32LE(0), 8 + held.readUInt32LE(4)];
        heard.push({ op, body: JSON.parse(held.toString("utf8", 8, end)) });
        held = held.subarray(end);
        if (op === 0 && manner.answers) socket.write(discordFrame(1, { cmd: "DISPATCH", evt: "READY" }));
      }
    });
  });
  // On Windows Discord's pipes belong to the whole computer, so a world there goes without.
  if (process.platform !== "win32") await new Promise<void>((listening) => server.listen(path, listening));

  return {
    // Not XDG_RUNTIME_DIR, where the desktop's own display and sound are found too.
    env: { TEMP: folder },
    shipped: { "discord-apps.json": { colosseum: "1001", xd: "1002" } },
    path,
    /** Every frame it has been sent. */
    heard,
    /** Without `answers` it takes connections and says nothing. */
    manner,
    activities: () => heard.flatMap(({ body }) => body?.args?.activity ?? []),
    connections: () => sockets.size,
    send(bytes: Uint8Array): void {
      for (const socket of sockets) socket.write(bytes);
    },
    close(): void {
      for (const socket of sockets) socket.destroy();
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
