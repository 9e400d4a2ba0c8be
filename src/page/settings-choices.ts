/*
 * Fills the lists in Settings whose entries depend on the computer, the chosen game or the update
 * channels on offer. Pure functions turn the saved value and the offers into choices; a saved
 * screen size, language or channel stays in its list even when it isn't offered. `renderChoices`
 * applies them to a state record and sets the notes and rows beside them. Channels arrive
 * separately, through `loadUpdateChannels`, and stay in module state for later renders.
 */
import type { LanguageChoice, StateRecord } from "../main/state-record.ts";
import { teko } from "./bridge.ts";
import { element, setText, setVisible } from "./dom.ts";
import { chosenGame, current } from "./record.ts";
import { type Choice, controlOf, fill, noteOf, setChoices, textOf } from "./settings-controls.ts";
import type { SelectKey } from "./settings-keys.ts";
import { controlsAreAhead, setChanging } from "./settings-save.ts";

const list = (key: SelectKey) => controlOf(key) as HTMLSelectElement;

const SCREEN_SIZES = [
  "1280x720",
  "1600x900",
  "1920x1080",
  "2560x1080",
  "2560x1440",
  "3440x1440",
  "3840x2160",
];

/** The sizes a screen can show, and the one chosen even when this screen is too small for it. */
export function resolutionChoices(chosen: string, screen: { width: number; height: number }): Choice[] {
  // Both sides must fit: a 1920×1200 screen keeps 1280x720, 1600x900 and 1920x1080, while
  // 2560x1080 is too wide.
  const fitting = SCREEN_SIZES.filter((size) => {
    const [width = 0, height = 0] = size.split("x").map(Number);
    return width <= screen.width && height <= screen.height;
  });
  // "desktop" has its own entry below and an empty value names no size; any other value that was
  // filtered out goes last, so that the select can still show it.
  if (chosen && chosen !== "desktop" && !fitting.includes(chosen)) fitting.push(chosen);
  return [
    { value: "desktop", label: `Desktop (${screen.width}×${screen.height})` },
    ...fitting.map((size) => ({ value: size, label: size.replace("x", "×") })),
  ];
}

/** Screen sizes leave the page's zoom out, the pixel ratio includes it. */
function nativeSize(): { width: number; height: number } {
  // Dividing takes the zoom out of the ratio: 2.5 at zoom 1.25 gives 2, so a screen 1920 wide
  // counts as 3840. A zoom of 0 counts as 1.
  const scale = window.devicePixelRatio / (teko.zoomFactor() || 1);
  const { width = 1920, height = 1080 } = window.screen ?? {};
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

export function displayChoices(chosen: string): Choice[] {
  // `monitor2` gives "2" and an entry of its own, "Monitor 2 (chosen in the game)"; a value of
  // another form gives undefined and adds none.
  const number = /^monitor(\d+)$/.exec(chosen)?.[1];
  return [
    { value: "launcher", label: "Same as the launcher" },
    { value: "primary", label: "Primary monitor" },
    ...(number ? [{ value: chosen, label: `Monitor ${number} (chosen in the game)` }] : []),
  ];
}

export function languageChoices(
  languages: readonly LanguageChoice[] | undefined,
  chosen = "en",
  game = "the game",
): Choice[] {
  // A copy, because the push below must not change the state record's own list. An absent or empty
  // list becomes English alone.
  const known: LanguageChoice[] = languages?.length ? [...languages] : [{ code: "en", name: "English" }];
  // A saved "pt" that isn't listed shows as "pt (English in the game)" when no game name is given.
  if (!known.some(({ code }) => code === chosen)) known.push({ code: chosen, name: chosen, missing: true });
  return known.map(({ code, name, missing, local }) => {
    if (missing) return { value: code, label: `${name} (English in ${game})` };
    return { value: code, label: local ? `${name} (your folder)` : name };
  });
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

type Channel = { id: string; label: string; detail?: string; missing?: boolean };
/**
 * Gives the list an entry to show until `loadUpdateChannels` has an answer.
 */
let channels: Channel[] = [{ id: "stable", label: "Stable" }];

export function channelChoices(offered: readonly Channel[], chosen: string): Choice[] {
  // A channel that is no longer offered has only its id to go by, so that becomes its label.
  const known = offered.some(({ id }) => id === chosen)
    ? offered
    : [...offered, { id: chosen, label: chosen, missing: true }];
  return known.map(({ id, label, detail, missing }) => ({
    value: id,
    label: missing ? `${label} (no longer available)` : label,
    title: detail ?? "",
  }));
}

function renderUpdateChannels(chosen: string): void {
  // The choices go in before the value, since a select can't hold a value that none of its options
  // has.
  setChoices(list("updateChannel"), channelChoices(channels, chosen));
  fill("updateChannel", chosen);
}

/** Asks which launcher updates there are to follow; without an answer the list stays. */
export async function loadUpdateChannels(): Promise<void> {
  const answer = await teko.updateChannels().catch(() => null);
  // A failed call, which gives null, and an answer that isn't a list both end here with `channels`
  // untouched.
  if (!Array.isArray(answer)) return;
  channels = answer as Channel[];
  const record = current();
  if (!record) return;
  setChanging(true);
  // While the controls are ahead of the record, the list keeps the value it shows, so that a late
  // answer doesn't put the saved channel back over a newer pick.
  renderUpdateChannels(controlsAreAhead() ? textOf("updateChannel") : record.config.settings.updateChannel);
  setChanging(false);
}

function renderRenderers({ platform: { renderers } }: StateRecord): void {
  const metal = renderers.includes("metal");
  // The whole row depends on Vulkan: without it there is no choice of renderer, even if Metal is
  // listed.
  setVisible(element("renderer-row"), renderers.includes("vulkan"));
  for (const option of list("renderer").options) {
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
  // Only an explicit false shows the note; an undefined `languagesReady` leaves it hidden.
  setVisible(element("language-note"), record.languagesReady === false && settings.language !== "en");
  setVisible(element("update-channel-row"), !record.portable);
  setVisible(element("portable-updates-row"), record.portable);
}
