import type { StateRecord } from "../../main/state-record.ts";
import { CHOICES } from "../../settings/graphics-presets.ts";
import { PAD_STYLES, STYLES } from "../../settings/prompts.ts";
import { element, setText } from "../dom.ts";
import { isInHand } from "../parts/in-hand.ts";
import { SETTING_KEYS, type SelectKey, type SettingKey, type SwitchKey } from "./settings-keys.ts";
import type { Choice } from "./settings-lists.ts";

type Control = HTMLInputElement | HTMLSelectElement;

export const controlOf = (key: SettingKey): Control => element<Control>(key);

export const valueIn = (key: SelectKey): string => controlOf(key).value;
export const isOn = (key: SwitchKey): boolean => element<HTMLInputElement>(key).checked;

/** The row a setting stands in, and the words it can change. */
const rowOf = (key: SettingKey) => controlOf(key).closest<HTMLElement>(".switch, .field") ?? null;
export const titleOf = (key: SettingKey) =>
  rowOf(key)?.querySelector<HTMLElement>(".words > :first-child") ?? null;
export const noteOf = (key: SettingKey) =>
  rowOf(key)?.querySelector<HTMLElement>(".words > small:not(.locked)") ?? null;

/** Writes a control from the record, unless the player has it in hand. */
export function fill(key: SettingKey, value: unknown): void {
  const control = controlOf(key);
  if (isInHand(control)) return;
  if (control instanceof HTMLInputElement && control.type === "checkbox") {
    if (control.checked !== Boolean(value)) control.checked = Boolean(value);
  } else if (control.value !== String(value)) {
    control.value = String(value);
    if (control.type !== "range" || control.value === String(value)) return;
    // The game's own Settings screen sets any percentage, which a slider's steps would round at the next save.
    control.setAttribute("step", "1");
    control.value = String(value);
  }
}

/** Writes a list's choices, only when they differ: a list that is open would close. */
export function setChoices(list: HTMLSelectElement, choices: readonly Choice[]): void {
  const same =
    list.options.length === choices.length &&
    choices.every(({ value, label, title = "" }, index) => {
      const option = list.options[index];
      return option?.value === value && option.text === label && option.title === title;
    });
  if (same) return;
  const { value } = list;
  list.replaceChildren(
    ...choices.map(({ value, label, title = "" }) => {
      const option = new Option(label, value);
      if (title) option.title = title;
      return option;
    }),
  );
  if (choices.some((choice) => choice.value === value)) list.value = value;
}

const listOf = (key: SelectKey | "graphicsPreset") => controlOf(key) as HTMLSelectElement;
const asChoice = ({ id, label }: { id: string; label: string }): Choice => ({ value: id, label });

/** The choices that never change while the page runs. */
export function fillFixedChoices(): void {
  setChoices(listOf("graphicsPreset"), CHOICES.map(asChoice));
  setChoices(listOf("buttonPrompts"), STYLES.map(asChoice));
  setChoices(listOf("promptPad"), PAD_STYLES.map(asChoice));
}

const percent = (value: string) => `${value}%`;
const percentOrOff = (value: string) => (Number(value) === 0 ? "Off" : percent(value));

/** How each slider's value reads. */
const RANGE_WORDS: Partial<Record<SettingKey, (value: string) => string>> = {
  brightness: percent,
  sharpen: percentOrOff,
  battleSpeed: (value) => `${Number(value).toFixed(1)}×`,
  expAllShare: (value) => `${Number(value)}×`,
  stickDeadzone: percent,
  triggerClick: percent,
  rumbleStrength: percentOrOff,
  gbaVolume: percentOrOff,
  volumeMaster: percentOrOff,
  volumeMusic: percentOrOff,
  volumeEffects: percentOrOff,
  volumeCries: percentOrOff,
};
const RANGES = Object.keys(RANGE_WORDS) as SettingKey[];

function renderRange(key: SettingKey): void {
  const range = element<HTMLInputElement>(key);
  const words = RANGE_WORDS[key]?.(range.value);
  if (!words) return;
  setText(range.parentElement?.querySelector("output") ?? null, words);
  const [low, high] = [Number(range.min), Number(range.max)];
  const filled = `${(100 * (Number(range.value) - low)) / (high - low)}%`;
  if (range.style.getPropertyValue("--filled") !== filled) range.style.setProperty("--filled", filled);
}
export const renderRanges = (): void => RANGES.forEach(renderRange);

/** Writes every setting's control from the record's settings. */
export function fillControls({ settings }: StateRecord["config"]): void {
  for (const key of SETTING_KEYS) fill(key, settings[key]);
  renderRanges();
}

/** Gives every control the name and the description that stand beside it, and each slider its words. */
export function nameControls(): void {
  for (const key of SETTING_KEYS) {
    const control = controlOf(key);
    const [title, note] = [titleOf(key), noteOf(key)];
    if (!title) continue;
    if (control.type === "checkbox") control.role = "switch";
    title.id ||= `${key}-title`;
    control.setAttribute("aria-labelledby", title.id);
    if (!note) continue;
    note.id ||= `${key}-note`;
    control.setAttribute("aria-describedby", note.id);
  }
  for (const key of RANGES) controlOf(key).addEventListener("input", () => renderRange(key));
}
