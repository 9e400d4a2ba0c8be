/** The hero on the stage: their model, repainted as the colours change, and their motion. */
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { NO_3D_VIEW, type StageStatus, stage } from "../../page/parts/stage.ts";
import type { GameId } from "../../settings/games.ts";
import { createPlayback } from "../../turntable/page/playback.ts";
import type { Hero, HeroColors, ModelKind } from "../catalogue/hero-record.ts";
import { type Motion, modelFor, motionsOf } from "../catalogue/motions.ts";
import type { Prepared, References } from "../colours/prepare.ts";
import { paintsFor, recolor } from "../colours/recolor.ts";
import type { HeroModel } from "../customize/answers.ts";
import { changeLooks, chosenHero, colorsOf, draw, looks, saveFailure } from "./page-looks.ts";
import { groupLabel, motionLabel, motionNote } from "./words.ts";

type Shown = Prepared & {
  hero: Hero;
  kind: ModelKind;
  /** The texels as read: every repaint starts from them, so changes never compound. */
  originals: Uint8Array[];
  painted: Uint8Array[];
  /** What it is painted in now. */
  colors: HeroColors | null;
};

const { view, rewind, bar } = createPlayback({
  id: "customize-stage",
  label: "The hero's model. Drag or use the arrow keys to turn it, scroll to zoom.",
  draw: () => draw(),
  onContext: (there) => tell(there ? null : { kind: "failed", text: NO_3D_VIEW, retry }),
});

type OnStage = {
  shown: Shown | null;
  /** Of the chosen hero's last model. It stays while another of theirs is read, so that the panel stands still. */
  read: { id: string; refs: References; hd: number } | null;
  status: StageStatus | null;
  /** Of the clip that plays. */
  frames: number;
  note: string;
};

const EMPTY: OnStage = { shown: null, read: null, status: null, frames: 0, note: "" };
export const onStage = { ...EMPTY };

/** What the player has chosen to see. */
export const chosen = { motion: "idle", wesMoves: false };

let open = false;
let paintDue = false;
/** The number of the newest view asked for; the answers to any other are dropped. */
let request = 0;
/** The reader answers one request after another, so one that was passed over before its turn isn't made. */
let underWay: Promise<unknown> = Promise.resolve();

export function tell(next: StageStatus | null): void {
  onStage.status = next;
  draw();
}

const takesWesMoves = ({ id, playable, imported }: Hero): boolean =>
  id !== "wes" && playable !== false && !imported;

function paintNow(): void {
  const { shown } = onStage;
  paintDue = false;
  if (!shown || shown.hero.imported || shown.colors === colorsOf(shown.hero.id)) return;
  shown.colors = colorsOf(shown.hero.id);
  const paints = paintsFor(shown.hero, shown.refs, shown.colors);
  for (const [at, sorted] of shown.textures.entries()) {
    view.viewer()?.setTexels(at, recolor(shown.originals[at]!, sorted, paints, shown.painted[at]));
  }
}

/** Brings the model to the hero's colours, at most once a display frame. */
export function paint(): void {
  if (!paintDue) requestAnimationFrame(paintNow);
  paintDue = true;
}

function staged(hero: Hero, { kind, model, refs, textures }: HeroModel): Shown {
  const originals = textures.map((_, at) => model.textures[at]!.rgba.slice());
  const painted = originals.map(({ length }) => new Uint8Array(length));
  return { hero, kind, refs, textures, originals, painted, colors: null };
}

function failureOf(hero: Hero, text: string): StageStatus {
  if (!hero.imported || text === NO_3D_VIEW) return { kind: "failed", text, retry };
  // Only another model helps one that doesn't stand on two feet.
  const hopeless = text.includes("two feet");
  return { kind: "failed", text: `${text} Remove this one with Remove… below.`, ...(!hopeless && { retry }) };
}

