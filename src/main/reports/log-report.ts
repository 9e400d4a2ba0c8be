/*
 * Packs a session's log, an optional crash report and the settings into one multipart request and
 * posts it. `send` drives this: for a budget it prepares the attachments, describes them in the
 * message, wraps both as one body and posts that. Only status 413 leads on to the next, smaller
 * budget, for which the attachments are built and compressed anew. The log alone is fitted to the
 * budget; the other files go whole and lessen what the log may take. The order of the file list
 * matters, since the message and the multipart body both number attachments by their place in it.
 */
import { randomBytes } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { recordOf } from "../../rules/values.ts";
import { type Fetch, jsonOf } from "../outside.ts";
import { endpoint as roomServer } from "../room-server/address.ts";
import {
  gzip,
  LINE_SEARCH,
  type LongText,
  partOf,
  readBounded as readLong,
  sizeOf,
  toCharacter,
  toLine,
} from "./long-text.ts";

/**
 * A session's log as one message to the developers' chat channel. A log too big for it is compressed,
 * then cut in the middle: its start says what was run on what, its end where it failed.
 */

const KIB = 1024;
const MIB = 1024 * KIB;

/** For all attachments together; the later ones for a server that takes less. */
const BUDGETS = [9 * MIB, 7 * MIB, 3.5 * MIB];
/**
 * Used in three ways: the most that is kept of a log's start, the start kept when a huge file is
 * read, and the least budget a log is given however large the other files are.
 */
const HEAD = 64 * KIB;
/**
 * A larger file loses its middle while it is read. `fitText` then sees the shortened text, so the
 * sizes it reports are of that text and not of the file.
 */
const READ_LIMIT = 256 * MIB;
/** The message around the attachments. */
const OVERHEAD = 16 * KIB;

export type ReportKind = "crash" | "step" | "manual";

export type Report = {
  id: string;
  kind: ReportKind;
  label: string;
  error: string;
  at: number;
  note: string;
  contact: string;
  game: string;
  launcher: string;
  system: string;
};

type Attachment = {
  name: string;
  data: Uint8Array;
  /** Of a fitted text: its whole size, and how much of its middle was left out. */
  size?: number;
  cut?: number;
};

export const endpoint = (env: NodeJS.ProcessEnv = process.env): string =>
  env.TEKO_REPORT_URL || `${roomServer(env)}/v1/report`;

export const newId = (): string => randomBytes(4).toString("hex");

export const readBounded = async (file: string, limit = READ_LIMIT): Promise<LongText> =>
  (await readLong(file, limit, HEAD)).text;

/** The head and tail of a text that together keep about `keep` bytes, with a note of what is missing. */
function withoutMiddle(text: LongText, keep: number): { shorter: LongText; cut: number } {
  // The start gets half of `keep` but no more than HEAD, and the end gets the rest. Of 1,000,000
  // bytes with `keep` at 100,000, `head` is 50,000 and `tail` begins at 950,000. Both then move
  // forward, `head` past a split character and `tail` to a new line, so what is kept only comes
  // near `keep`.
  let head = Math.min(HEAD, Math.floor(keep / 2));
  let tail = sizeOf(text) - (keep - head);
  head += toCharacter(partOf(text, head, head + 4));
  tail += toLine(partOf(text, tail, tail + LINE_SEARCH));
  const cut = tail - head;
  const note = Buffer.from(`\n[… ${cut} bytes of the log left out to fit the upload …]\n`);
  return { shorter: [...partOf(text, 0, head), note, ...partOf(text, tail)], cut };
}

