import { type Fetch, jsonOf } from "../../main/outside.ts";

/** The count of players online that the room server keeps. */

/** The server counts a launcher as online for two intervals after its last heartbeat. */
const INTERVAL = 10 * 60_000;
/** The server's own count can be a minute old. */
export const REFRESH_REST = 60_000;

export type HeartbeatValues = {
  installId: string;
  launcherVersion: string;
  gameVersion?: string | null;
  availableVersion?: string | null;
  channel: string;
  playing: unknown;
};

export const payload = (
  values: HeartbeatValues,
  platform: string = process.platform,
  arch: string = process.arch,
) => ({
  installId: values.installId,
  launcherVersion: values.launcherVersion,
  gameVersion: values.gameVersion || null,
  availableVersion: values.availableVersion || null,
  platform,
  arch,
  channel: values.channel,
  playing: Boolean(values.playing),
});

export type OnlineCount = { online: number; playing: number };

export function onlineCount(body: unknown): OnlineCount | null {
  const { online, playing } = (body ?? {}) as Record<string, unknown>;
  const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
  return isCount(online) ? { online, playing: isCount(playing) ? playing : 0 } : null;
}

type ReporterOptions = {
  /** The room server's base address. */
  url: string;
  fetch: Fetch;
  /** Asked at every tick: players who don't share usage still see the count. */
  sharing: () => boolean;
  getPayload: () => HeartbeatValues;
  onCount: (count: OnlineCount) => void;
  intervalMs?: number;
  now?: () => number;
};

export type Reporter = ReturnType<typeof createReporter>;

export function createReporter(options: ReporterOptions) {
  const { url, sharing, getPayload, onCount, intervalMs = INTERVAL, now = () => performance.now() } = options;
  let timer: NodeJS.Timeout | null = null;
  let lastTick = Number.NEGATIVE_INFINITY;

  function ask(): Promise<Response> {
    if (!sharing()) return options.fetch(`${url}/v1/online`);
    return options.fetch(`${url}/v1/heartbeat`, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(payload(getPayload())),
    });
  }

  async function tick(): Promise<void> {
    lastTick = now();
    try {
      const reply = await ask();
      const count = reply.ok ? onlineCount(await jsonOf(reply)) : null;
      if (count) onCount(count);
    } catch {
      // Offline: the last count stays.
    }
  }

  return {
    tick,
    async start(): Promise<void> {
      if (timer) return;
      timer = setInterval(tick, intervalMs);
      await tick();
    },
    async refresh(): Promise<void> {
      if (now() - lastTick >= REFRESH_REST) await tick();
    },
    stop(): void {
      if (timer) clearInterval(timer);
      timer = null;
    },
  };
}
