/*
 * Exercises both ways of unpacking, the script's reader and a spawned tar, on small archives built
 * in memory. Each test gets its own temporary folder with an empty staging folder inside, so a
 * look at the outer folder shows whether anything landed beside it. Progress texts gather in a
 * shared list that is emptied before each test. The tests of the spawned program put a shell
 * script in tar's place to choose its output and its end, so they need a Unix-like system.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { type TarEntry, tarGz } from "../../../world/port/tar.ts";
import { checkArchive } from "./archive.ts";
import { hardLinksWork, unpackScript } from "./unpack.ts";
import { nativeUnpackArgs, unpackAdvice, unpackNative } from "./unpack-native.ts";

let folder: string;
let staging: string;
let archive: string;
let phases: unknown[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "unpack-"));
  staging = join(folder, "staging");
  mkdirSync(staging);
  archive = join(folder, "tools.tar.gz");
  phases = [];
});
afterEach(() => rmSync(folder, { recursive: true }));

const progress = (_: unknown, detail?: string) => void phases.push(detail);
const inTop = (name: string) => name.startsWith("env/");

function unpack(entries: readonly TarEntry[], copyLinks = false) {
  writeFileSync(archive, tarGz(entries));
  return unpackScript(archive, staging, inTop, progress, { copyLinks });
}

/**
 * "env/bin/b" is a hard link to a symbolic link. The writer makes it a symbolic link with the same
 * text, "../lib/a.so.1", which leads to the library from env/bin as well as from env/lib. "notes"
 * lies outside "env/" and must not be unpacked.
 */
const library: TarEntry[] = [
  { name: "env/lib/" },
  { name: "env/lib/a.so.1", body: "library", mode: 0o755 },
  { name: "./env/lib/a.so", symlink: "../lib/a.so.1" },
  { name: "env/bin/a", hardlink: "env/lib/a.so.1" },
  { name: "env/bin/b", hardlink: "env/lib/a.so" },
  { name: "notes", body: "left out" },
];

test.each([false, true])("files keep their modes, times and links; links as copies: %s", async (copies) => {
  await unpack(library, copies);
  const file = statSync(join(staging, "env/lib/a.so.1"));
  // With links, the library and env/bin/a share one file, hence 2; env/bin/b is symbolic and adds
  // none. With copies each stands alone, hence 1.
  expect([file.mode & 0o777, file.mtimeMs, file.nlink]).toEqual([0o755, 1.7e12, copies ? 1 : 2]);
  expect(readFileSync(join(staging, "env/bin/a"), "utf8")).toBe("library");
  expect(readFileSync(join(staging, "env/bin/b"), "utf8")).toBe("library");
  expect(readlinkSync(join(staging, "env/lib/a.so"))).toBe("../lib/a.so.1");
  expect(readdirSync(staging)).toEqual(["env"]);
});

// The file is opened with "wx", which fails on the existing link instead of following it; the link
// is then removed and the open tried again.
test("a later entry takes the place of an earlier one, never writing through its links", async () => {
  const again: TarEntry = { name: "env/lib/a.so", body: "new" };
  await unpack([...library, again]);
  expect(readFileSync(join(staging, "env/lib/a.so"), "utf8")).toBe("new");
  expect(readFileSync(join(staging, "env/lib/a.so.1"), "utf8")).toBe("library");
});

const evil: [string, TarEntry[]][] = [
  ["a path with ..", [{ name: "env/../../out", body: "x" }]],
  ["a link out", [{ name: "env/out", symlink: "../../elsewhere" }]],
  ["an absolute link", [{ name: "env/out", symlink: "/etc/passwd" }]],
  ["a hard link out", [{ name: "env/out", hardlink: "../victim" }]],
];

test.each(evil)("%s is refused by either reader", async (_, entries) => {
  writeFileSync(join(folder, "victim"), "mine");
  const name = entries.at(-1)?.name;
  const message = `Build tool archive has a file outside its folder: ${name}`;
  // The second round meets the env folder that the first may have left, which is accepted as it is
  // a real folder.
  for (const copyLinks of [false, true]) await expect(unpack(entries, copyLinks)).rejects.toThrow(message);
  await expect(checkArchive(archive, staging, inTop)).rejects.toThrow(message);
  expect(readdirSync(folder).sort()).toEqual(["staging", "tools.tar.gz", "victim"]);
});

