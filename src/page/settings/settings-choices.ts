/*
 * Draws the lists in Settings that depend on the computer, the chosen game and the update channels
 * on offer. `renderChoices` takes a state record, has the functions of `settings-lists.ts` work
 * out the entries, and puts them in the page with the notes and rows beside them. Channels come
 * separately: `loadUpdateChannels` asks for them, keeps them in module state and redraws that one
 * list, and later renders reuse them.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../bridge.ts";
import { element, setText, setVisible } from "../dom.ts";
import { chosenGame, current } from "../record.ts";
import { controlOf, fill, noteOf, setChoices, valueIn } from "./settings-controls.ts";
import type { SelectKey } from "./settings-keys.ts";
import {
  type Channel,
  channelChoices,
  displayChoices,
  languageChoices,
  resolutionChoices,
} from "./settings-lists.ts";
import { controlsAreAhead, setChanging } from "./settings-save.ts";

const list = (key: SelectKey) => controlOf(key) as HTMLSelectElement;

/** Screen sizes leave the page's zoom out, the pixel ratio includes it. */
function nativeSize(): { width: number; height: number } {
  // A ratio of 1.5 that comes from zoom 1.5 alone gives 1, so a screen 1920 wide stays 1920
  // instead of becoming 2880.
  const scale = window.devicePixelRatio / (teko.zoomFactor() || 1);
  const { width = 1920, height = 1080 } = window.screen ?? {};
  // Rounded because sizes are compared exactly: 1919.9999 would otherwise leave 1920x1080 out.
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

function renderLanguageHelp(catalog: boolean, game: string): void {
  setText(
    noteOf("language"),
    catalog
      ? "The game's text, menus and title cards in French, German, Spanish, Italian or Japanese, from its European and Japanese releases. A language downloads the first time you play with it."
      : `There are no official translations of ${game} yet. A fan translation for ${game} in its languages folder shows in this list.`,
  );
  setText(
    element("language-folder-help"),
    catalog
      ? "A fan translation is a folder with a pack.json and a text.txt: put it in the languages folder and it shows in the list above."
      : `A fan translation is a folder with a pack.json and a text.txt, made for ${game}: each game has its own languages folder, and a pack for one doesn't fit the other.`,
  );
}

let channels: Channel[] = [{ id: "stable", label: "Stable" }];

function renderUpdateChannels(chosen: string): void {
  setChoices(list("updateChannel"), channelChoices(channels, chosen));
  fill("updateChannel", chosen);
}

/** Asks which launcher updates there are to follow; without an answer the list stays. */
export async function loadUpdateChannels(): Promise<void> {
  const answer = await teko.updateChannels().catch(() => null);
  if (!answer) return;
  channels = answer;
  const record = current();
  // Without a record there is no saved channel to select yet; the answer is kept, and
  // `renderChoices` draws it later.
  if (!record) return;
  setChanging(true);
  // A pick that the record doesn't have yet wins over the saved channel, so the redraw doesn't
  // undo it.
  renderUpdateChannels(controlsAreAhead() ? valueIn("updateChannel") : record.config.settings.updateChannel);
  setChanging(false);
}

function renderRenderers({ platform: { renderers } }: StateRecord): void {
  const metal = renderers.includes("metal");
  setVisible(element("renderer-row"), renderers.includes("vulkan"));
  for (const option of list("renderer").options) {
    // Set both ways on each render, so the option also comes back when a record lists Metal.
    if (option.value === "metal") option.hidden = option.disabled = !metal;
  }
  setText(
    noteOf("renderer"),
    metal
      ? "Metal is this Mac's own graphics, and the fastest here. Choose Vulkan or OpenGL if the game has trouble drawing."
      : "Vulkan is the port's main renderer. Choose OpenGL if the game has trouble drawing on this computer.",
  );
}

/** The lists made from what this computer and the chosen game offer, before any value is set. */
export function renderChoices(record: StateRecord): void {
  const { settings } = record.config;
  const game = chosenGame(record).shortName;
  renderRenderers(record);
  setChoices(list("exclusiveResolution"), resolutionChoices(settings.exclusiveResolution, nativeSize()));
  setChoices(list("display"), displayChoices(settings.display));
  setChoices(list("language"), languageChoices(record.languages, settings.language, game));
  renderUpdateChannels(settings.updateChannel);
  renderLanguageHelp(record.languageCatalog, game);
  // English needs no language files, so it shows no note whether or not they are ready.
  setVisible(element("language-note"), !record.languagesReady && settings.language !== "en");
  // Whoever installs updates by hand is only told of the released ones.
  setVisible(element("update-channel-row"), record.appUpdate.kind !== "portable");
  // Goes by `record.portable`, while the channel row goes by `appUpdate.kind`, so a change to one
  // condition doesn't move the other row.
  setVisible(element("portable-updates-row"), record.portable);
}
