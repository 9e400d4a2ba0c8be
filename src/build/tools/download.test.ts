import { createHash } from "node:crypto";
import dns from "node:dns";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type Answers, startServer, type WorldServer } from "../../../world/servers/server.ts";
import { type DownloadOptions, fetchVerified, hashFile } from "./download.ts";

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
  expect(readdirSync(folder)).toEqual(["tools.tar.gz"]);
  expect(new Set(percents).size).toBe(percents.length);
  expect(percents.at(-1)).toBe(99);
  expect(server.requests[0]?.headers["user-agent"]).toBe("teko-launcher-build-tools");
});

test("without a length the progress is unknown", async () => {
  const percents: unknown[] = [];
  await fetch({ body: BODY, noLength: true }, {}, percents);
  expect(percents).toEqual([undefined]);
});

test("a broken, a changed and a silent download each start again from the beginning", async () => {
  const file = await fetch([{ body: BODY, breakAfter: 5000 }, { body: "other" }, { body: BODY }]);
  expect(readFileSync(file).equals(BODY)).toBe(true);
  expect(waits).toEqual([2000, 4000]);
  await fetch([{ body: BODY, stallAfter: 5000 }, { body: BODY }], { silenceMs: 100 }, [], "/silent");
  expect(waits).toHaveLength(3);
});

const looped = { redirect: "/tools" };
test.each<[string, Answers, DownloadOptions, number]>([
  ["Build tool download returned HTTP 404.", { status: 404 }, {}, 1],
  ["Cache download returned HTTP 503.", { status: 503 }, { name: "cache" }, 3],
  ["Too many download redirects.", looped, {}, 9],
  ["Build tool download timed out.", { body: BODY, stallAfter: 0 }, { silenceMs: 50 }, 3],
  [`The build tool download stopped at 7 of ${BODY.length} bytes.`, { body: BODY, breakAfter: 7 }, {}, 3],
  ["Downloaded build tools failed their SHA-256 check.", { body: "other" }, {}, 3],
  ["The cache download failed its MD5 check.", { body: "other" }, { name: "cache", algorithm: "md5" }, 3],
])("%s", async (message, answers, options, requests) => {
  await expect(fetch(answers, options)).rejects.toThrow(message);
  expect(server.count("/tools")).toBe(requests);
  expect(readdirSync(folder)).toEqual([]);
});

type Answer = (error: Error | null, addresses: dns.LookupAddress[]) => void;

test.each<[string, string, (answer: Answer) => void]>([
  ["a host that never answers", "Build tool download timed out.", () => {}],
  [
    "a host whose addresses all refuse",
    "Build tool download could not reach host.invalid:1 (connect ECONNREFUSED 127.0.0.1:1). Check your internet connection.",
    (answer) =>
      answer(
        null,
        ["127.0.0.1", "127.0.0.2"].map((address) => ({ address, family: 4 })),
      ),
  ],
])("%s is told in words", async (_what, message, lookUp) => {
  vi.spyOn(dns, "lookup").mockImplementation(((_host: string, _options: object, answer: Answer) =>
    lookUp(answer)) as typeof dns.lookup);
  const options = { wait, silenceMs: 50 };
  const download = fetchVerified(
    "https://host.invalid:1/tools",
    join(folder, "tools"),
    DIGEST,
    () => {},
    options,
  );
  await expect(download).rejects.toThrow(message);
  vi.restoreAllMocks();
});
