import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { afterEach, describe, expect, test } from "vitest";
import { type Refusal, type ReportServer, startReportServer } from "../../../world/servers/report-server.ts";
import { endpoint, fitText, message, type Report, readBounded, send } from "./log-report.ts";

const report: Report = {
  id: "0a1b2c3d",
  kind: "step",
  label: "Build game",
  error: "It broke: ```oops```",
  at: Date.UTC(2026, 0, 2),
  note: "",
  contact: "ann",
  game: "Pokémon Colosseum 1.0",
  launcher: "0.1.0 · stable",
  system: "linux 6 · x64 · vulkan",
};

test("a huge log is read without its middle", async () => {
  const folder = mkdtempSync(join(tmpdir(), "report-"));
  const file = join(folder, "log");
  const KIB = 1024;
  writeFileSync(file, "start");
  truncateSync(file, 300 * KIB);
  const read = async (limit: number) => Buffer.concat(await readBounded(file, limit)).toString();
  expect((await read(300 * KIB)).length).toBe(300 * KIB);
  const text = await read(200 * KIB);
  const note = `\n[… ${100 * KIB} bytes of the log left out …]\n`;
  expect([text.indexOf(note), text.length]).toEqual([64 * KIB, 200 * KIB + note.length]);
  rmSync(folder, { recursive: true });
});

test("a log is cut between lines, and a long line between characters", async () => {
  const folder = mkdtempSync(join(tmpdir(), "report-"));
  const file = join(folder, "log");
  for (const line of ["make /home/Zoë/Größe\n", `${"ポ".repeat(5000)}\n`]) {
    // Each time one byte further.
    for (const before of ["", "x", "xx"]) {
      writeFileSync(file, before + line.repeat(300_000 / Buffer.byteLength(line)));
      const text = Buffer.concat(await readBounded(file, 100_000)).toString();
      const fitted = await fitText("a.log", readFileSync(file, "utf8"), 200);
      expect(text + gunzipSync(fitted.data)).not.toContain("\uFFFD");
      if (line.length < 100) expect(text).toMatch(/Größe\n\n\[… \d+ bytes of the log left out …\]\nmake/);
    }
  }
  rmSync(folder, { recursive: true });
});

describe("a log fitted to a budget", () => {
  /** Lines that gzip can't make much smaller. */
  const log = Array.from({ length: 4000 }, () => randomBytes(30).toString("base64")).join("\n");

  test("goes as it is, or compressed, when that is enough", async () => {
    expect(await fitText("a.log", "short", 5)).toMatchObject({ name: "a.log", size: 5, cut: 0 });
    const repeated = await fitText("a.log", "x".repeat(10_000), 100);
    expect(repeated).toMatchObject({ name: "a.log.gz", size: 10_000, cut: 0 });
  });

  test("else keeps its start and as much of its end as fits, from a whole line on", async () => {
    const fitted = await fitText("a.log", log, 50_000);
    expect(fitted.name).toBe("a.log.gz");
    expect(fitted.data.length).toBeLessThanOrEqual(50_000);
    expect(fitted.data.length).toBeGreaterThan(35_000);
    const text = gunzipSync(fitted.data).toString();
    const note = `\n[… ${fitted.cut} bytes of the log left out to fit the upload …]\n`;
    const [head, tail] = text.split(note) as [string, string];
    expect([log.startsWith(head), log.endsWith(`\n${tail}`)]).toEqual([true, true]);
    expect(head.length + tail.length + fitted.cut).toBe(log.length);
  });

  test("says so when nothing would fit", async () => {
    const { name, data, cut } = await fitText("a.log", log, 10);
    expect(Buffer.from(data).toString()).toBe(
      `The log (${log.length} bytes) could not be made small enough to send.`,
    );
    expect([name, cut]).toEqual(["a.log", log.length]);
  });
});

