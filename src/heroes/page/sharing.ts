/** Colours to and from the clipboard and files, and the shown model to a file. */
import { html } from "lit-html";
import { teko } from "../../page/bridge.ts";
import type { Hero } from "../catalogue/hero-record.ts";
import { presetText, readPreset } from "../looks/presets.ts";
import { chooseHero } from "./hero-list.ts";
import { onStage } from "./hero-stage.ts";
import { modelNote, shareNote } from "./notes.ts";
import { changeLooks, colorsOf, looks } from "./page-looks.ts";
import { presetNote } from "./words.ts";

async function copy({ id, label }: Hero): Promise<string> {
  await teko.heroPresetCopy(presetText({ [id]: colorsOf(id) }));
  return `Copied ${label}'s colours. Paste them anywhere to share, and Paste here takes them back in.`;
}

async function saveFile({ id, label }: Hero): Promise<string | null> {
  const file = await teko.heroPresetSave(presetText({ [id]: colorsOf(id) }, { pretty: true }), label);
  return file && `Saved ${label}'s colours as ${file}.`;
}

function usePreset(text: string | null): string | null {
  if (text === null || !looks) return null;
  const { heroes } = readPreset(text);
  const { colors, heroes: inGame, shown: chosen } = looks;
  changeLooks({ colors: { ...colors, ...heroes } });
  const here = Object.keys(heroes).filter((id) => inGame.includes(id));
  const away = Object.keys(heroes).filter((id) => !inGame.includes(id));
  if (here[0] && !here.includes(chosen)) chooseHero(here[0]);
  return presetNote(here, away);
}

async function share(work: () => Promise<string | null>): Promise<void> {
  await shareNote.report(work);
  // Another hero's colours bring up that hero's panel, at its top.
  document.getElementById("customize-share-note")?.scrollIntoView({ block: "nearest" });
}

const shareButton = (label: string, title: string, work: () => Promise<string | null>, disabled = false) =>
  html`<button type="button" class="small" title=${title} ?disabled=${disabled} @click=${() => share(work)}>
    ${label}
  </button>`;

export const shareSection = (hero: Hero) =>
  html`<section>
    <h3 class="kicker">Share colours</h3>
    <div class="hero-share">
      ${shareButton("Copy", "Copy this hero's colours as text, to paste for someone else", () => copy(hero), !onStage.shown)}
      ${shareButton("Paste", "Use colours copied from Customize, yours or someone else's", () =>
        teko.heroPresetPaste().then(usePreset),
      )}
      ${shareButton("Save file…", "Save this hero's colours as a file to share", () => saveFile(hero), !onStage.shown)}
      ${shareButton("Open file…", "Use the colours in a file saved from Customize", () =>
        teko.heroPresetOpen().then(usePreset),
      )}
    </div>
    ${shareNote.line()}
  </section>`;

async function saveModel(): Promise<string | null> {
  const { shown } = onStage;
  if (!shown) return null;
  const { hero, kind } = shown;
  const file = await teko.heroSaveModel(hero.id, kind);
  return file && `Saved ${hero.label}'s model as ${file}, with all its motions, in the disc's own colours.`;
}

export const modelSection = () =>
  html`<section>
    <h3 class="kicker">Model file</h3>
    <button
      type="button"
      class="small"
      title="Save the model shown, with all its motions, as your disc has it, to open in a model tool such as Blender"
      ?disabled=${!onStage.shown || modelNote.busy()}
      @click=${() => modelNote.report(saveModel)}
    >
      Save model…
    </button>
    ${modelNote.line()}
    <p class="hero-note" ?hidden=${!onStage.read?.hd}>Shown with the HD texture pack's images.</p>
  </section>`;
