/*
 * Runs an HTTP server that collects multipart log reports for its caller to inspect. Each request
 * is read to its end by `bodyOf`, then refused or accepted; `readReport` takes an accepted body
 * apart, and the result joins `reports`, the same array that the caller holds. Neither path nor
 * method is looked at.
 */
import { createServer, type IncomingMessage } from "node:http";
import { gunzipSync } from "node:zlib";
import { openOnLoopback } from "./server.ts";

/** A log report as the developers would receive it. */
export type ReceivedReport = {
  message: { embeds: { title: string; description: string; fields: { name: string; value: string }[] }[] };
  files: { name: string; type: string; text: string }[];
  size: number;
};

export type ReportServer = {
  url: string;
  reports: ReceivedReport[];
  /** How often a report was tried, taken or not. */
  tries: () => number;
  close: () => Promise<void>;
};

/** What the next tries are refused with; afterwards reports are taken. */
export type Refusal = { status: number; retryAfter?: number };

/** The room server's report endpoint: takes reports up to a size, as Discord does. */
export async function startReportServer(
  options: { limit?: number; refusals?: Refusal[] } = {},
): Promise<ReportServer> {
  const { limit = 10 * 1024 * 1024, refusals = [] } = options;
  const reports: ReceivedReport[] = [];
  let tries = 0;

  const server = createServer(async (request, response) => {
    const body = await bodyOf(request);
    // The count goes up for accepted requests too, so it walks the refusals in order: with two of
    // them, the first two tries are refused and the third falls through to the size check. A body
    // of exactly `limit` bytes still passes.
    const refusal = refusals[tries++] ?? (body.length > limit ? { status: 413 } : null);
    response.writeHead(refusal?.status ?? 200, { "content-type": "application/json" });
    if (!refusal) reports.push(readReport(body, request.headers["content-type"] ?? ""));
    response.end(JSON.stringify(refusal ? { retry_after: refusal.retryAfter } : {}));
  });
  const { address, close } = await openOnLoopback(server);
  return { url: address, reports, tries: () => tries, close };
}

export async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece as Buffer);
  return Buffer.concat(pieces);
}

export function readReport(body: Buffer, contentType: string): ReceivedReport {
  const boundary = `--${/boundary=(.+)$/.exec(contentType)?.[1]}`;
  const report: ReceivedReport = { message: { embeds: [] }, files: [], size: body.length };
  let start = body.indexOf(boundary);
  for (;;) {
    const end = body.indexOf(boundary, start + boundary.length);
    // The closing boundary ends the last part, and as no other follows it, the next turn returns.
    // A body without the boundary gives an empty report.
    if (end < 0) return report;
    // The two bytes after a boundary and the two before the next are line breaks of the framing,
    // not data; a gzipped file must not get them.
    const part = body.subarray(start + boundary.length + 2, end - 2);
    const gap = part.indexOf("\r\n\r\n");
    const headers = part.toString("utf8", 0, gap);
    const data = part.subarray(gap + 4);
    const name = /filename="([^"]*)"/.exec(headers)?.[1];
    const type = /^content-type: (.*)$/im.exec(headers)?.[1]?.trim() ?? "";
    if (name === undefined) report.message = JSON.parse(data.toString());
    else
      report.files.push({ name, type, text: (type.endsWith("gzip") ? gunzipSync(data) : data).toString() });
    start = end;
  }
}
