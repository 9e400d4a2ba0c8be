/** Heroes' colours as a text that players pass to each other. */
import { isRecord, recordOf } from "../../rules/values.ts";
import { hero } from "../catalogue/catalogue.ts";
import type { HeroColors } from "../catalogue/hero-record.ts";
import { normalizeColors } from "./looks-record.ts";

/**
 * Written into each preset and demanded again on reading, so a new value would refuse the presets
 * that players already have.
 */
const PRESET_TYPE = "quarn-hero-colors";
/** Characters. */
export const PRESET_LIMIT = 64 * 1024;

type ByHero = Record<string, HeroColors>;

/**
 * Used for writing and reading alike. A known hero whose colours all fail stays, with an empty
 * record.
 */
const knownHeroes = (heroes: object): ByHero =>
  Object.fromEntries(
    Object.entries(heroes)
      .filter(([id]) => hero(id))
      .map(([id, colors]) => [id, normalizeColors(id, colors)]),
  );

export const presetText = (heroes: ByHero, { pretty = false } = {}): string =>
  JSON.stringify({ type: PRESET_TYPE, version: 1, heroes: knownHeroes(heroes) }, null, pretty ? 2 : 0);

/**
 * Text that is too long is never parsed. It ends as null, like broken JSON, and `readPreset`
 * refuses both with one message.
 */
function parsed(text: string): unknown {
  try {
    return text.length <= PRESET_LIMIT ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

export function readPreset(text: string): { heroes: ByHero } {
  const preset = recordOf(parsed(text.trim()));
  if (preset.type !== PRESET_TYPE || !isRecord(preset.heroes)) {
    throw new Error("That isn't a hero colour preset. Copy or save one from Customize first.");
  }
  const heroes = knownHeroes(preset.heroes);
  // Empty only when no id was known: `{"may":5}` passes as `may` without colours.
  if (!Object.keys(heroes).length) throw new Error("That preset has no colours for these heroes.");
  return { heroes };
}

/**
 * The cut comes before the trim, so a space left at its end goes too.
 */
export const presetFileName = (name: string): string =>
  `${
    name
      .replace(/[^\w -]/g, "")
      .slice(0, 100)
      .trim() || "hero"
  } colours.json`;
