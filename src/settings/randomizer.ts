import { randomBytes } from "node:crypto";
import type { AnyRecord } from "../rules/values.ts";

/** One randomized run, as the game stamps it into a new save. */
export type Run = {
  /** Eight upper-case hexadecimal digits. */
  seed: string;
  options: number;
  generations: number;
};

/** What the installed game's randomizer can do; a missing ability counts as absent. */
export type RandomizerAbilities = {
  /** Generation 4 in runs. */
  laterGenerations?: boolean;
  /** Generations 5 and 6. */
  gen6Randomizer?: boolean;
  gen7Randomizer?: boolean;
  /** The player has Pokémon packs' own Pokémon, and the game can choose them. */
  packPokemon?: boolean;
  noRepeats?: boolean;
  baseForms?: boolean;
  spread?: boolean;
};

type Bit<Key extends string> = { bit: number; key: Key; name: string; on: boolean };
const bits = <const Key extends string>(table: readonly Bit<Key>[]) => table;

/** `on` is what a switch that was never saved counts as. */
export const OPTIONS = bits([
  { bit: 1, key: "randomizerStarters", name: "Starters", on: true },
  { bit: 2, key: "randomizerShadow", name: "Shadow Pokémon", on: true },
  { bit: 4, key: "randomizerTrainers", name: "Trainers' Pokémon", on: false },
  { bit: 8, key: "randomizerGifts", name: "Gifts", on: false },
  { bit: 16, key: "randomizerSimilar", name: "Similar strength", on: true },
  { bit: 32, key: "randomizerNoLegendaries", name: "No legendaries", on: false },
  { bit: 64, key: "randomizerPacks", name: "Pokémon packs", on: true },
  { bit: 128, key: "randomizerNoRepeats", name: "No repeats", on: false },
  { bit: 256, key: "randomizerBaseForms", name: "First forms only", on: false },
]);

export const GENERATIONS = bits([
  { bit: 1, key: "randomizerGen1", name: "Gen 1", on: true },
  { bit: 2, key: "randomizerGen2", name: "Gen 2", on: true },
  { bit: 4, key: "randomizerGen3", name: "Gen 3", on: true },
  { bit: 8, key: "randomizerGen4", name: "Gen 4", on: true },
  { bit: 16, key: "randomizerGen5", name: "Gen 5", on: true },
  { bit: 32, key: "randomizerGen6", name: "Gen 6", on: true },
  { bit: 64, key: "randomizerGen7", name: "Gen 7", on: true },
]);

/** What a run changes: it has at least one of the first four options. */
export const PARTS = 15;
const SIMILAR = 16;
export const PACKS = 64;
const NO_REPEATS = 128;
const BASE_FORMS = 256;
/** Not a setting: it records in a save that Similar strength's choices were spread evenly. */
const SPREAD = 512;
/** The game's own three generations. */
const GAME_GENERATIONS = 7;

type OptionKey = (typeof OPTIONS)[number]["key"];
type GenerationKey = (typeof GENERATIONS)[number]["key"];
type RandomizerSettings = { randomizer: boolean; randomizerSeed: string } & Record<
  OptionKey | GenerationKey,
  boolean
>;

export const runHas = (run: Run, key: OptionKey): boolean =>
  OPTIONS.some((option) => option.key === key && run.options & option.bit);

export const newSeed = (): string => randomBytes(4).toString("hex").toUpperCase();

export function normalizeSeed(input: unknown): string {
  const seed = typeof input === "string" || typeof input === "number" ? `${input}`.trim().toUpperCase() : "";
  return /^[0-9A-F]{1,8}$/.test(seed) ? seed.padStart(8, "0") : "";
}

function switches<Key extends string>(input: AnyRecord, table: readonly Bit<Key>[]): Record<Key, boolean> {
  const read = ({ key, on }: Bit<Key>) => [key, on ? input[key] !== false : Boolean(input[key])];
  return Object.fromEntries(table.map(read)) as Record<Key, boolean>;
}

export function normalize(input: AnyRecord): RandomizerSettings {
  const randomizer = Boolean(input.randomizer);
  const generations = switches(input, GENERATIONS);
  // A run needs a generation.
  const none = !Object.values(generations).includes(true);
  return {
    randomizer,
    randomizerSeed: normalizeSeed(input.randomizerSeed) || (randomizer ? newSeed() : ""),
    ...switches(input, OPTIONS),
    ...(none ? switches({}, GENERATIONS) : generations),
  };
}

/** The settings a run is planned from: the randomizer's, and the later generations whose Pokémon are added. */
type RunSettings = RandomizerSettings & { generationPokemon: readonly number[] };

function flags<Key extends string>(
  settings: Readonly<Record<Key, boolean>>,
  table: readonly Bit<Key>[],
): number {
  return table.reduce((all, { bit, key }) => (settings[key] ? all | bit : all), 0);
}

/**
 * Whether a run would have the later generations. One that the installed game doesn't know never
 * counts: the game would ignore it, and the run would change once the game is updated.
 */
const hasGen4 = (settings: RunSettings, known: boolean | undefined): boolean =>
  settings.randomizerGen4 && Boolean(known) && settings.generationPokemon.includes(4);
const hasGen56 = (settings: RunSettings, known: boolean | undefined): boolean =>
  (settings.randomizerGen5 || settings.randomizerGen6) &&
  Boolean(known) &&
  settings.generationPokemon.includes(6);
const hasGen7 = (settings: RunSettings, known: boolean | undefined): boolean =>
  settings.randomizerGen7 && Boolean(known) && settings.generationPokemon.includes(7);

/** The run a new save would be stamped with, or null for the normal game. */
export function plannedRun(settings: RunSettings, abilities: RandomizerAbilities): Run | null {
  let options = flags(settings, OPTIONS);
  if (!abilities.packPokemon) options &= ~PACKS;
  if (!abilities.noRepeats) options &= ~NO_REPEATS;
  if (!abilities.baseForms) options &= ~BASE_FORMS;
  if (abilities.spread && options & SIMILAR) options |= SPREAD;
  if (!settings.randomizer || !settings.randomizerSeed || !(options & PARTS)) return null;

  let known = GAME_GENERATIONS;
  if (hasGen4(settings, abilities.laterGenerations)) known |= 8;
  if (hasGen56(settings, abilities.gen6Randomizer)) known |= 16 | 32;
  if (hasGen7(settings, abilities.gen7Randomizer)) known |= 64;
  const generations = flags(settings, GENERATIONS) & known || GAME_GENERATIONS;
  return { seed: settings.randomizerSeed, options, generations };
}

/** What the game is told of the run a new save gets, or null when it gets none. */
export function environmentValue(settings: RunSettings, abilities: RandomizerAbilities): string | null {
  const run = plannedRun(settings, abilities);
  return run && `${run.seed}:${run.options}:${run.generations}`;
}

/** Whether two runs are the same for the player, however Similar strength's choices were spread. */
export function runsEqual(a: Run | null, b: Run | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.seed === b.seed && (a.options & ~SPREAD) === (b.options & ~SPREAD) && a.generations === b.generations
  );
}
