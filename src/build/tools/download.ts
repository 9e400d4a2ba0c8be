import { createHash, type Hash } from "node:crypto";
import { open, rm } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { fetchOutside, silenceLimit, unreachable } from "../../main/outside.ts";
import { httpError, type RetryOptions, retrying } from "../../main/retry.ts";
import { asError } from "../../main/tasks/task-error.ts";

const SILENCE_MS = 30_000;
/** How much may come in while the drive writes what came before. */
const WRITE_BYTES = 4 << 20;

type Progress = (percent: number | undefined) => void;

export type DownloadOptions = Pick<RetryOptions, "wait" | "onRetry"> & {
  algorithm?: "sha256" | "md5";
  /** What is downloaded, as the messages name it. */
  name?: string;
  /** The published size in bytes: what is longer isn't the file, and is read no further. */
  size?: number;
  silenceMs?: number;
};

/** Downloads a file, hashing it while it streams; it appears at `destination` only whole and verified. */
export function fetchVerified(
  address: string,
  destination: string,
  digest: string,
  onProgress: Progress = () => {},
  options: DownloadOptions = {},
): Promise<string> {
  const { wait, onRetry } = options;
  return retrying(() => download(address, destination, digest, onProgress, options), {
    wait,
    onRetry,
    // The drive would only be filled again.
    permanent: ({ code }) => code === "ENOSPC",
  });
}

async function download(
  address: string,
  destination: string,
  digest: string,
  onProgress: Progress,
  { algorithm = "sha256", name = "build tool", size, silenceMs = SILENCE_MS }: DownloadOptions,
): Promise<string> {
  const title = name.charAt(0).toUpperCase() + name.slice(1);
  const silence = silenceLimit(silenceMs, `${title} download timed out.`);
  const hash = createHash(algorithm);
  const part = `${destination}.part`;
  try {
    const answer = await request(new URL(address), title, silence.signal);
    const total = size ?? Number(answer.headers.get("content-length") ?? 0);
    const received = await save(answer, part, { total, hash, onProgress, silence });
    if (received < total) throw new Error(`The ${name} download stopped at ${received} of ${total} bytes.`);
    if (hash.digest("hex") !== digest) {
      throw new Error(
        name === "build tool"
          ? "Downloaded build tools failed their SHA-256 check."
          : `The ${name} download failed its ${algorithm === "md5" ? "MD5" : "SHA-256"} check.`,
      );
    }
    await renameRetrying(part, destination);
  } catch (error) {
    // Nothing goes on from it, and it can be what fills the drive.
    await rm(part, { force: true }).catch(() => {});
    throw error;
  } finally {
    silence.end();
  }
  return destination;
}

type Saving = { total: number; hash: Hash; onProgress: Progress; silence: ReturnType<typeof silenceLimit> };

/** Writes and hashes what comes; the bytes received, which are fewer than `total` when the server hung up. */
async function save(
  answer: Response,
  part: string,
  { total, hash, onProgress, silence }: Saving,
): Promise<number> {
  let received = 0;
  let reported: number | undefined | null = null;
  async function* counted() {
    try {
      for await (const chunk of answer.body ?? []) {
        silence.broken();
        hash.update(chunk);
        received += chunk.length;
        if (total && received > total) return;
        const percent = total ? Math.min(99, Math.floor((100 * received) / total)) : undefined;
        if (percent !== reported) onProgress(percent);
        reported = percent;
        yield chunk;
      }
    } catch (error) {
      silence.signal.throwIfAborted();
      // A server that hangs up early is told by the byte count, in words the player understands.
      if (received >= total) throw error;
    }
  }
  // An older part file would keep its own, perhaps wider, permissions.
  await rm(part, { force: true });
  const file = await open(part, "wx", 0o600);
  try {
    await pipeline(counted, file.createWriteStream({ highWaterMark: WRITE_BYTES }));
  } finally {
    await file.close();
  }
  return received;
}

/** The answer that holds the file, over the system's proxy and all redirects, which aren't tries. */
async function request(address: URL, title: string, signal: AbortSignal): Promise<Response> {
  requireSafe(address);
  const headers = { "User-Agent": "teko-launcher-build-tools" };
  let answer: Response;
  try {
    answer = await fetchOutside(address.href, { headers, signal });
  } catch (error) {
    if (signal.aborted) throw unreachable(address.host, "no answer");
    // The client may only say "fetch failed"; why stands in the cause.
    const { message } = asError(asError(error).cause ?? error);
    if (/redirect/i.test(message)) {
      throw Object.assign(new Error("Too many download redirects."), { permanent: true });
    }
    throw unreachable(address.host, message);
  }
  if (answer.status === 200) return answer;
  throw httpError(`${title} download returned HTTP ${answer.status}.`, answer.status);
}

/** Plain HTTP is for a server on this very computer only, as the generated world has one. */
function requireSafe({ protocol, hostname }: URL): void {
  const isHere = ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
  if (protocol === "https:" || (protocol === "http:" && isHere)) return;
  throw Object.assign(new Error("Downloads need an https:// address."), { permanent: true });
}