test("the message names the failure, the game and the computer, and calls nobody", () => {
  const files = [{ name: "launcher.log.gz", data: new Uint8Array(), size: 900, cut: 500 }];
  const sent = message({ ...report, note: `@everyone ${"n".repeat(2000)}` }, files);
  const [embed] = sent.embeds;
  expect(sent.allowed_mentions).toEqual({ parse: [] });
  expect(embed).toMatchObject({ title: "Failed: Build game", timestamp: "2026-01-02T00:00:00.000Z" });
  expect(embed!.description).toBe(
    `**What they were doing**\n@everyone ${"n".repeat(1489)}…\n\n` +
      "**Error**\n```\nIt broke: ˋˋˋoopsˋˋˋ\n```\n\n" +
      "*500 bytes from the middle of the 900-byte log were left out to fit.*",
  );
  expect(embed!.fields.map(({ name }) => name)).toEqual(["Game", "Launcher", "System", "Contact"]);
  const manual = message({ ...report, kind: "manual", error: "", contact: "" }, []).embeds[0]!;
  expect([manual.title, manual.description]).toEqual(["Logs sent from Settings", "*No description given.*"]);
  expect(manual.fields.map(({ name }) => name)).toEqual(["Game", "Launcher", "System", "Task"]);
});

test("reports go to the room server unless another place is named", () => {
  expect(endpoint({ TEKO_TELEMETRY_URL: "http://x//" })).toBe("http://x/v1/report");
  expect(endpoint({ TEKO_TELEMETRY_URL: "http://x", TEKO_REPORT_URL: "http://y/z" })).toBe("http://y/z");
});

describe("sending", () => {
  let server: ReportServer;
  afterEach(() => server.close());
  const sendTo = async (options: { limit?: number; refusals?: Refusal[] }, log = "one\ntwo\n") => {
    server = await startReportServer(options);
    return send({
      fetch,
      url: server.url,
      report,
      log,
      crashReport: "boom",
      settings: { renderer: "vulkan" },
    });
  };

  test("brings the log, the crash report and the settings", async () => {
    const { id, bytes } = await sendTo({});
    const [received] = server.reports;
    expect([id, bytes]).toEqual([report.id, received!.size]);
    expect(received!.files.map(({ name, text }) => [name, text])).toEqual([
      ["launcher.log", "one\ntwo\n"],
      ["crash-report.log", "boom"],
      ["settings.json", '{\n  "renderer": "vulkan"\n}'],
    ]);
    expect(received!.message.embeds[0]!.title).toBe("Failed: Build game");
  });

  test("cuts the log down for a server that takes less", async () => {
    const log = randomBytes(6 * 1024 * 1024).toString("base64");
    await sendTo({ limit: 4 * 1024 * 1024 }, log);
    expect(server.tries()).toBe(3);
    expect(server.reports[0]!.files[0]!.text).toContain("left out to fit the upload");
  });

  test.each<[what: string, refusals: Refusal[], sentence: string, tries: number]>([
    ["too large at every size", Array(3).fill({ status: 413 }), "too large to send, even cut down.", 3],
    ["a long wait", [{ status: 429, retryAfter: 60 }], "Too many reports were sent from here just now.", 1],
    ["a second wait", Array(2).fill({ status: 429, retryAfter: 0.01 }), "Too many reports", 2],
    ["a broken server", [{ status: 500 }], "(the server answered 500)", 1],
  ])("gives up on %s", async (_, refusals, sentence, tries) => {
    await expect(sendTo({ refusals })).rejects.toThrow(sentence);
    expect(server.tries()).toBe(tries);
  });

  test("waits as the server asks, then tries again", async () => {
    await sendTo({ refusals: [{ status: 429, retryAfter: 0.05 }] });
    expect([server.tries(), server.reports.length]).toEqual([2, 1]);
  });

  test("without a connection says so", async () => {
    server = await startReportServer();
    const offline = () => Promise.reject(new Error("net::ERR_INTERNET_DISCONNECTED"));
    await expect(send({ fetch: offline, url: server.url, report, log: "", settings: {} })).rejects.toThrow(
      "Couldn't send the logs: net::ERR_INTERNET_DISCONNECTED. Check your connection and try again.",
    );
  });
});
