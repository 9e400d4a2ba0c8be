/** The model on the Pokédex's stage, with its motions and playback bar. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { NO_3D_VIEW, type StageStatus } from "../../page/parts/stage.ts";
import { decodeHdImages, releaseHdImages } from "../../turntable/page/hd-images.ts";
import { createPlayback } from "../../turntable/page/playback.ts";
import { type Motion, motionsOf } from "./choices.ts";

type Subject = { key: string; name: string; look: string };
/**
 * `motion` is an animation's index in the model, not a place in `motions`. A value is there from
 * the moment the model is on the stage until the next `show` or `release`, so the menu and the bar
 * are gone while a model loads.
 */
type Shown = Subject & { motions: Motion[]; motion: number; frames: number; note: StageStatus | null };
type Work = (isNewest: () => boolean) => Promise<void>;
type Around = {
  /** Sets the stage's status and draws the page. */
  tell(status: StageStatus | null): void;
  draw(): void;
  retry(): void;
};

export function createModelPlayer({ tell, draw, retry }: Around) {
  const { view, rewind, bar } = createPlayback({
    id: "pokedex-stage",
    label: "The Pokémon's model. Drag or use the arrow keys to turn it, scroll to zoom.",
    draw,
    // When the graphics context is lost, the failure takes the place of the status, with a way to
    // retry. When it is back, the shown model's own note returns, or nothing.
    onContext: (alive) => tell(alive ? (shown?.note ?? null) : { kind: "failed", text: NO_3D_VIEW, retry }),
  });
  let shown: Shown | null = null;
  /** What was asked for last; the answer to anything else is dropped. */
  let newest: Work | null = null;
  let working = false;

  /** One at a time: of all that is asked for meanwhile only the newest follows, so that it never waits for the others. */
  async function ask(work: Work): Promise<void> {
    newest = work;
    if (working) return;
    working = true;
    // A call made during the await replaces `newest`, so the loop goes round again with that one.
    // Asked for A, then B and C while A runs, it does A and then C, and B is not begun. `release`
    // empties `newest`, which ends the loop.
    while (newest) {
      const now: Work = newest;
      const isNewest = () => newest === now;
      await now(isNewest).catch((error) => {
        if (isNewest()) tell({ kind: "failed", text: errorText(error), retry });
      });
      if (isNewest()) newest = null;
    }
    working = false;
  }

  function show(subject: Subject): void {
    const { key, name, look } = subject;
    shown = null;
    view.fadeOut();
    tell({ kind: "waiting", text: `Reading ${name} from your disc…` });
    void ask(async (isNewest) => {
      const model = await teko.pokedexModel(key, look);
      // No request is made for an index of -1, or once something newer was asked for.
      const clipOf = (index: number) =>
        index >= 0 && isNewest() ? teko.pokedexClip(key, look, index) : null;
      const motions = motionsOf(model);
      // The first offered motion is played. A model that offers none but has animations plays
      // number 0, and one without animations gets -1, which `clipOf` answers with null.
      const motion = motions[0]?.index ?? (model.animations.length ? 0 : -1);
      const clip = await clipOf(motion);
      const blink = await clipOf(model.blink);
      if (isNewest()) await decodeHdImages(model);
      // Something newer may have been asked for during any of the waits above, so the images are
      // let go here rather than left with a model that isn't shown.
      if (!isNewest()) return releaseHdImages(model);
      const shiny = model.shinyFilter ? model.shiny : null;
      view.show(model, clip, { blink, blinks: motions[0]?.blinks ?? false, shiny });
      const note: StageStatus | null =
        model.shinyFilter && !shiny ? { kind: "note", text: `${name} looks the same when shiny.` } : null;
      shown = { ...subject, motions, motion, frames: rewind(clip), note };
      tell(note);
    });
  }

  const chooseMotion = ({ index, blinks }: Motion) =>
    ask(async (isNewest) => {
      if (!shown) return;
      // Set before the clip is there, so that a draw in the meantime keeps the menu on the new
      // choice.
      shown.motion = index;
      const clip = await teko.pokedexClip(shown.key, shown.look, index);
      // Past this check `shown` is still the model that the clip was read for, since `show` and
      // `release` both replace `newest` when they clear it.
      if (!isNewest()) return;
      view.viewer()?.setClip(clip, { blinks });
      shown.frames = rewind(clip);
      tell(shown.note);
    });

  return {
    element: view.element,
    show,
    /** Drops every answer on its way, and frees all that the graphics card holds. */
    release(): void {
      newest = null;
      shown = null;
      view.release();
    },
    motionMenu: () =>
      shown ? menu("Motion", shown.motions, ({ index }) => index === shown?.motion, chooseMotion) : nothing,
    playback: () => (shown && shown.frames > 1 ? bar() : nothing),
  };
}

/** A menu of the stage; there is none for fewer than two options. */
export function menu<Option extends { label: string }>(
  name: string,
  options: readonly Option[],
  isChosen: (option: Option) => boolean,
  onChoose: (option: Option) => void,
): TemplateResult | typeof nothing {
  if (options.length < 2) return nothing;
  function changed({ target }: Event): void {
    const option = target instanceof HTMLSelectElement && options[target.selectedIndex];
    if (option) onChoose(option);
  }
  // The browser changes the selection by itself when the player picks, so `live` compares with
  // what the element holds now and not with what was last drawn.
  return html`<label class="stage-menu">
    <span>${name}</span>
    <select aria-label=${name} @change=${changed}>
      ${options.map((option) => html`<option .selected=${live(isChosen(option))}>${option.label}</option>`)}
    </select>
  </label>`;
}
