import { button, element } from "../../page/dom.ts";
import { currentPage } from "../../page/navigation.ts";
import { current } from "../../page/record.ts";
import type { GameId } from "../../settings/games.ts";
import { layout, type StageMeasure } from "./play-stage.ts";

/** Measures the Play page, places the stage's parts on it and moves them from where they were. */

export const GAME_IDS = ["colosseum", "xd"] as const satisfies readonly GameId[];

const root = document.documentElement;
const page = element("page-home");
const column = element("play-column");
const headline = element("play-headline");
const playPanel = element("play-panel");
const setupPanel = element("setup-panel");
const modelBanners = element("model-banners");

export const gameButton = (game: GameId) => button(`choose-${game}`);
const artOf = (game: GameId) => element(`${game}-art`);
const logoOf = (game: GameId) => element<HTMLImageElement>(`${game}-logo`);

export const shownGame = (): GameId => (root.dataset.stage === "xd" ? "xd" : "colosseum");

/** The chosen game's Steam banner, where there is one. */
function steamBanner(): HTMLElement | null {
  const banner = element("add-to-steam");
  return !banner.hidden && banner.getBoundingClientRect().height > 0 ? banner : null;
}

function aspectOf(game: GameId): number {
  const logo = logoOf(game);
  return logo.hidden || !logo.naturalHeight ? 0 : logo.naturalWidth / logo.naturalHeight;
}

/** The page as it stands now, or null when there is nothing to measure. */
function stageGeometry(): (StageMeasure & { origin: { x: number; page: number } }) | null {
  // Asked first: any measure would lay out whichever page is showing.
  if (!current() || currentPage() !== "play") return null;
  const [W, H] = [root.clientWidth, root.clientHeight];
  if (!W || !H || !page.clientHeight) return null;
  const { left, top } = column.getBoundingClientRect();
  // Where Play stands, also while it is still on its way there.
  const playLeft = left + playPanel.offsetLeft;
  // Nor may a logo or its words lie under the banners above it.
  const above = [...modelBanners.children]
    .map((one) => one.getBoundingClientRect())
    .filter((box) => box.height);
  const banner = steamBanner()?.getBoundingClientRect();
  const panel = !setupPanel.hidden;
  return {
    W,
    H,
    pageTop: top + page.scrollTop,
    active: shownGame(),
    panel,
    aspect: { colosseum: aspectOf("colosseum"), xd: aspectOf("xd") },
    play: {
      left: Math.min(playLeft, ...above.map((box) => box.left)),
      right: Math.max(playLeft + playPanel.offsetWidth, ...above.map((box) => box.right)),
      top: Math.min(playPanel.offsetTop, ...above.map((box) => box.top - top)),
    },
    visibleBottom: page.clientHeight - 8,
    banner: banner
      ? { left: banner.left, right: banner.right, top: banner.top - top, bottom: banner.bottom - top }
      : null,
    band: panel ? Number.parseFloat(getComputedStyle(column).paddingTop) : 0,
    headlineHeight: headline.offsetHeight,
    origin: { x: element("game-buttons").getBoundingClientRect().left, page: left },
  };
}

const px = (value: number) => `${Math.round(value * 10) / 10}px`;

function placeHeadline(measure: NonNullable<ReturnType<typeof stageGeometry>>) {
  const places = layout(measure);
  const place = places.headline;
  headline.style.left = px((place?.cx ?? places[measure.active].cx) - measure.origin.page);
  headline.style.top = place ? px(place.top) : "";
  headline.style.maxWidth = place ? px(place.maxWidth) : "";
  headline.classList.toggle("placed", place !== undefined);
  return places;
}

/** How wide the headline is on one line. */
function headlineWidth(): number {
  const { maxWidth } = headline.style;
  headline.style.maxWidth = "none";
  const width = headline.offsetWidth;
  headline.style.maxWidth = maxWidth;
  return width;
}

