/*
 * Runs fetchVerified against small servers on this computer that redirect, break off, stall,
 * answer wrongly or don't answer. Each test has its own folder, which shows whether a failed
 * download leaves anything behind. The waits between tries are recorded instead of slept through,
 * so their number also tells how many tries there were.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { createServer as createWebServer } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type Answers,
  openOnLoopback,
  startServer,
  type WorldServer,
} from "../../../world/servers/server.ts";
import { hashFile } from "../../main/files/hash-file.ts";
import { type DownloadOptions, fetchVerified } from "./download.ts";

/**
 * 12 bytes repeated 20,000 times make 240,000, so a break after 7 or 5000 bytes falls well inside
 * the file.
 */
const BODY = Buffer.from("build tools ".repeat(20_000));
const DIGEST = createHash("sha256").update(BODY).digest("hex");

let server: WorldServer;
let folder: string;
let waits: number[];

beforeEach(async () => {
  server = await startServer();
  folder = mkdtempSync(join(tmpdir(), "download-"));
  waits = [];
});
afterEach(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

const wait = async (ms: number) => {
  waits.push(ms);
};

/**
 * The digest is that of BODY whatever the server sends, so any other body must fail. Options come
 * last and can replace the recording wait.
 */
function fetch(answers: Answers, options: DownloadOptions = {}, percents: unknown[] = [], path = "/tools") {
  const address = server.serve(path, answers);
  const file = join(folder, "tools.tar.gz");
  return fetchVerified(address, file, DIGEST, (percent) => percents.push(percent), { wait, ...options });
}

test("a download follows redirects, reports each percent once and appears whole, for its owner only", async () => {
  server.serve("/moved", { body: BODY });
  const percents: number[] = [];
  const file = await fetch({ redirect: "/moved" }, {}, percents);
  expect(readFileSync(file).equals(BODY)).toBe(true);
  expect(await hashFile(file)).toBe(DIGEST);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // The part file was renamed, so nothing else is left.
  expect(readdirSync(folder)).toEqual(["tools.tar.gz"]);
  expect(new Set(percents).size).toBe(percents.length);
  // Progress is capped at 99 because the hash check and the renaming still follow the last byte.
  expect(percents.at(-1)).toBe(99);
  expect(server.requests[0]?.headers["user-agent"]).toBe("teko-launcher-build-tools");
});

test("without a length the progress is unknown", async () => {
  const percents: unknown[] = [];
  await fetch({ body: BODY, noLength: true }, {}, percents);
  // The total is 0 here, so each chunk yields undefined. It is still reported once, since the last
  // reported value starts as null.
  expect(percents).toEqual([undefined]);
});

test("a broken, a changed and a silent download each start again from the beginning", async () => {
  // Such as a hotel's login page, which its network sends in place of everything.
  const other = { body: "other", headers: { "cache-control": "max-age=600" } };
  // The first try ends short, the second is complete but has the wrong hash, the third succeeds:
  // two waits. The header would let a cache hand the wrong body to the third try as well.
  const file = await fetch([{ body: BODY, breakAfter: 5000 }, other, { body: BODY }]);
  expect(readFileSync(file).equals(BODY)).toBe(true);
  expect(waits).toEqual([2000, 4000]);
  await fetch([{ body: BODY, stallAfter: 5000 }, { body: BODY }], { silenceMs: 100 }, [], "/silent");
  expect(waits).toHaveLength(3);
});

/**
 * Leads back to itself: the first request and 20 followed redirects make 21, and the error is
 * permanent, so there is no second try.
 */
const looped = { redirect: "/tools" };
// Each row holds the message, the server's answers, the options and the number of requests
// expected at /tools. Three requests mean that the failure was retried until the tries ran out; a
// 404 is given up at once.
test.each<[string, Answers, DownloadOptions, number]>([
  ["Build tool download returned HTTP 404.", { status: 404 }, {}, 1],
  ["Cache download returned HTTP 503.", { status: 503 }, { name: "cache" }, 3],
  ["Too many download redirects.", looped, {}, 21],
  ["Build tool download timed out.", { body: BODY, stallAfter: 0 }, { silenceMs: 50 }, 3],
  [`The build tool download stopped at 7 of ${BODY.length} bytes.`, { body: BODY, breakAfter: 7 }, {}, 3],
  ["Downloaded build tools failed their SHA-256 check.", { body: "other" }, {}, 3],
  ["The cache download failed its MD5 check.", { body: "other" }, { name: "cache", algorithm: "md5" }, 3],
])("%s", async (message, answers, options, requests) => {
  await expect(fetch(answers, options)).rejects.toThrow(message);
  expect(server.count("/tools")).toBe(requests);
  // Neither the file nor its part may remain after a failure.
  expect(readdirSync(folder)).toEqual([]);
});

test("a server that can't be reached is for the player to put right", async () => {
  // Starting and closing a server yields a port on which nothing listens, so connections are
  // refused.
  const gone = await startServer();
  const address = gone.url("/tools");
  await gone.close();
  const download = fetchVerified(address, join(folder, "tools"), DIGEST, () => {}, { wait });
  await expect(download).rejects.toMatchObject({
    noReport: true,
    message: expect.stringMatching(
      /^Check your internet connection: the launcher couldn't reach 127\.0\.0\.1:\d+ \(.*ECONNREFUSED/,
    ),
  });
  expect(waits).toHaveLength(2);
});

test("so is a network that swallows all it is sent", async () => {
  // It accepts connections but sends no HTTP answer, so the silence limit strikes before there are
  // headers. That is reported as a connection problem, unlike a stall in the body, which is a
  // timeout.
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  await once(silent, "listening");
  const address = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/tools`;
  const download = fetchVerified(address, join(folder, "tools"), DIGEST, () => {}, { wait, silenceMs: 50 });
  await expect(download).rejects.toMatchObject({
    noReport: true,
    message: expect.stringMatching(/^Check your internet connection: .+ \(no answer\)\.$/),
  });
  silent.close();
});

test("what is longer than the published file is read no further", async () => {
  const left = vi.fn();
  // Sends 1 MiB without ending the answer or giving a length; the size option alone tells that
  // this exceeds 240,000 bytes. Reading stops there, and the hash check then fails.
  const endless = createWebServer((_, answer) => answer.on("close", left).write(Buffer.alloc(1 << 20)));
  const { address, close } = await openOnLoopback(endless);
  const download = fetchVerified(address, join(folder, "tools"), DIGEST, () => {}, {
    wait,
    size: BODY.length,
  });
  await expect(download).rejects.toThrow("failed their SHA-256 check");
  // One closed connection for each of three tries. The server may notice the last one after the
  // download has failed, hence the polling.
  await expect.poll(() => left.mock.calls.length).toBe(3);
  expect(readdirSync(folder)).toEqual([]);
  await close();
});
