/** The Purification Chamber on a canvas. It draws only while it is in front and there is something to dance to. */

import { remember, remembered } from "../../../page/storage.ts";
import type { GameId } from "../../../settings/games.ts";
import { type Frame, SETTLE_MS } from "../../dance/conductor.ts";
import type { ListeningSource } from "../../dance/ear.ts";
import type { Role } from "../../dance/hall.ts";
import { createQuality } from "../../dance/quality.ts";
import { clamp } from "../../study/spectrum.ts";
import type { Framing } from "./camera.ts";
import { createLayers } from "./layers.ts";
import { hasGraphicsCard } from "./projector.ts";
import { createScreen } from "./screen.ts";
import { createShow, type Performer } from "./show.ts";

const QUALITY_KEY = "teko.jukebox.chamber.quality";
const FIRST_GAP_MS = 16;
/** A slow frame moves things no further than this many seconds, so nothing jumps. */
const LONGEST_STEP = 0.1;

export type Chamber = {
  /** Takes over the model's HD images. */
  cast(role: Role, performer: Performer): void;
  wake(): void;
  frame(framing: Framing): void;
  /** Gives the canvas's context up for good. */
  dispose(): void;
};

/** The canvas takes the size of `box`. Throws where there is no 3D context. */
export function createChamber(
  canvas: HTMLCanvasElement,
  box: HTMLElement,
  game: GameId,
  listen: () => ListeningSource | null,
  /** A window of its own is there to be left on another screen, so it dances on behind others. */
  ownWindow: boolean,
): Chamber {
  const hasCard = hasGraphicsCard();
  const screen = createScreen(canvas, hasCard);
  const show = createShow(game, screen.wipeTrails);
  const layers = createLayers(show);
  const { conductor } = show;
  const size = { width: 0, height: 0 };
  const quality = createQuality(
    Number(remembered(QUALITY_KEY, hasCard ? ["3", "2", "1", "0"] : ["0", "1", "2", "3"])),
    matchMedia("(prefers-reduced-motion: reduce)").matches,
    (tier) => {
      remember(QUALITY_KEY, String(tier));
      screen.fit(size.width, size.height, quality.tier());
    },
  );
  const frame: Frame = { now: 0, step: 0, still: false };
  const ended = new AbortController();
  let behind = false;
  let preparing = 0;
  let requested = 0;
  let lastFrame = 0;
  const isIdle = (): boolean => Boolean(box.hidden) || document.hidden || behind || preparing > 0;

  function draw(now: number, still: boolean): void {
    if (!size.width || preparing) return;
    const gap = lastFrame ? now - lastFrame : FIRST_GAP_MS;
    lastFrame = frame.now = now;
    frame.step = clamp(gap / 1000, 0, LONGEST_STEP);
    frame.still = still;
    if (!still) quality.judge(gap);
    show.advance(listen(), frame, quality.tier().lamps);
    layers.update();
    screen.draw(show, frame, quality.tier());
  }

  function tick(now: number): void {
    requested = 0;
    if (isIdle()) return;
    if (!screen.isBusy() && !quality.tooSoon(now - lastFrame)) {
      draw(now, false);
      if (!conductor.hasDancers() || now - conductor.lastSound > 2 * SETTLE_MS) {
        if (!listen()?.playing()) return;
        conductor.lastSound = now;
      }
    }
    requested = requestAnimationFrame(tick);
  }

  /** A chamber that is woken dances for a while even in silence. */
  function wake(): void {
    if (requested || isIdle() || ended.signal.aborted) return;
    conductor.lastSound = performance.now();
    requested = requestAnimationFrame(tick);
  }

  function resize(): void {
    const { clientWidth: width, clientHeight: height } = box;
    if (!width || !height || (width === size.width && height === size.height)) return;
    Object.assign(size, { width, height });
    screen.fit(width, height, quality.tier());
    show.view.resize(width, height);
    draw(performance.now(), true);
  }

  /** What is new in the hall gets its shading programs beside the page, which would stand still for a second. */
  async function prepare(): Promise<void> {
    preparing++;
    // What can't be made ahead is made by the first picture.
    await screen.prepare(show).catch(() => {});
    preparing--;
    if (ended.signal.aborted) return;
    lastFrame = 0;
    draw(performance.now(), true);
    wake();
  }

  function setBehind(isBehind: boolean): void {
    behind = isBehind && !ownWindow;
    wake();
  }

  const { signal } = ended;
  document.addEventListener("visibilitychange", wake, { signal });
  window.addEventListener("blur", () => setBehind(true), { signal });
  window.addEventListener("focus", () => setBehind(false), { signal });
  const sizes = new ResizeObserver(resize);
  sizes.observe(box);
  resize();
  void prepare();

  return {
    wake,
    cast(role, performer) {
      show.cast(role, performer);
      void prepare();
    },
    frame(framing) {
      show.view.frame(framing);
      wake();
    },
    dispose() {
      ended.abort();
      cancelAnimationFrame(requested);
      sizes.disconnect();
      show.dispose();
      layers.clear();
      screen.dispose();
    },
  };
}
