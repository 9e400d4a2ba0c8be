/*
 * Decides which settings can be changed at the moment. A table gives each dependent setting a test
 * that reads the other controls as they stand on the page, not the saved record, so a choice takes
 * effect here before it is saved. Both exported functions lock for a running task: one handles the
 * settings without a test, the other those with one. They therefore have to be called with the
 * same busy value.
 */
import { element, setDisabled, setText, setVisible } from "../dom.ts";
import { controlOf, isOn, noteOf, valueIn } from "./settings-controls.ts";
import { SETTING_KEYS, type SettingKey } from "./settings-keys.ts";
import { RANDOMIZER_LOCKS, renderRandomizer } from "./settings-randomizer.ts";

const scalesItself = () => ["fsr", "nis"].includes(valueIn("presentFilter"));

/** Choices that mean nothing while another stands as it does. */
const DIMMED: Partial<Record<SettingKey, () => boolean>> = {
  promptPad: () => valueIn("buttonPrompts") !== "auto",
  battleSpeed: () => isOn("skipBattleAnimations"),
  expAllShare: () => !isOn("expAll"),
  volumeCries: () => !isOn("cryVolumeOwn"),
  difficultyLevelsFrom: () => valueIn("difficultyLevels") === "0",
  fullscreenMode: () => !isOn("fullscreen"),
  coopHero: () => !isOn("coop"),
  coopSplit: () => !isOn("coop"),
  coopPads: () => !isOn("coop"),
  exclusiveResolution: () => !isOn("fullscreen") || valueIn("fullscreenMode") !== "exclusive",
  hudEdges: () => valueIn("widescreen") === "4:3",
  // The reverse of resolution: with fsr or nis as presentFilter this one opens and resolution
  // locks, with other filters it is the other way round.
  fsrMode: () => !scalesItself(),
  resolution: scalesItself,
  textureLoading: () => !isOn("textures"),
  ...RANDOMIZER_LOCKS,
};
const DEPENDENT = Object.keys(DIMMED) as SettingKey[];
/**
 * No key is in both lists, so neither function undoes what the other has just written.
 */
const INDEPENDENT = SETTING_KEYS.filter((key) => !(key in DIMMED));

const LOADING: Record<string, string> = {
  stage: "Before each area: an area's HD textures load with it, so they don't pop in while you play.",
  all:
    "Whole pack: every HD texture loads during the first few loading screens and stays, so after that none " +
    "load at all. Needs a graphics card with 6 GB of memory or more.",
  play:
    "While playing: each HD texture loads when it first appears, using the least memory. The original shows " +
    "until it is ready.",
};

/** Locks the settings while a task runs. The dependent ones follow with `renderDependents`. */
export function lockControls(busy: boolean): void {
  for (const key of INDEPENDENT) setDisabled(controlOf(key), busy);
  setVisible(element("settings-locked"), busy);
}

/**
 * Pass busy while a task runs: the default counts as idle and would open dependent settings in the
 * middle of it.
 */
export function renderDependents(busy = false): void {
  for (const key of DEPENDENT) setDisabled(controlOf(key), busy || Boolean(DIMMED[key]?.()));
  setVisible(element("upscaler-note"), scalesItself());
  renderRandomizer();
  setText(noteOf("textureLoading"), LOADING[valueIn("textureLoading")] ?? "");
}
