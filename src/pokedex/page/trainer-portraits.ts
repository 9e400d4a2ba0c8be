/** Trainers' portraits: each model is drawn once a game, one at a time, on one hidden canvas. */
import { nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import type { Viewer } from "../../turntable/page/model-viewer.ts";

const SIZE = 80;
const RELEASE_MS = 3000;

/** By game and model number; null, for a while, for a model that couldn't be drawn. */
const pictures = new Map<string, string | null>();
/** Model numbers of `game`. */
const queue = new Set<number>();
let game = "";
let viewer: Viewer | null = null;
let running = false;
let releasing: ReturnType<typeof setTimeout> | undefined;

const keyOf = (gameId: string, model: number): string => `${gameId}:${model}`;
const waitingIn = (root: ParentNode) => root.querySelectorAll<HTMLElement>("[data-portrait]:empty");

/** False while its picture isn't known. */
function fill(frame: HTMLElement, gameId: string): boolean {
  const src = pictures.get(keyOf(gameId, Number(frame.dataset.portrait)));
  if (src === undefined) return false;
  frame.classList.add("ready");
  if (src) frame.replaceChildren(Object.assign(new Image(), { src, alt: "", draggable: false }));
  return true;
}

/** A portrait for a template. It waits for `fillPortraits` unless its picture is known. */
export function portraitHtml(gameId: string, model: number | null | undefined, extra?: "small") {
  if (!model) return nothing;
  return guard([gameId, model, extra], () => {
    const frame = Object.assign(document.createElement("span"), {
      className: "se-portrait",
      ariaHidden: "true",
    });
    if (extra) frame.classList.add(extra);
    frame.dataset.portrait = String(model);
    fill(frame, gameId);
    return frame;
  });
}

/** A drive that was missing may be back when they are next shown, and the game that was asked about be chosen again. */
function forgetFailures(): void {
  for (const [key, picture] of pictures) if (!picture) pictures.delete(key);
}

async function pictureOf(model: number): Promise<string | null> {
  try {
    const trainer = await teko.storyTrainerModel(model, game);
    if (!trainer) return null;
    viewer ??= (await import("./hidden-viewer.ts")).hiddenViewer(SIZE, { portrait: true });
    viewer.setModel(trainer.model, trainer.clip);
    return viewer.portraitPicture();
  } catch (error) {
    console.warn(`Story editor: no portrait for trainer model ${model}: ${errorText(error)}`);
    return null;
  }
}

async function run(): Promise<void> {
  if (running || !queue.size) return;
  running = true;
  clearTimeout(releasing);
  for (const model of queue) {
    queue.delete(model);
    const drawnFor = game;
    if (pictures.has(keyOf(game, model))) continue;
    const picture = await pictureOf(model);
    if (drawnFor !== game) continue;
    pictures.set(keyOf(game, model), picture);
    for (const frame of waitingIn(document)) fill(frame, game);
  }
  running = false;
  releasing = setTimeout(() => {
    viewer?.dispose();
    viewer = null;
    forgetFailures();
  }, RELEASE_MS);
}

export function fillPortraits(root: ParentNode, gameId: string): void {
  if (gameId !== game) {
    queue.clear();
    forgetFailures();
  }
  game = gameId;
  for (const frame of waitingIn(root)) if (!fill(frame, game)) queue.add(Number(frame.dataset.portrait));
  void run();
}
