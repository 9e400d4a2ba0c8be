import { serveBattles } from "./rooms/battle-rooms.ts";
import { hostStory } from "./rooms/coop-rival.ts";
import { serveCoop } from "./rooms/coop-rooms.ts";
import { openFrame } from "./rooms/frame.ts";
import { seatRivals } from "./rooms/rivals.ts";
import { serveTrades } from "./rooms/trades.ts";
import { serveReports, serveUsage } from "./rooms/usage.ts";

export type RoomServer = Awaited<ReturnType<typeof startRoomServer>>;

/** The room server, all of it on one address. Each service is a file in `rooms/` and a line here. */
export async function startRoomServer({ rivals }: { rivals?: { commit: string } } = {}) {
  const frame = await openFrame();
  const battles = serveBattles(frame);
  const coop = serveCoop(frame);
  if (rivals) hostStory(frame, rivals.commit);
  serveUsage(frame, rivals ? { online: 4, playing: 4 } : undefined);
  return {
    ...frame,
    env: { TEKO_TELEMETRY_URL: frame.url },
    reports: serveReports(frame),
    battles,
    rivals: rivals ? seatRivals(frame, battles.rooms) : null,
    coop,
    trades: serveTrades(frame, rivals !== undefined),
  };
}
