import { createHash, type Hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { open, rm } from "node:fs/promises";
import { get as getHttp, type IncomingMessage } from "node:http";
import { get as getHttps } from "node:https";
import { pipeline } from "node:stream/promises";
import { renameRetrying } from "../../main/files/rename.ts";
import { httpError, type RetryOptions, retrying } from "../../main/retry.ts";

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MOST_REDIRECTS = 8;
const SILENCE_MS = 30_000;
/** How much may come in while the drive writes what came before. */
const WRITE_BYTES = 4 << 20;

type Progress = (percent: number | undefined) => void;

export type DownloadOptions = Pick<RetryOptions, "wait" | "onRetry"> & {
  algorithm?: "sha256" | "md5";
  /** What is downloaded, as the messages name it. */
  name?: string;
  silenceMs?: number;
};

export async function hashFile(file: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(file, { highWaterMark: 1 << 20 }), hash);
  return hash.digest("hex");
}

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
  { algorithm = "sha256", name = "build tool", silenceMs = SILENCE_MS }: DownloadOptions,
): Promise<string> {
  const title = name.charAt(0).toUpperCase() + name.slice(1);
  const answer = await request(new URL(address), title, silenceMs);
  const total = Number(answer.headers["content-length"] ?? 0);
  const hash = createHash(algorithm);
  const part = `${destination}.part`;
  try {
    const received = await save(answer, part, { total, hash, onProgress });
    if (total && received !== total)
      throw new Error(`The ${name} download stopped at ${received} of ${total} bytes.`);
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
  }
  return destination;
}

/** Writes and hashes what comes; the bytes received, which are fewer than `total` when the server hung up. */
async function save(
  answer: IncomingMessage,
  part: string,
  { total, hash, onProgress }: { total: number; hash: Hash; onProgress: Progress },
): Promise<number> {
  let received = 0;
  let reported: number | undefined | null = null;
  async function* counted(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      hash.update(chunk);
      received += chunk.length;
      const percent = total ? Math.min(99, Math.floor((100 * received) / total)) : undefined;
      if (percent !== reported) onProgress(percent);
      reported = percent;
      yield chunk;
    }
  }
  // An older part file would keep its own, perhaps wider, permissions.
  await rm(part, { force: true });
  const file = await open(part, "wx", 0o600);
  try {
    await pipeline(counted(answer), file.createWriteStream({ highWaterMark: WRITE_BYTES }));
  } catch (error) {
    // A server that hangs up early is told by the byte count, in words the player understands.
    if ((error as NodeJS.ErrnoException).code !== "ECONNRESET" || received >= total) throw error;
  } finally {
    await file.close();
  }
  return received;
}

/** The answer that holds the file: redirects are followed here, and aren't tries. */
async function request(address: URL, title: string, silenceMs: number): Promise<IncomingMessage> {
  let at = address;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const answer = await ask(at, title, silenceMs);
    const status = answer.statusCode ?? 0;
    if (status === 200) return answer;
    answer.resume();
    const next = answer.headers.location;
    if (!REDIRECTS.has(status) || !next)
      throw httpError(`${title} download returned HTTP ${status}.`, status);
    at = new URL(next, at);
  }
  throw Object.assign(new Error("Too many download redirects."), { permanent: true });
}

function ask(address: URL, title: string, silenceMs: number): Promise<IncomingMessage> {
  return new Promise((answered, failed) => {
    let answer: IncomingMessage | undefined;
    // Set before there is a connection, the limit also ends a wait for one.
    const options = { headers: { "User-Agent": "teko-launcher-build-tools" }, timeout: silenceMs };
    const call = getFrom(address)(address, options, (incoming) => {
      answer = incoming;
      // The reader meets the error too, even when it comes before the reading starts.
      incoming.on("error", () => {});
      answered(incoming);
    });
    const silence = new Error(`${title} download timed out.`);
    call.on("error", (error) => failed(error === silence ? error : unreachable(error, address, title)));
    // Ending the request alone would tell the reader only of a lost connection, not of the silence.
    call.on("timeout", () => (answer ?? call).destroy(silence));
  });
}

function unreachable(error: NodeJS.ErrnoException, { host }: URL, title: string): Error {
  // A host with several addresses that all fail gives an error without a message of its own.
  const { message } = error instanceof AggregateError ? (error.errors[0] as Error) : error;
  const told = `${title} download could not reach ${host} (${message}). Check your internet connection.`;
  return Object.assign(new Error(told, { cause: error }), { code: error.code });
}

/** Plain HTTP is for a server on this very computer only, as the generated world has one. */
function getFrom({ protocol, hostname }: URL): typeof getHttps {
  if (protocol === "https:") return getHttps;
  if (protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(hostname)) return getHttp;
  throw Object.assign(new Error("Downloads need an https:// address."), { permanent: true });
}
