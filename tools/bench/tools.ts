/** How fast the build tools are downloaded and unpacked, against the system's own programs. */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fetchVerified } from "../../src/build/tools/download.ts";
import { unpackScript } from "../../src/build/tools/unpack.ts";
import { tarGz } from "../../world/port/tar.ts";
import { startServer } from "../../world/servers/server.ts";
import type { Row } from "../measuring.ts";

/** The least time of several runs, each in an empty folder, in milliseconds. */
async function fastest(folder: string, run: (place: string) => unknown, runs = 5): Promise<number> {
  // Infinite at first, so that the first run's time is taken whatever it is.
  let least = Number.POSITIVE_INFINITY;
  for (let n = 0; n < runs; n++) {
    // Each run uses the same path. `mkdirSync` throws if the folder still exists, so it has to be
    // removed before the next run.
    const place = join(folder, "place");
    mkdirSync(place);
    const start = performance.now();
    await run(place);
    // The clock is read before the folder is removed, so clearing up isn't counted.
    least = Math.min(least, performance.now() - start);
    rmSync(place, { recursive: true });
  }
  return least;
}

async function unpacking(folder: string): Promise<Row> {
  const archive = join(folder, "tools.tar.gz");
  // The files spread over 1,400 folders and have from 20 to 819 lines. File 1000, for example, is
  // `env/include/0/6/1000.h`, and as 37,000 % 800 is 200 it has 220 lines.
  const files = Array.from({ length: 20_000 }, (_, n) => ({
    name: `env/include/${n % 200}/${n % 7}/${n}.h`,
    body: `#define NUMBER ${n}\n`.repeat(20 + ((n * 37) % 800)),
  }));
  writeFileSync(archive, tarGz(files));
  const theirs = await fastest(folder, (place) => execFileSync("tar", ["-xzf", archive, "-C", place]));
  const ours = await fastest(folder, (place) =>
    unpackScript(
      archive,
      place,
      () => true,
      () => {},
    ),
  );
  return { name: "Unpacking build tools of 20,000 files, against tar", value: ours / theirs, goal: 2 };
}

/**
 * The body is served from memory by a server in this process, while `sha256sum` reads the same
 * bytes from a file. Our side also has to write the download into its folder, which the other side
 * doesn't.
 */
async function downloading(folder: string): Promise<Row> {
  // 256 << 20 is 268,435,456 bytes, filled by repeating the text.
  const body = Buffer.alloc(256 << 20, "build tools ");
  const file = join(folder, "download");
  writeFileSync(file, body);
  const digest = createHash("sha256").update(body).digest("hex");
  const server = await startServer({ "/tools": { body } });
  // The server is closed even if a run throws.
  try {
    const theirs = await fastest(folder, () => execFileSync("sha256sum", [file]));
    const address = server.url("/tools");
    const ours = await fastest(folder, (place) => fetchVerified(address, join(place, "tools"), digest));
    return { name: "Downloading and hashing 256 MB, against sha256sum", value: ours / theirs, goal: 1.5 };
  } finally {
    await server.close();
  }
}

export async function tools(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-tools-"));
  // The second starts only once the first is done, so neither slows the other.
  return [await unpacking(folder), await downloading(folder)];
}