test("a file in the place of the folder itself is refused", async () => {
  // "env/.." passes the "env/" filter, yet resolves to the staging folder itself.
  await expect(unpack([{ name: "env/..", body: "x" }])).rejects.toThrow("outside its folder: env/..");
});

test("links that only together lead out lead nowhere", async () => {
  // From env/a/b, three steps up end at the staging folder, so the link alone is allowed. Writing
  // a file through it is refused, because a link is never taken for a folder.
  const up: TarEntry = { name: "env/a/b/up", symlink: "../../.." };
  await expect(unpack([up, { name: "env/a/b/up/file", body: "x" }])).rejects.toThrow("outside its folder");
  rmSync(join(staging, "env"), { recursive: true });
  // Followed literally, "up/../../c" would climb two levels above staging. Normalized before it is
  // written, it becomes "../c", which is env/a/c.
  await unpack([up, { name: "env/a/b/out", symlink: "up/../../c" }]);
  expect(readlinkSync(join(staging, "env/a/b/out"))).toBe("../c");
  // A hard link to a symbolic link is checked again from its new place: "../../.." from env would
  // end two levels above staging.
  await expect(unpack([up, { name: "env/moved", hardlink: "env/a/b/up" }])).rejects.toThrow(
    "outside its folder",
  );
});

test("a hard link to what the archive lacks, and a damaged archive, fail", async () => {
  const link: TarEntry = { name: "env/a", hardlink: "env/b" };
  const message = "Build tool archive is incomplete: env/a links to env/b, which it doesn't hold.";
  // With copies the missing target shows up when the copying starts, after the archive has been
  // read, and must give the same message.
  for (const copyLinks of [false, true]) await expect(unpack([link], copyLinks)).rejects.toThrow(message);
  const whole = tarGz([{ name: "env/a", body: "x".repeat(100_000) }]);
  const cut = (bytes: Uint8Array) => bytes.subarray(0, bytes.length / 2);
  // The first is a gzip stream that breaks off; the second is sound gzip around a tar that ends in
  // the middle of a file's body.
  for (const damaged of [cut(whole), gzipSync(cut(gunzipSync(whole)))]) {
    writeFileSync(archive, damaged);
    await expect(unpackScript(archive, staging, inTop, progress)).rejects.toThrow();
  }
});

/** Ours, and what the tar reader and the drive say, which are passed on as they are; so is all that gzip says. */
const REFUSED = /^(Build tool archive |TAR_[A-Z_]+: |E[A-Z]+: |invalid base256 |parsed number outside )/;

/** A header with a wrong sum is refused before anything of ours sees what it says. */
function withSoundSums(tar: Uint8Array): Buffer {
  // Works on a copy, so the caller's bytes stay as they were.
  const bytes = Buffer.from(tar);
  for (let at = 0; at + 512 <= bytes.length; at += 512) {
    const block = bytes.subarray(at, at + 512);
    // Byte 257 is where a tar header's "ustar" mark begins; a block with zero there is left alone.
    if (!block[257]) continue;
    // The sum is taken with its own eight bytes as spaces, as tar defines it. It is written as six
    // octal digits and a NUL, so 5000 becomes "011610", and the eighth byte stays a space.
    const sum = block.fill(" ", 148, 156).reduce((total, byte) => total + byte, 0);
    block.write(`${sum.toString(8).padStart(6, "0")}\0`, 148, "latin1");
  }
  return bytes;
}

test.each([
  ["its packed bytes", tarGz(library), (bytes: Uint8Array) => bytes],
  ["its entries", gunzipSync(tarGz(library)), (bytes: Uint8Array) => gzipSync(withSoundSums(bytes))],
])("an archive damaged in %s is unpacked or refused, and nothing lands outside", async (_, bytes, packed) => {
  async function read(damaged: Uint8Array): Promise<void> {
    // Each run starts with an empty staging folder, so leftovers of one damaged archive can't
    // affect the next.
    rmSync(staging, { recursive: true });
    mkdirSync(staging);
    writeFileSync(archive, packed(damaged));
    await unpackScript(archive, staging, () => true, progress).catch((error) => {
      // Errors from zlib carry codes that begin with "Z_" and count as a refusal; others go on to
      // be compared with the pattern.
      if (!error.code?.startsWith("Z_")) throw error;
    });
  }
  await standsDamage({ bytes, read, runs: 100 }, REFUSED);
  expect(readdirSync(folder).sort()).toEqual(["staging", "tools.tar.gz"]);
});

