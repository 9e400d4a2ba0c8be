/*
 * Lowers settings to what a checkout can play, as onlineFeatures tells it, and normalizes them
 * before and after. Null settings give null, and keys that normalize doesn't return pass through.
 */
import { config } from "../main/preferences.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { type GenerationSettings, normalize } from "../rules/generations.ts";

/** The settings as the game in a checkout, the chosen one's by default, can play them. */
export function withFairyType<Given extends object>(
  settings: Given,
  root?: string,
): Given & GenerationSettings;
export function withFairyType(settings: null | undefined, root?: string): null;
export function withFairyType(settings: object | null | undefined, root = config.repo): object | null {
  if (!settings) return null;
  const can = onlineFeatures(root);
  const asked = normalize(settings);
  // Without mechanics, battle rules of 7 become 4 and rules of 3 stay; the Fairy choice moves into
  // gen6Types.
  const played = normalize({
    ...asked,
    fairyType: false,
    battleRules: can.mechanics ? asked.battleRules : Math.min(asked.battleRules, 4),
    mechanicChanges: { ...(can.mechanics && asked.mechanicChanges), gen6Types: can.fairy && asked.fairyType },
  });
  return { ...settings, ...played };
}
