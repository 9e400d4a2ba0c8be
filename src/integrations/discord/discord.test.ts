import { setTimeout as reallyAfter } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { discordFrame, startDiscord } from "../../../world/desktop/discord.ts";
import { createPresence, MIN_INTERVAL, type PresenceClient, RETRY } from "./discord.ts";
import { createDecoder, socketPaths } from "./discord-ipc.ts";

let discord: Awaited<ReturnType<typeof startDiscord>>;
let client: PresenceClient;
let sockets: string[];
let logged: string[];

beforeEach(async () => {
  discord = await startDiscord();
  // The clock behind performance is faked too, because the client measures its writing interval
  // with it.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  // The server doesn't listen on the first path, so each search has to get past a failed
  // connection.
  sockets = [`${discord.path}-stale`, discord.path];
  logged = [];
  client = createPresence({ clientId: "7", log: (line) => logged.push(line), candidates: () => sockets });
});
afterEach(() => {
  client.stop();
  discord.close();
  vi.useRealTimers();
});

/** Waits for the sockets while the client's clock stands still. */
async function until(done: () => unknown): Promise<void> {
  while (!done()) await reallyAfter(2);
}

/** Once Discord has its ping back, it has all that was written before. */
async function allHeard(): Promise<void> {
  // The client answers a ping with the same data, and a socket keeps its order, so whatever was
  // written earlier has arrived before this pong.
  const mark = { at: discord.heard.length };
  discord.send(discordFrame(3, mark));
  await until(() => discord.heard.slice(mark.at).some(({ op }) => op === 4));
  expect(discord.heard.at(-1)).toEqual({ op: 4, body: mark });
}

test("only the newest activity goes out, four seconds after the last, and never twice", async () => {
  client.set({ n: 1 });
  await until(() => discord.activities().length);
  expect(discord.heard[0]).toEqual({ op: 0, body: { v: 1, client_id: "7" } });
  expect(discord.heard[1]).toMatchObject({
    op: 1,
    body: { cmd: "SET_ACTIVITY", args: { pid: process.pid } },
  });
  client.set({ n: 2 });
  client.set({ n: 3 });
  vi.advanceTimersByTime(MIN_INTERVAL - 1);
  await allHeard();
  expect(discord.activities()).toEqual([{ n: 1 }]);
  // The timer fires after the first millisecond and writes n 3. The rest lets another full
  // interval pass, so only the comparison with the last written text can hold back the repeated n
  // 3.
  vi.advanceTimersByTime(1 + MIN_INTERVAL);
  client.set({ n: 3 });
  await allHeard();
  expect(discord.activities()).toEqual([{ n: 1 }, { n: 3 }]);

  client.stop();
  await until(() => discord.connections() === 0);
  // Stopping must leave no retry behind, even though the socket closes afterwards.
  expect(vi.getTimerCount()).toBe(0);
});

test("a Discord that starts late, refuses or hangs up is met again after twenty seconds", async () => {
  const present = sockets;
  sockets = [];
  // With no paths to try, the search ends without awaiting and sets its retry timer before set
  // returns. Restoring the sockets on the next line therefore can't help the first attempt.
  client.set({ n: 1 });
  sockets = present;
  vi.advanceTimersByTime(RETRY);
  await until(() => discord.activities().length === 1);

  discord.send(discordFrame(1, { evt: "ERROR", data: { message: "bad art" } }));
  discord.send(discordFrame(2, "no JSON"));
  await until(() => vi.getTimerCount() === 1);
  expect(logged).toEqual([
    "Discord did not accept the activity: bad art",
    "Discord closed the connection: no reason given",
  ]);
  vi.advanceTimersByTime(RETRY);
  // A new connection has written nothing yet, so the same activity goes out again.
  await until(() => discord.activities().length === 2);
});

test("a frame that claims more than a mebibyte ends the connection", async () => {
  client.set({ n: 1 });
  await until(() => discord.activities().length);
  // Only the eight header bytes are sent: the length is refused before any body arrives.
  discord.send(new Uint8Array(Uint32Array.of(1, 2 ** 20 + 1).buffer));
  await until(() => discord.connections() === 0);
});

test("frames are whole however their bytes arrive", () => {
  const frames: unknown[] = [];
  const decode = createDecoder((...frame) => frames.push(frame));
  const bytes = Buffer.concat([discordFrame(1, { a: "é" }), discordFrame(3, "")]);
  // Single bytes split the headers and the two-byte é; the whole buffer afterwards holds two
  // frames in one chunk.
  for (const byte of bytes) decode(Uint8Array.of(byte));
  decode(bytes);
  expect(frames).toEqual([
    [1, { a: "é" }],
    [3, null],
    [1, { a: "é" }],
    [3, null],
  ]);
});

test("every folder's first socket is tried before any second one", () => {
  const paths = socketPaths("linux", { XDG_RUNTIME_DIR: "/run/user/1", TMPDIR: "/tmp", TMP: "" });
  // Ten socket names in two distinct base folders with six subfolders each make 120; /tmp counts
  // once, though it is also the fallback. Index 6 starts the second base and index 12 the second
  // socket name.
  expect(paths).toHaveLength(120);
  expect([paths[1], paths[6], paths[12]]).toEqual([
    "/run/user/1/app/com.discordapp.Discord/discord-ipc-0",
    "/tmp/discord-ipc-0",
    "/run/user/1/discord-ipc-1",
  ]);
  expect(socketPaths("win32")[9]).toBe("\\\\?\\pipe\\discord-ipc-9");
});
