/** The graphics presets, used by the Graphics tab and by the settings' normaliser alike. */

const PRESETS = [
  {
    id: "low",
    label: "Low",
    detail: "For older or integrated graphics.",
    values: { resolution: 1, msaa: 0, fxaa: false, anisotropic: 0, sharpen: 0, presentFilter: "bilinear" },
  },
  {
    id: "medium",
    label: "Medium",
    detail: "Sharper, with light smoothing.",
    values: { resolution: 2, msaa: 0, fxaa: true, anisotropic: 4, sharpen: 0, presentFilter: "bilinear" },
  },
  {
    id: "high",
    label: "High",
    detail: "Very sharp, with anti-aliasing.",
    values: { resolution: 3, msaa: 4, fxaa: true, anisotropic: 8, sharpen: 0, presentFilter: "bilinear" },
  },
  {
    id: "ultra",
    label: "Ultra",
    detail: "Everything at its best, for a strong graphics card.",
    values: { resolution: 4, msaa: 8, fxaa: true, anisotropic: 16, sharpen: 0, presentFilter: "bilinear" },
  },
  {
    id: "steamdeck",
    label: "Steam Deck",
    detail: "Made for the Deck’s 16:10 screen and battery: full screen at 2×.",
    values: {
      resolution: 2,
      msaa: 0,
      fxaa: true,
      anisotropic: 4,
      sharpen: 0,
      presentFilter: "bilinear",
      widescreen: "16:10",
      fullscreen: true,
    },
  },
] as const;

type Preset = (typeof PRESETS)[number];
/**
 * "custom" has no entry in `PRESETS`, so `find` returns undefined for it and `reconcile` gives
 * "custom" back.
 */
type PresetId = Preset["id"] | "custom";

/** What the Graphics tab offers. */
export const CHOICES: readonly { id: PresetId; label: string; detail: string }[] = [
  ...PRESETS,
  { id: "custom", label: "Custom", detail: "Your own choices below." },
];

export const find = (id: unknown): Preset | undefined => PRESETS.find((preset) => preset.id === id);

type Picture = Readonly<Record<string, unknown>>;

/**
 * Compares only the keys the preset sets: `widescreen` and `fullscreen` count for "steamdeck" but
 * can't break "medium". An unknown id or absent settings match nothing.
 */
function matches(settings: Picture | null | undefined, id: unknown): boolean {
  const preset = find(id);
  if (!preset || !settings) return false;
  // Strict equality, so a resolution saved as the text "2" doesn't match the number 2.
  return Object.entries(preset.values).every(([key, value]) => settings[key] === value);
}

/** The preset chosen, for as long as every setting it made still holds. */
export function reconcile(settings: Picture): PresetId {
  // Starts from the saved choice and never looks for another preset that fits. With "medium" saved
  // and `msaa` raised from 0 to 4, the result is "custom"; it stays "custom" even if the values
  // come to equal those of "high".
  const preset = find(settings.graphicsPreset);
  return preset && matches(settings, preset.id) ? preset.id : "custom";
}
