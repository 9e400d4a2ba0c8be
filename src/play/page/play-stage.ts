import type { GameId } from "../../settings/games.ts";

/**
 * Where the Play page's parts stand around the slanted line between the two games: pure arithmetic on what
 * was measured. Across, positions run from the window's left edge; down, from the Play page's top.
 */

/** Where the line crosses the window's middle height, in hundredths of the width, by the chosen game. */
export const SPLIT: Readonly<Record<GameId, number>> = { colosseum: 70, xd: 30 };
/** How far the line leans either way from there, in hundredths of the width. */
export const SLANT = 7;
/** Room kept from the line. */
const EDGE = 18;
/** Room kept from the window's sides. */
const SIDE = 20;
/** Room for the mark under each logo. */
const STATE = 30;
/** From that mark to the headline. */
const LINE_GAP = 10;
/** Room kept above Play and below the banner. */
const PLAY_GAP = 14;

const TOP = 6;
const STRIP_MAX = 440;
const CHOSEN_SHARE = 0.64;
const CHOSEN_MAX = 660;
const BAND_SHARE = 0.45;
const BAND_MAX = 470;
/** The middle of the chosen side, in hundredths of the width, a fifth of the way down the window. */
const MIDDLE: Readonly<Record<GameId, number>> = { colosseum: 37.1, xd: 67.1 };
/** A name in place of a logo that wasn't read. */
const NAME_ASPECT = 2.4;

type Box = { left: number; right: number };
export type StageMeasure = {
  W: number;
  H: number;
  pageTop: number;
  active: GameId;
  /** Whether the setup steps stand over the art. */
  panel: boolean;
  /** Each logo's width over its height; 0 without one. */
  aspect: Readonly<Record<GameId, number>>;
  play: Box & { top: number };
  visibleBottom: number;
  banner: (Box & { top?: number; bottom: number }) | null;
  band: number;
  headlineHeight: number;
};

type Place = { cx: number; cy: number; w: number; h: number };
type HeadlinePlace = { cx: number; top: number; maxWidth: number };
type StageLayout = Record<GameId, Place> & { headline?: HeadlinePlace };

type Range = readonly [low: number, high: number];

const lean = ({ W, H }: StageMeasure): number => (0.14 * W) / H;

/** Where the line is at a height of the page. */
export const edge = (measure: StageMeasure, y: number): number =>
  (measure.W * (SPLIT[measure.active] + SLANT)) / 100 - lean(measure) * (measure.pageTop + y);

/** What a box at that height can use of its game's side: its corner nearest the line decides. */
const span = (measure: StageMeasure, game: GameId, cy: number, h: number): Range =>
  game === "xd"
    ? [edge(measure, cy - h / 2) + EDGE, measure.W - SIDE]
    : [SIDE, edge(measure, cy + h / 2) - EDGE];

function widest(measure: StageMeasure, game: GameId, cy: number, aspect: number): number {
  const line = edge(measure, cy);
  const free = game === "xd" ? measure.W - SIDE - EDGE - line : line - EDGE - SIDE;
  return Math.max(0, free / (1 + lean(measure) / (2 * aspect)));
}

const clamp = (value: number, low: number, high: number): number =>
  Math.min(Math.max(value, low), Math.max(low, high));

function place(measure: StageMeasure, game: GameId, cy: number, size: [number, number], preferred?: number) {
  const [w, aspect] = size;
  const h = w / aspect;
  const [low, high] = span(measure, game, cy, h);
  return { cx: clamp(preferred ?? (low + high) / 2, low + w / 2, high - w / 2), cy, w, h };
}

const reaches = (measure: StageMeasure, game: GameId, box: Box, y: number): boolean =>
  game === "xd" ? box.right > edge(measure, y) - EDGE : box.left < edge(measure, y) + EDGE;

/** The heights that a game's logo and its mark can use. */
function room(measure: StageMeasure, game: GameId): Range {
  const { play, banner, visibleBottom } = measure;
  const bottom = reaches(measure, game, play, play.top)
    ? Math.min(visibleBottom, play.top - PLAY_GAP)
    : visibleBottom;
  const top = banner && reaches(measure, game, banner, banner.bottom) ? banner.bottom + PLAY_GAP : 0;
  return [top, Math.max(top, bottom)];
}

/** The headline beside the banner, while setting up. */
function besideBanner(measure: StageMeasure, game: GameId): HeadlinePlace | undefined {
  const { banner, headlineHeight } = measure;
  if (!banner || !reaches(measure, game, banner, banner.bottom)) return undefined;
  const top = banner.top ?? banner.bottom - headlineHeight;
  const [left, right] = span(measure, game, top + headlineHeight / 2, headlineHeight);
  const low = game === "xd" ? left : Math.max(left, banner.right + PLAY_GAP);
  const high = game === "xd" ? Math.min(right, banner.left - PLAY_GAP) : right;
  return { cx: (low + high) / 2, top, maxWidth: Math.max(0, high - low) };
}

export function layout(measure: StageMeasure): StageLayout {
  const { W, headlineHeight } = measure;
  const chosen = measure.active === "xd" ? "xd" : "colosseum";
  const waiting = chosen === "xd" ? "colosseum" : "xd";
  const aspectOf = (game: GameId) => (measure.aspect[game] > 0 ? measure.aspect[game] : NAME_ASPECT);
  const middle = (W * MIDDLE[chosen]) / 100;

  const placeWaiting = (): Place => {
    const [top, bottom] = room(measure, waiting);
    const aspect = aspectOf(waiting);
    const cy = (top + bottom - STATE) / 2;
    const high = Math.max(0, bottom - top - STATE);
    const w = Math.min(widest(measure, waiting, cy, aspect), aspect * high, STRIP_MAX);
    return place(measure, waiting, cy, [w, aspect]);
  };

  const aspect = aspectOf(chosen);
  if (measure.panel) {
    const h = Math.max(0, measure.band - TOP - STATE - 4);
    const free = widest(measure, chosen, TOP + h / 2, aspect) * BAND_SHARE;
    const w = Math.min(free, BAND_MAX, aspect * h);
    const logo = place(measure, chosen, TOP + w / aspect / 2, [w, aspect], middle);
    const headline = besideBanner(measure, chosen);
    return { [chosen]: logo, [waiting]: placeWaiting(), ...(headline && { headline }) } as StageLayout;
  }

  const [top, bottom] = room(measure, chosen);
  const below = STATE + LINE_GAP + headlineHeight;
  const cy = (top + bottom - below) / 2;
  const free = widest(measure, chosen, cy, aspect) * CHOSEN_SHARE;
  const w = Math.min(free, CHOSEN_MAX, aspect * Math.max(0, bottom - top - below));
  const logo = place(measure, chosen, cy, [w, aspect], middle);
  const headlineTop = logo.cy + logo.h / 2 + STATE + LINE_GAP;
  const [low, high] = span(measure, chosen, headlineTop + headlineHeight / 2, headlineHeight);
  const maxWidth = Math.max(0, Math.min(2 * (logo.cx - low), 2 * (high - logo.cx), 0.6 * W));
  return {
    [chosen]: logo,
    [waiting]: placeWaiting(),
    headline: { cx: logo.cx, top: headlineTop, maxWidth },
  } as StageLayout;
}