test("every thousandth file is told", async () => {
  await unpack(Array.from({ length: 2500 }, (_, n) => ({ name: `env/${n}` })));
  // The last 500 files bring no report of their own.
  expect(phases).toEqual(["Unpacking build tools… 1,000 files", "Unpacking build tools… 2,000 files"]);
});

test("a drive's hard links are tried, and nothing stays", () => {
  // A folder that doesn't exist fails at writing the probe, which gives false rather than an
  // error.
  expect([hardLinksWork(staging), hardLinksWork(join(folder, "none"))]).toEqual([true, false]);
  expect(readdirSync(staging)).toEqual([]);
});

/** Runs a script in the place of Windows' tar. */
const native = (script: string, stallMs?: number) =>
  unpackNative("/bin/sh", ["-c", script], progress, { folder: "C:\\Tools", stallMs, cwd: folder });

test("Windows' tar is told where to unpack by short paths, and reports its files", async () => {
  expect(nativeUnpackArgs(archive, staging, "msys64", folder)).toEqual([
    "-xvzf",
    "tools.tar.gz",
    "-C",
    "staging",
    "msys64",
  ]);
  // An archive outside the working folder keeps its full path.
  expect(nativeUnpackArgs("/elsewhere/a", staging, "msys64", folder)[1]).toBe("/elsewhere/a");
  writeFileSync(archive, tarGz(Array.from({ length: 1500 }, (_, n) => ({ name: `env/${n}` }))));
  await unpackNative("tar", nativeUnpackArgs(archive, staging, "env", folder), progress, { cwd: folder });
  expect(phases).toEqual(["Unpacking build tools… 1,000 files"]);
  expect(existsSync(join(staging, "env/1499"))).toBe(true);
});

const GENERAL = unpackAdvice([], "C:\\Tools");

// The first script prints four complaints and a closing line that isn't counted. The second prints
// 1 to 7 without a complaint, so the last five are told. The third dies by a signal without
// output, which leaves just the advice.
test.each([
  [
    "for n in 1 2 3 4; do echo x a$n: Access is denied.; done; echo 'tar: Error exit delayed from previous errors.'; exit 1",
    `(tar exit code 1). 4 files failed, the first: x a1: Access is denied. | x a2: Access is denied. | x a3: Access is denied. ${unpackAdvice(["denied"], "C:\\Tools")}`,
  ],
  ["seq 7; exit 2", `(tar exit code 2). 3 | 4 | 5 | 6 | 7. ${GENERAL}`],
  ["kill -9 $$", `(tar SIGKILL). ${GENERAL}`],
])("tar's failure is told with advice: %s", async (script, message) => {
  await expect(native(script)).rejects.toThrow(`Unpacking the build tools failed ${message}`);
});

test("a tar that stands still is ended", async () => {
  const message =
    "Unpacking the build tools stopped: tar named no new file for 1 s (after 2 files). Antivirus scanning or a long folder path can cause this; try again, or move the launcher to a short folder such as C:\\Games. Last file: x b";
  // "exec" puts sleep in the shell's place, so the kill ends sleep itself instead of leaving it
  // running behind a dead shell.
  await expect(native("echo x a; echo x b; exec sleep 20", 1000)).rejects.toThrow(message);
  // A program that can't be started fails with the system's own error, without advice.
  await expect(unpackNative(join(folder, "none"), [], progress)).rejects.toThrow("ENOENT");
});

test.each([
  ["x: No space left on device", "is full: free up space"],
  ["x: Permission denied: No such file or directory", "blocked writing them: allow C:\\Tools there"],
  ["x: No such file or directory", "C:\\Tools is too deep"],
  ["x: strange", "Antivirus scanning or a long folder path"],
])("%s: the advice fits", (problem, advice) => {
  // The fitting complaint comes second, which shows that the advice doesn't depend on the first
  // one alone.
  expect(unpackAdvice(["x: other", problem], "C:\\Tools")).toContain(advice);
});
