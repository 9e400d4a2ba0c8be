import { type ReceivedReport, readReport } from "../report-server.ts";
import type { Frame } from "./frame.ts";

/** Counts the launchers that send heartbeats, beside the `others` that this world's people would be. */
export function serveUsage(frame: Frame, others = { online: 0, playing: 0 }): void {
  const playing = new Map<unknown, boolean>();
  const count = () => ({
    body: {
      online: others.online + playing.size,
      playing: others.playing + [...playing.values()].filter(Boolean).length,
    },
  });
  frame.get(/^\/v1\/online$/, count);
  frame.post(/^\/v1\/heartbeat$/, ({ body }) => {
    playing.set(body.installId, body.playing === true);
    return count();
  });
}

/** Gives the list that the players' log reports go into. */
export function serveReports(frame: Frame): ReceivedReport[] {
  const reports: ReceivedReport[] = [];
  frame.post(/^\/v1\/report$/, ({ bytes, headers }) => {
    reports.push(readReport(bytes, headers["content-type"] ?? ""));
    return { body: {} };
  });
  return reports;
}
