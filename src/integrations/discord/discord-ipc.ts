import { posix } from "node:path";

/** Discord's local protocol: an opcode, a length, and so many bytes of JSON. */

export const OP = { HANDSHAKE: 0, FRAME: 1, CLOSE: 2, PING: 3, PONG: 4 } as const;

const HEADER = 8;
/** The socket may lie in `/tmp`, where anybody can listen and claim four gigabytes. */
const LONGEST_BODY = 1024 * 1024;

/** Where Discord's plain, Flatpak and Snap builds, and Vesktop's Flatpak, keep their socket. */
const SUBFOLDERS = [
  "",
  "app/com.discordapp.Discord",
  "app/com.discordapp.DiscordCanary",
  "snap.discord",
  "snap.discord-canary",
  ".flatpak/dev.vencord.Vesktop/xdg-run",
];

export function encode(op: number, data: unknown): Buffer {
  const body = Buffer.from(JSON.stringify(data));
  const header = Buffer.alloc(HEADER);
  header.writeUInt32LE(op, 0);
  header.writeUInt32LE(body.length, 4);
  return Buffer.concat([header, body]);
}

function dataOf(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString());
  } catch {
    return null;
  }
}

/** Takes the bytes as they come and hands on whole frames; fails on a frame that is too long to be Discord's. */
export function createDecoder(onFrame: (op: number, data: unknown) => void): (chunk: Uint8Array) => void {
  let held = Buffer.alloc(0);
  return (chunk) => {
    held = Buffer.concat([held, chunk]);
    while (held.length >= HEADER) {
      const [op, length] = [held.readUInt32LE(0), held.readUInt32LE(4)];
      if (length > LONGEST_BODY) throw new Error("Discord sent a frame that is too long.");
      if (held.length < HEADER + length) return;
      const body = held.subarray(HEADER, HEADER + length);
      held = held.subarray(HEADER + length);
      onFrame(op, dataOf(body));
    }
  };
}

/** Most likely first. */
export function socketPaths(platform: string = process.platform, env = process.env): string[] {
  const names = Array.from({ length: 10 }, (_, number) => `discord-ipc-${number}`);
  if (platform === "win32") return names.map((name) => `\\\\?\\pipe\\${name}`);
  const bases = new Set([env.XDG_RUNTIME_DIR, env.TMPDIR, env.TMP, env.TEMP, "/tmp"]);
  const folders = [...bases].flatMap((base) => (base ? SUBFOLDERS.map((sub) => posix.join(base, sub)) : []));
  return names.flatMap((name) => folders.map((folder) => posix.join(folder, name)));
}