export async function fitText(
  name: string,
  given: string | LongText,
  budget: number,
): Promise<Required<Attachment>> {
  // Encoded first, because budgets count bytes and a string's length doesn't.
  const text = typeof given === "string" ? [Buffer.from(given)] : given;
  const size = sizeOf(text);
  if (size <= budget) return { name, data: Buffer.concat(text), size, cut: 0 };
  // When the result is over budget, `data` is null but `size` is still the full compressed size,
  // which the next guess needs.
  const whole = await gzip(text, budget);
  if (whole.data) return { name: `${name}.gz`, data: whole.data, size, cut: 0 };

  // Assumes that the shortened text compresses about as well as the last one, less a tenth for
  // error. If 100 MiB pack to 18 MiB and the budget is 9 MiB, the next try keeps 45 MiB.
  const next = (kept: number, packed: number) => Math.floor(((kept * budget) / packed) * 0.9);
  let keep = next(size, whole.size);
  // Each try cuts the original text again, never the shortened one, so there is one note and `cut`
  // counts from the whole log.
  for (let tries = 0; tries < 8 && keep > 0; tries++) {
    const { shorter, cut } = withoutMiddle(text, keep);
    const packed = await gzip(shorter, budget);
    if (packed.data) return { name: `${name}.gz`, data: packed.data, size, cut };
    keep = next(keep, packed.size);
  }
  // The other files still go out. With `cut` equal to `size`, the message says that the whole log
  // is missing.
  const sorry = `The log (${size} bytes) could not be made small enough to send.`;
  return { name, data: Buffer.from(sorry), size, cut: size };
}

type Contents = { log: string | LongText; crashReport?: string | null; settings: unknown };

async function prepareFiles(contents: Contents, budget: number): Promise<Attachment[]> {
  const others: Attachment[] = [];
  if (contents.crashReport) {
    others.push({ name: "crash-report.log", data: Buffer.from(contents.crashReport) });
  }
  others.push({ name: "settings.json", data: Buffer.from(JSON.stringify(contents.settings, null, 2)) });
  const taken = others.reduce((sum, { data }) => sum + data.length, 0);
  // The log comes first. With a budget of 3.5 MiB (3,670,016 bytes) and 100,000 bytes of other
  // files, it may take 3,553,632 bytes. HEAD as the lower bound keeps the budget positive when the
  // other files use it all up.
  return [await fitText("launcher.log", contents.log, Math.max(HEAD, budget - taken - OVERHEAD)), ...others];
}

/**
 * The ellipsis counts towards the limit: "abcdef" clipped to 4 becomes "abc…".
 */
const clip = (text: string, limit: number): string =>
  text.length > limit ? `${text.slice(0, limit - 1)}…` : text;

const KIND_TITLE: Readonly<Record<ReportKind, string>> = {
  crash: "Game crash",
  step: "Launcher step failed",
  manual: "Logs sent from Settings",
};
const COLORS: Readonly<Record<ReportKind, number>> = { crash: 0xd94848, step: 0xe0902a, manual: 0x5865f2 };

function description(report: Report, log: Attachment | undefined): string {
  const heading = report.kind === "manual" ? "What's wrong" : "What they were doing";
  // Backticks in the error are replaced, or three in a row would end the code block early. An
  // empty error and a `cut` of 0 are falsy and drop out in the filter below.
  const parts = [
    report.note ? `**${heading}**\n${clip(report.note, 1500)}` : "*No description given.*",
    report.error && `**Error**\n\`\`\`\n${clip(report.error.replaceAll("```", "ˋˋˋ"), 1400)}\n\`\`\``,
    log?.cut && `*${log.cut} bytes from the middle of the ${log.size}-byte log were left out to fit.*`,
  ];
  return clip(parts.filter(Boolean).join("\n\n"), 4096);
}