/** Places the logos and the headline. False when the Play page can't be measured. */
export function layoutPlayStage(full = true): boolean {
  const banner = steamBanner();
  if (full) banner?.classList.remove("compact");
  const measure = stageGeometry();
  if (!measure) return false;
  let places = placeHeadline(measure);

  if (full && banner && measure.panel && places.headline && headlineWidth() > places.headline.maxWidth) {
    banner.classList.add("compact");
    return layoutPlayStage(false);
  }
  const height = headline.offsetHeight;
  if (places.headline && Math.abs(height - measure.headlineHeight) > 1)
    places = placeHeadline({ ...measure, headlineHeight: height });

  for (const game of GAME_IDS) {
    const { cx, cy, w, h } = places[game];
    const { style } = gameButton(game);
    style.left = px(cx - measure.origin.x);
    style.top = px(cy - h / 2);
    style.width = px(w);
    artOf(game).style.height = px(h);
  }
  root.toggleAttribute("data-placed", true);
  return true;
}

const TWEEN = { duration: 750, easing: "cubic-bezier(.7, 0, .25, 1)" };
const reducedMotion = matchMedia("(prefers-reduced-motion: reduce)");
let stageAnimations: Animation[] = [];

const parts = (): HTMLElement[] => [
  ...GAME_IDS.flatMap((game) => [artOf(game), element(`${game}-mark`)]),
  headline,
  setupPanel,
  playPanel,
];

/** From where a part was to where it stands. */
function way(part: HTMLElement, start: string): Keyframe[] {
  // The headline would cross the logos: it comes when they have passed.
  const unseen = part === headline ? [{ opacity: 0 }, { opacity: 0, offset: 0.7 }] : [{}];
  return [{ ...unseen[0], transform: start }, ...unseen.slice(1), { transform: "none" }];
}

/** How far the running move has come, to go on from there. */
function running(): { elapsed: number; progress: number } | null {
  const animation = stageAnimations.find(({ playState }) => playState === "running");
  const elapsed = Number(animation?.currentTime ?? 0);
  const progress = animation?.effect?.getComputedTiming().progress ?? 1;
  return elapsed > 0 && progress < 0.9 ? { elapsed, progress } : null;
}

const rounded = (value: number, digits: number) => Number(value.toFixed(digits));

/**
 * Changes the page and moves the stage's parts from where they were. A change that comes while they still
 * move can be carried: it ends together with that move.
 */
export function tweenPlayStage(change: () => void, carry = false): void {
  // Nothing moves before the page was drawn once; the drawing itself places everything at its end.
  if (!root.hasAttribute("data-placed")) {
    change();
    return;
  }
  const wanted = currentPage() === "play" && !reducedMotion.matches;
  const before = wanted ? parts().map((part) => part.getBoundingClientRect()) : [];
  const carried = carry ? running() : null;
  for (const animation of stageAnimations) animation.cancel();
  stageAnimations = [];
  change();
  if (!layoutPlayStage() || !wanted) return;

  const keep = carried ? 1 / (1 - carried.progress) : 1;
  parts().forEach((part, index) => {
    const [from, to] = [before[index], part.getBoundingClientRect()];
    if (!from?.width || !to.width) return;
    const dx = from.left + from.width / 2 - to.left - to.width / 2;
    const dy = from.top + from.height / 2 - to.top - to.height / 2;
    const grown = part.matches(".art") ? from.width / to.width - 1 : 0;
    if (Math.abs(dx) < 0.5 && Math.abs(dy) < 0.5 && Math.abs(grown) < 0.002) return;
    const start = `translate(${rounded(dx * keep, 2)}px, ${rounded(dy * keep, 2)}px) scale(${rounded(1 + grown * keep, 4)})`;
    const animation = part.animate(way(part, start), TWEEN);
    if (carried) animation.currentTime = carried.elapsed;
    stageAnimations.push(animation);
  });
}

/** What stood here before the page was left stands here again, without another entrance. */
export function skipEntrances(): void {
  for (const animation of column.getAnimations({ subtree: true })) {
    if (animation.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY) animation.finish();
  }
}

/** Keeps the stage placed when the window, the panel under Play or a logo changes size. */
export function watchStage(): void {
  const observer = new ResizeObserver(() => {
    if (!page.clientHeight) return;
    layoutPlayStage();
    // The open log takes its height from the page; Play is what the player needs next.
    page.scrollTop = page.scrollHeight;
  });
  // Play's panel makes room for a task by its padding.
  for (const part of [page, setupPanel, playPanel, modelBanners])
    observer.observe(part, { box: "border-box" });
  for (const game of GAME_IDS) logoOf(game).addEventListener("load", () => layoutPlayStage());
}
