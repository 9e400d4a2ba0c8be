import type { Events } from "../main/events.ts";
import type { Teko } from "../page/bridge.ts";
import { type Channel, EVENTS, methodOf, REQUESTS, type ResultOf, subscriptionOf } from "./channels.ts";

/** What the bridge needs of the shell's preload script. */
type Wire = {
  invoke(channel: Channel, ...args: unknown[]): Promise<unknown>;
  subscribe(event: keyof Events, callback: (payload: unknown) => void): void;
  /** The path of a file dropped on the page; empty, or a failure, when it has none. */
  pathOf(file: File): string;
  zoomFactor(): number;
};

/** Makes the page's bridge: one method a request channel, one subscription a pushed event. */
export function makeTeko(wire: Wire): Teko {
  const bridge: Record<string, unknown> = {};
  for (const channel of Object.keys(REQUESTS) as Channel[]) {
    bridge[methodOf(channel)] = (...args: unknown[]) => wire.invoke(channel, ...args);
  }
  for (const event of Object.keys(EVENTS) as (keyof Events)[]) {
    bridge[subscriptionOf(event)] = (callback: (payload: unknown) => void) => wire.subscribe(event, callback);
  }

  const droppedPath = (file: File): string | null => {
    try {
      return wire.pathOf(file) || null;
    } catch {
      return null;
    }
  };

  const special: Partial<Teko> = {
    jukeboxRender: (id, lane = "now", most = 0) =>
      wire.invoke("jukebox-render", id, lane, most) as Promise<ResultOf<"jukebox-render">>,
    replaysImport: (paths) =>
      wire.invoke("replays-import", paths || null) as Promise<ResultOf<"replays-import">>,
    replaysShow: async (file) => void (await wire.invoke("replays-show", file || null)),
    async importDolphinSave(files) {
      const paths = files ? [files].flat().map(droppedPath) : null;
      if (paths?.includes(null)) throw new Error("Drop .gci files from your computer.");
      return (await wire.invoke("import-dolphin-save", paths)) as ResultOf<"import-dolphin-save">;
    },
    onJukeboxWindow: (callback) =>
      wire.subscribe("jukebox-window", (payload) => {
        const { open, handoff } = payload as Events["jukebox-window"];
        callback(open, handoff);
      }),
    droppedPath,
    zoomFactor: wire.zoomFactor,
  };
  return { ...bridge, ...special } as Teko;
}
