/*
 * Checks the address, the heartbeat's contents and the reading of counts on their own, then runs a
 * whole reporter against a local server. There a hand-set clock and a sharing switch decide
 * whether a request goes out and to which path, and the collected counts show which replies were
 * accepted.
 */
import { afterEach, expect, test } from "vitest";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { endpoint } from "../../main/room-server/address.ts";
import { validInstallId } from "../../settings/install-id.ts";
import { createReporter, onlineCount, payload, REFRESH_REST } from "./telemetry.ts";

/**
 * The empty version and the number 1 are there to be converted: the payload must turn them into
 * null and true.
 */
const values = { installId: "id", launcherVersion: "1", gameVersion: "", channel: "stable", playing: 1 };
let server: WorldServer | undefined;
afterEach(() => server?.close());

test("one address moves everything", () => {
  expect(endpoint({ TEKO_TELEMETRY_URL: "http://here//" })).toBe("http://here");
  expect(endpoint({ TEKO_TELEMETRY_URL: "" })).toBe(endpoint({}));
});

test.each([
  [{ online: 5 }, { online: 5, playing: 0 }],
  [
    { online: 3, playing: "x" },
    { online: 3, playing: 0 },
  ],
  [{ online: -1, playing: 2 }, null],
  [{ online: 2.5 }, null],
  [null, null],
])("%o counts as %o", (body, count) => expect(onlineCount(body)).toEqual(count));

test("a heartbeat says nothing it doesn't know", () => {
  const sent = payload(values, "linux", "x64");
  expect(sent).toMatchObject({ gameVersion: null, availableVersion: null, playing: true, arch: "x64" });
});

test("an install id is a UUID in any case", () => {
  // The variants lose the first group, gain a letter that isn't hexadecimal, or aren't text at
  // all.
  const id = "0A1B2C3D-1234-4abc-8def-0123456789ab";
  expect([id, id.slice(9), id.replace("A", "G"), 1].map(validInstallId)).toEqual([true, false, false, false]);
});

test("players who share nothing still see the count, which outlives failures", async () => {
  // The four online replies are used in order: 7 counts, then an error status, a page that isn't
  // JSON and an oversized body are passed over. The heartbeat's 8 comes next, hence [7, 8].
  server = await startServer({
    "/v1/online": [
      { body: '{"online":7,"playing":2}' },
      { status: 500, body: '{"online":9}' },
      { body: "<html>" },
      { body: '{"online":9}'.padEnd(5 * 1024 * 1024) },
    ],
    "/v1/heartbeat": { body: '{"online":8}' },
  });
  const counts: number[] = [];
  let sharing = false;
  let now = 0;
  const reporter = createReporter({
    url: server.url(""),
    fetch,
    sharing: () => sharing,
    getPayload: () => (sharing ? values : expect.unreachable()),
    onCount: ({ online }) => counts.push(online),
    now: () => now,
  });
  await reporter.refresh();
  // One millisecond short of the rest, a refresh sends nothing; at exactly the rest it does.
  now = REFRESH_REST - 1;
  await reporter.refresh();
  expect(server.requests).toHaveLength(1);
  now = REFRESH_REST;
  await reporter.refresh();
  await reporter.tick();
  await reporter.tick();
  sharing = true;
  await reporter.tick();
  expect(counts).toEqual([7, 8]);
  await server.close();
  // Clearing it keeps the cleanup from closing the server twice.
  server = undefined;
  // The server is gone, yet start must resolve and leave the counts alone; stop then clears its
  // timer.
  await reporter.start();
  reporter.stop();
  expect(counts).toEqual([7, 8]);
});
