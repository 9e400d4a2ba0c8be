/*
 * Builds the entries of select lists as plain data and leaves the page alone. A select can't show
 * a value it has no option for, so a chosen value outside the offer is added at the end, within
 * the limits each function sets. The results have the shape setChoices writes into a list.
 */
import type { StateRecord } from "../../main/state-record.ts";

/** The lists that depend on this computer, the chosen game or the launcher's releases. */

export type Choice = { value: string; label: string; title?: string };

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
  // Both sides have to fit: a 1920×1080 screen gets the first three sizes, but not 2560x1080,
  // which is too wide.
  const fitting = SCREEN_SIZES.filter((size) => {
    const [width = 0, height = 0] = size.split("x").map(Number);
    return width <= screen.width && height <= screen.height;
  });
  // The filter made a new array, so this push leaves SCREEN_SIZES as it was. "desktop" has its own
  // entry and an empty choice adds nothing.
  if (chosen && chosen !== "desktop" && !fitting.includes(chosen)) fitting.push(chosen);
  return [
    { value: "desktop", label: `Desktop (${screen.width}×${screen.height})` },
    ...fitting.map((size) => ({ value: size, label: size.replace("x", "×") })),
  ];
}

export function displayChoices(chosen: string): Choice[] {
  // The digits stay text, so "monitor0" gets its entry too. Other unknown values add none.
  const number = /^monitor(\d+)$/.exec(chosen)?.[1];
  return [
    { value: "launcher", label: "Same as the launcher" },
    { value: "primary", label: "Primary monitor" },
    ...(number ? [{ value: chosen, label: `Monitor ${number} (chosen in the game)` }] : []),
  ];
}

export function languageChoices(
  languages: StateRecord["languages"] | undefined,
  chosen = "en",
  game = "the game",
): Choice[] {
  // Copied because the push below would otherwise change the record's own array.
  const known: StateRecord["languages"] = languages?.length
    ? [...languages]
    : [{ code: "en", name: "English" }];
  // No name is known for such a language, so its code serves as one: "fr" reads "fr (English in
  // XD)".
  if (!known.some(({ code }) => code === chosen)) known.push({ code: chosen, name: chosen, missing: true });
  return known.map(({ code, name, missing, local }) => {
    if (missing) return { value: code, label: `${name} (English in ${game})` };
    return { value: code, label: local ? `${name} (your folder)` : name };
  });
}

export type Channel = { id: string; label: string; detail?: string; missing?: boolean };

export function channelChoices(offered: readonly Channel[], chosen: string): Choice[] {
  const known = offered.some(({ id }) => id === chosen)
    ? offered
    : [...offered, { id: chosen, label: chosen, missing: true }];
  // The empty title matches what setChoices assumes for a missing one, so an unchanged list isn't
  // rewritten.
  return known.map(({ id, label, detail, missing }) => ({
    value: id,
    label: missing ? `${label} (no longer available)` : label,
    title: detail ?? "",
  }));
}