export async function showMotion(): Promise<void> {
  const hero = chosenHero();
  if (!hero || !looks || !open) return;
  const number = ++request;
  const { motion, wesMoves } = chosen;
  const asked = { game: looks.game, wesMoves: wesMoves && takesWesMoves(hero) };
  const kind = modelFor(hero.id, motion, asked.game);
  if (onStage.shown?.hero.id !== hero.id || onStage.shown.kind !== kind) {
    onStage.shown = null;
    onStage.note = "";
    if (onStage.read?.id !== hero.id) onStage.read = null;
    view.fadeOut();
    tell({ kind: "waiting", text: `Reading ${hero.label}${hero.imported ? "" : " from your disc"}…` });
  }
  await underWay;
  if (number !== request) return;
  try {
    const answers = Promise.all([
      onStage.shown ? null : teko.heroModel(hero.id, kind),
      teko.heroClip(hero.id, motion, asked.wesMoves),
    ]);
    underWay = answers.catch(() => {});
    const [model, answer] = await answers;
    if (number !== request) return;
    if (model) {
      onStage.read = { id: hero.id, refs: model.refs, hd: model.hd };
      view.show(model.model, answer.clip);
      onStage.shown = staged(hero, model);
      paintNow();
    } else view.viewer()?.setClip(answer.clip);
    onStage.frames = rewind(answer.clip);
    onStage.note = motionNote(hero, answer, asked);
    const lacking = !answer.clip && !hero.vehicle && motion !== "still";
    tell(lacking ? { kind: "note", text: `${hero.label} has no such motion.` } : null);
  } catch (error) {
    if (number !== request) return;
    Object.assign(onStage, { frames: 0, note: "" });
    tell(failureOf(hero, errorText(error)));
  }
}

export function showHero(id: string): void {
  if (!looks) return;
  // Merely opening the page writes nothing.
  if (looks.shown !== id) changeLooks({ shown: id });
  const motions = motionsOf(id, looks.game);
  chosen.motion = (motions.find((one) => one.id === "idle") ?? motions[0])?.id ?? "idle";
  void showMotion();
}

/** Drops every answer on its way, and frees all that the graphics card holds. */
export function releaseStage(): void {
  request++;
  Object.assign(onStage, EMPTY);
  view.release();
}

/** Nothing is read for a stage that isn't open. */
export function setStageOpen(isOpen: boolean): void {
  open = isOpen;
  if (!open) releaseStage();
}

export function retry(): void {
  releaseStage();
  void showMotion();
}

function motionMenu(hero: Hero, game: GameId) {
  const motions = motionsOf(hero.id, game);
  const groups = [...new Set(motions.map(({ group }) => group))];
  const option = (one: Motion) =>
    html`<option value=${one.id} .selected=${live(one.id === chosen.motion)}>${motionLabel(hero, one)}</option>`;
  const optionGroup = (group: Motion["group"]) =>
    html`<optgroup label=${groupLabel(hero, group, game)}>
      ${motions.filter((one) => one.group === group).map(option)}
    </optgroup>`;
  function changed({ target }: Event): void {
    if (target instanceof HTMLSelectElement) chosen.motion = target.value;
    void showMotion();
  }
  return html`<label class="stage-menu">
    <span>Motion</span>
    <select aria-label="Motion" ?disabled=${hero.vehicle} @change=${changed}>
      ${groups.length > 1 ? groups.map(optionGroup) : motions.map(option)}
    </select>
  </label>`;
}

function toggleWesMoves(): void {
  chosen.wesMoves = !chosen.wesMoves;
  void showMotion();
}

/** Not even a bar to play with belongs to one who never moves. */
const standsStill = (hero: Hero): boolean => Boolean(hero.vehicle || (hero.imported && !hero.joints));

const controls = (hero: Hero, game: GameId) =>
  html`<label class="stage-menu" title="Play every motion as Wes moves, on this hero" ?hidden=${!takesWesMoves(hero)}>
      <input type="checkbox" .checked=${live(chosen.wesMoves)} @change=${toggleWesMoves} /> Wes's moves
    </label>
    ${motionMenu(hero, game)}`;

/** Colours that aren't saved matter more than a remark on the motion. */
const statusNow = ({ status }: OnStage): StageStatus | null =>
  saveFailure && (!status || status.kind === "note") ? { kind: "note", text: saveFailure } : status;

export function heroStage(hero: Hero | null) {
  const { frames, note } = onStage;
  return html`${stage({
    view: view.element,
    status: statusNow(onStage),
    controls: hero && looks ? controls(hero, looks.game) : nothing,
    footer: hero && standsStill(hero) ? undefined : frames ? bar() : nothing,
  })}
    <p id="customize-motion-note" class="hero-note" role="status" ?hidden=${!note}>${note}</p>`;
}