/** What Discord's webhooks take. */
export function message(report: Report, files: readonly Attachment[]) {
  const { kind, label } = report;
  // Empty values are filtered out below. A failed step has its label in the title, so Task stays
  // empty for it.
  const fields = {
    Game: report.game,
    Launcher: report.launcher,
    System: report.system,
    Task: kind === "step" ? "" : label,
    Contact: clip(report.contact, 100),
  };
  return {
    username: "Quarn Launcher reports",
    // Nothing a player writes may call anyone.
    allowed_mentions: { parse: [] },
    embeds: [
      {
        title: clip(kind === "step" && label ? `Failed: ${label}` : (KIND_TITLE[kind] ?? "Report"), 256),
        description: description(
          report,
          files.find(({ cut }) => cut),
        ),
        color: COLORS[kind] ?? COLORS.manual,
        fields: Object.entries(fields)
          .filter(([, value]) => value)
          .map(([name, value]) => ({ name, value: clip(value, 1024), inline: true })),
        footer: { text: `Report ${report.id}` },
        timestamp: new Date(report.at || Date.now()).toISOString(),
      },
    ],
    attachments: files.map(({ name }, id) => ({ id, filename: name })),
  };
}

/** Built whole, so that it goes through the system's proxy as one body. */
function multipart(payload: unknown, files: readonly Attachment[]): { body: Buffer; contentType: string } {
  // Random, so that the attached data won't contain the line that separates the parts.
  const boundary = `----quarn${randomBytes(12).toString("hex")}`;
  const part = (headers: string[], body: Uint8Array | string) => [
    Buffer.from(`--${boundary}\r\n${headers.join("\r\n")}\r\n\r\n`),
    typeof body === "string" ? Buffer.from(body) : body,
    Buffer.from("\r\n"),
  ];
  // `files[i]` has to carry the same number as the `id` in the message's `attachments`, which
  // holds because both come from the same array.
  const body = Buffer.concat([
    ...part(
      ['Content-Disposition: form-data; name="payload_json"', "Content-Type: application/json"],
      JSON.stringify(payload),
    ),
    ...files.flatMap(({ name, data }, i) =>
      part(
        [
          `Content-Disposition: form-data; name="files[${i}]"; filename="${name}"`,
          `Content-Type: ${name.endsWith(".gz") ? "application/gzip" : "text/plain; charset=utf-8"}`,
        ],
        data,
      ),
    ),
    Buffer.from(`--${boundary}--\r\n`),
  ]);
  return { body, contentType: `multipart/form-data; boundary=${boundary}` };
}

type Post = { fetch: Fetch; url: string };

/** Posts a body, once more when the server asks to wait a little. Answers the last status. */
async function post({ fetch, url }: Post, body: Buffer, contentType: string): Promise<number> {
  for (let attempt = 1; ; attempt++) {
    let reply: Response;
    try {
      reply = await fetch(url, {
        method: "POST",
        headers: { "content-type": contentType },
        body: new Uint8Array(body),
      });
    } catch (error) {
      // Leaves `send` at once: smaller budgets are tried only after an answer.
      throw new Error(
        `Couldn't send the logs: ${(error as Error).message}. Check your connection and try again.`,
      );
    }
    if (reply.status !== 429 || attempt > 1) return reply.status;
    const answer = recordOf(await jsonOf(reply).catch(() => null));
    // A missing, zero or non-numeric value becomes 2 seconds. With 0.5 the wait is 500 ms; with 30
    // the 429 is returned without a second attempt.
    const seconds = Number(answer.retry_after) || 2;
    // The server's own limit, not worth waiting for.
    if (seconds > 10) return reply.status;
    await wait(seconds * 1000);
  }
}

function refusal(status: number): string {
  if (status === 413) return "The logs were too large to send, even cut down.";
  if (status === 429) return "Too many reports were sent from here just now. Try again in a minute.";
  return `Sending logs isn't working right now (the server answered ${status}). Try again later, or save the log from the activity log.`;
}

export async function send(
  options: Post & { report: Report } & Contents,
): Promise<{ id: string; bytes: number }> {
  const { report } = options;
  let status = 413;
  for (const budget of BUDGETS) {
    const files = await prepareFiles(options, budget);
    const { body, contentType } = multipart(message(report, files), files);
    status = await post(options, body, contentType);
    // `bytes` is the size of the whole request body, with the message and the multipart headers.
    if (status >= 200 && status < 300) return { id: report.id, bytes: body.length };
    if (status !== 413) break;
  }
  throw new Error(refusal(status));
}
