import { execFile } from "node:child_process";
import { chmod, mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unzipEntry } from "../formats/zip.ts";
import { renameRetrying } from "../main/files/busy-files.ts";
import { removeFolder } from "../main/files/files.ts";
import { readArchive } from "./tools/archive.ts";
import { fetchVerified } from "./tools/download.ts";

/** The program that keeps what the renderer's compiler made: ccache's own release, downloaded on first use. */

export const VERSION = "4.14.2";

const RELEASE = `https://github.com/ccache/ccache/releases/download/v${VERSION}`;

type CcacheAsset = {
  name: string;
  /** The archive's digest. Without one there is nothing to download: what isn't verified never runs. */
  sha256: string;
  /** The program inside the archive. */
  entry: string;
};

const asset = (system: string, form: string, program: string, sha256: string): CcacheAsset => ({
  name: `ccache-${VERSION}-${system}.${form}`,
  entry: `ccache-${VERSION}-${system}/${program}`,
  sha256,
});

export const ASSETS: Readonly<Record<string, CcacheAsset>> = {
  // A static program, which runs on any distribution.
  linux: asset("linux-x86_64-musl-static", "tar.gz", "ccache", ""),
  darwin: asset("darwin", "tar.gz", "ccache", ""),
  win32: asset("windows-x86_64", "zip", "ccache.exe", ""),
};

/** ccache takes its own name from its file's, so the version is told by the folder. */
export const ccacheIn = (folder: string, platform: string): string =>
  join(folder, "bin", VERSION, platform === "win32" ? "ccache.exe" : "ccache");

const works = (program: string): Promise<boolean> =>
  new Promise((answer) => {
    execFile(program, ["--version"], { timeout: 15_000, windowsHide: true }, (error, stdout) =>
      answer(!error && stdout.includes(`ccache version ${VERSION}`)),
    );
  });

async function programIn(archive: string, entry: string): Promise<Uint8Array> {
  if (archive.endsWith(".zip")) return unzipEntry(archive, entry);
  const pieces: Buffer[] = [];
  await readArchive(
    archive,
    (name) => name === entry,
    (found) => void found.on("data", (piece) => pieces.push(piece)),
  );
  if (!pieces.length) throw new Error(`The archive has no ${entry}.`);
  return Buffer.concat(pieces);
}

export type PrepareCcache = {
  log: (line: string) => void;
  platform?: string;
  download?: typeof fetchVerified;
  assets?: typeof ASSETS;
};

/** The program in the caches' folder, downloaded when it isn't there or doesn't run. Fails with a clause. */
export async function prepareCcache(folder: string, options: PrepareCcache): Promise<string> {
  const { log, platform = process.platform, download = fetchVerified, assets = ASSETS } = options;
  const wanted = assets[platform];
  if (!wanted?.sha256) throw new Error("there is none for this system");
  const program = ccacheIn(folder, platform);
  if (await works(program)) return program;

  await mkdir(dirname(program), { recursive: true });
  const staging = await mkdtemp(join(folder, ".download-"));
  try {
    log("Setting up the compiler cache, which makes later game builds faster…");
    const archive = join(staging, wanted.name);
    await download(`${RELEASE}/${wanted.name}`, archive, wanted.sha256, undefined, {
      name: "compiler cache",
    }).catch((error: Error) => {
      throw new Error(`its download failed (${error.message})`);
    });
    const unpacked = join(staging, "ccache");
    await writeFile(unpacked, await programIn(archive, wanted.entry));
    await chmod(unpacked, 0o755);
    await renameRetrying(unpacked, program);
  } finally {
    await removeFolder(staging).catch(() => {});
  }
  if (!(await works(program))) {
    await rm(program, { force: true });
    throw new Error("it does not run on this computer");
  }
  const bin = join(folder, "bin");
  const older = (await readdir(bin)).filter((name) => name !== VERSION);
  for (const name of older) await removeFolder(join(bin, name)).catch(() => {});
  return program;
}
