/** The Jukebox's own window. The music goes there with its place, and comes back when the window closes. */
import type { Sender } from "../main/bridge.ts";
import { broadcast } from "../main/events.ts";
import { bringForward, openSideWindow } from "../main/window/window.ts";
import { jukeboxStopWorker } from "./lanes.ts";
import { aged, type DatedSnapshot, type Snapshot, snapshotOf } from "./snapshot.ts";

const SIZE = { width: 1100, height: 760, minWidth: 640, minHeight: 480 };

/** Its page draws itself from the state record, plays and shows music, and may ask nothing else. */
const MAY_ASK =
  /^(state|window-state|window-toggle-full-screen|pokedex(-model|-clip)?|jukebox-.+|soundtrack-.+)$/;

let own: Sender["window"] = null;
let handOver: DatedSnapshot | null = null;
let report: DatedSnapshot | null = null;

const jukeboxWindow = (): Sender["window"] => (own && !own.isDestroyed() ? own : null);
const dated = (snapshot: unknown): DatedSnapshot => ({
  snapshot: snapshotOf(snapshot),
  at: performance.now(),
});

export const jukeboxWindowOpen = (): boolean => jukeboxWindow() !== null;

export function openJukeboxWindow(snapshot: unknown): true {
  if (jukeboxWindow()) {
    bringForward(jukeboxWindow());
    return true;
  }
  handOver = dated(snapshot);
  report = null;
  jukeboxStopWorker();
  const window = openSideWindow({
    name: "jukebox",
    title: "Quarn Launcher: Jukebox",
    size: SIZE,
    mayAsk: (channel) => MAY_ASK.test(channel),
  });
  own = window;
  window.on("closed", () => {
    if (own === window) own = null;
    jukeboxStopWorker();
    broadcast("jukebox-window", { open: false, handoff: aged(report, performance.now()) });
    report = null;
  });
  broadcast("jukebox-window", { open: true, handoff: null });
  return true;
}

export function takeHandOver(): Snapshot | null {
  const snapshot = aged(handOver, performance.now());
  handOver = null;
  return snapshot;
}

export function takeReport({ window }: Sender, snapshot: unknown): void {
  if (window && window === jukeboxWindow()) report = dated(snapshot);
}

/** The launcher's page closes its player when it hears of the window, which by then may be waiting for its song. */
export function closePlayer({ window }: Sender): void {
  if (!jukeboxWindow() || window === jukeboxWindow()) jukeboxStopWorker();
}

export function closeJukeboxWindow(): true {
  jukeboxWindow()?.close();
  return true;
}

/** A game starts, and would share the sound device with the music. */
export function stopWindowMusic(): void {
  handOver = null;
  report = null;
  jukeboxWindow()?.webContents.send("jukebox-stop");
}
