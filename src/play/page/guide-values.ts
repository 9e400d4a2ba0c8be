/*
 * Works out what the setup guide shows and saves from a `StateRecord` and a set of choices,
 * without drawing anything or changing either. `savedValues` turns the settings into starting
 * values, and `guidePayload` turns edited values back into settings. In between, `guideOn` joins a
 * switch with what the chosen game has, and the names, ranges, sources and notes build on it. The
 * results are plain strings, arrays and objects, so they have to be worked out again whenever the
 * record or the choices change.
 */
import { COLOSSEUM_RULES } from "../../generations/numbering.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { chosenGame, gameHas, lacksTeamDisc } from "../../page/record.ts";
import { listing } from "../../rules/listing.ts";
import {
  GUIDE_PAGES,
  GUIDE_RULES,
  GUIDE_SOURCES,
  GUIDE_SWITCHES,
  type GuideSwitch,
  LATER,
  OWN_COUNT,
  RANGE_SETTINGS,
  type RangeId,
  SWITCH_KEYS,
} from "./guide-choices.ts";
import { baseName, checkFile, isUsable, modelFile, type SourceId } from "./model-files.ts";

/** The player's choices in the setup guide, and what follows from them. */

export type GuideValues = Record<GuideSwitch, boolean> & {
  /**
   * A number, since the notes compare it with 6, 7 and `COLOSSEUM_RULES`; `rulesOf` makes sure of
   * that for saved values.
   */
  battleRules: number;
  ownModels: string;
  gen4Models: string;
  /**
   * Covers each entry of `LATER` except `generation4Pokemon`, which goes by `gen4Models`.
   */
  laterModels: string;
};

/**
 * `record` holds the settings as last saved, while `values` may already have been edited.
 * `modelsAreSaved` and `guidePayload` depend on being able to compare the two.
 */
export type Guide = {
  record: StateRecord;
  values: GuideValues;
  /** The source that the saved "auto" for Generation 4 stood for, if it was saved. */
  gen4Auto: string | null;
  /** Whether the guide follows a build. */
  building: boolean;
};

/**
 * `Number` lets a saved "6" match rules 6. A missing setting becomes NaN, which equals nothing, so
 * it falls back to 3 like a value that isn't in the list.
 */
const rulesOf = (value: unknown): number =>
  GUIDE_RULES.find((rules) => rules.value === Number(value))?.value ?? 3;

/** The choices as Settings has them now. */
export function savedValues(record: StateRecord): Pick<Guide, "values" | "gen4Auto"> {
  const { settings } = record.config;
  // `Boolean` makes a missing setting false, so that `modelsAreSaved` can compare switches with
  // `===`.
  const switches = Object.fromEntries(SWITCH_KEYS.map((key) => [key, Boolean(settings[key])]));
  const isAuto = settings.gen4Models === "auto";
  // True only when a ROM is chosen and no disc is. With both or neither, "auto" stands for "pbr".
  // Only the chosen paths count here, not whether the files can be used.
  const only3ds = !modelFile(record, "pbr").file && modelFile(record, "usum").file;
  const auto = only3ds ? "3ds" : "pbr";
  const values = {
    ...switches,
    battleRules: rulesOf(settings.battleRules),
    ownModels: settings.ownModels || "original",
    gen4Models: isAuto ? auto : settings.gen4Models || "pbr",
    laterModels: settings.laterModels || "3ds",
  } as GuideValues;
  // Remembers what "auto" was shown as, so that `guidePayload` can save "auto" again if the player
  // leaves it alone.
  return { values, gen4Auto: isAuto ? auto : null };
}

/**
 * The number of pages depends on the chosen game, so a page index is only good for the record it
 * was counted with.
 */
export const guidePages = (record: StateRecord) =>
  GUIDE_PAGES.filter(({ feature }) => !feature || gameHas(record, feature));

/**
 * A switch can be true in `values` while the chosen game lacks its feature. Anything that tells
 * the player what is on should ask here and not read `values` directly.
 */
export const guideOn = ({ record, values }: Guide, key: GuideSwitch): boolean =>
  values[key] && gameHas(record, GUIDE_SWITCHES[key].feature);

const laterOn = (guide: Guide) => LATER.filter(({ key }) => guideOn(guide, key));

/**
 * One entry can stand for several generations, so entries with the numbers [5, 6] and [7] are
 * listed as 5, 6 and 7. An empty list gives an empty string, which callers test to leave the words
 * out.
 */
const named = (generations: readonly { numbers: readonly number[] }[]): string =>
  generations.length ? `Generation ${listing(generations.flatMap(({ numbers }) => numbers))}` : "";

/** The later generations that are on, or nothing. */
export const generationsNamed = (guide: Guide): string => named(laterOn(guide));

export function rulesNote(guide: Guide): string {
  const { battleRules } = guide.values;
  // The notes are independent. With both switches on, rules 3 give both notes, rules 6 give only
  // the Generation 7 one, and rules 7 give none.
  const notes = [
    ...(guideOn(guide, "generation7Pokemon") && battleRules < 7
      ? ["Generation 7 Pokémon use their own moves and abilities only under Sun and Moon rules"]
      : []),
    ...(guideOn(guide, "generation6Pokemon") && battleRules < 6
      ? ["Generation 5 and 6 Pokémon use theirs only under X and Y or Sun and Moon rules"]
      : []),
  ];
  return notes.length ? `${notes.join("; ")}.` : "";
}

/** How later generations' Pokémon reach the story, on the pages where that is chosen. */
export function storyNote(guide: Guide, page: "generations" | "randomizer"): string {
  const generations = generationsNamed(guide);
  // Without a later generation, or in a game that has no randomizer, there is nothing to explain
  // on either page.
  if (!generations || !gameHas(guide.record, "randomizer")) return "";
  if (!guideOn(guide, "randomizer"))
    return `Without the randomizer, the story's Pokémon stay the original game's, so you'll mostly see your ${generations} Pokémon in the Pokédex and online battles.`;
  return page === "generations"
    ? `The story's own Pokémon are all from the original game, so the randomizer is what puts ${generations} Pokémon in it. It's turned on for you.`
    : `On for your ${generations} Pokémon: the randomizer is how you'll meet and catch them in the story.`;
}

/** The randomizer chooses the starters, so the player can't. */
export const startersLocked = (guide: Guide): boolean =>
  guideOn(guide, "randomizer") && guideOn(guide, "randomizerStarters");

/**
 * Keyed by the last generation that a switch covers. There is no 5 because `generation6Pokemon`
 * covers Generations 5 and 6 together.
 */
const LAST = { 4: "Arceus", 6: "Volcanion", 7: "Zeraora" };

/** A range of Pokémon whose models are chosen together; null when none of them is on. */
export function rangeHeading(guide: Guide, range: RangeId): { name: string; line: string } | null {
  if (range === "own") return { name: "The game's own Pokémon", line: "Bulbasaur to Deoxys" };
  if (range === "gen4")
    return guideOn(guide, "generation4Pokemon")
      ? { name: "Generation 4 Pokémon", line: `Turtwig to ${LAST[4]}` }
      : null;
  // Generation 4 has a range of its own above, so it is taken out here even when it is on.
  const later = laterOn(guide).filter(({ key }) => key !== "generation4Pokemon");
  if (!later.length) return null;
  // The ends follow the two switches separately: Generation 6 alone gives "Victini to Volcanion",
  // Generation 7 alone "Rowlet to Zeraora", and both "Victini to Zeraora".
  const first = guideOn(guide, "generation6Pokemon") ? "Victini" : "Rowlet";
  const last = guideOn(guide, "generation7Pokemon") ? LAST[7] : LAST[6];
  return { name: `${named(later)} Pokémon`, line: `${first} to ${last}` };
}

type ServedRange = { who: string; count: number; own: boolean };

/** Whose models a source makes. */
function guideRangesOf(guide: Guide, source: SourceId): ServedRange[] {
  // The choices hold a source's `value`, not its `SourceId`, so the value has to be looked up
  // before comparing.
  const { value } = GUIDE_SOURCES[source];
  const { ownModels, gen4Models, laterModels } = guide.values;
  const own = ownModels === value ? [{ who: "the game's own", count: OWN_COUNT, own: true }] : [];
  // Each generation stays a separate entry, because `sourceLine` puts a count before each name.
  const later = laterOn(guide)
    .filter(({ key }) => (key === "generation4Pokemon" ? gen4Models : laterModels) === value)
    .map((generation) => ({ who: named([generation]), count: generation.count, own: false }));
  return [...own, ...later];
}

/** The sources that the choices need. */
export function guideSources(guide: Guide): SourceId[] {
  if (!gameHas(guide.record, "pbrAssets")) return [];
  // A source that the record doesn't support is left out even when a choice names it. The order is
  // fixed, disc before ROM.
  return (["pbr", "usum"] as const).filter(
    (id) => modelFile(guide.record, id).supported && guideRangesOf(guide, id).length > 0,
  );
}

/**
 * Expects a source that serves at least one range, as those from `guideSources` do; otherwise
 * nothing would follow "For".
 */
export function sourceLine(guide: Guide, id: SourceId): string {
  const ranges = guideRangesOf(guide, id);
  const others = ranges.filter(({ own }) => !own).map(({ who, count }) => `${count} ${who}`);
  const served = [
    ...(ranges.some(({ own }) => own) ? [`the game's own ${OWN_COUNT} Pokémon`] : []),
    ...(others.length ? [`your ${listing(others)} Pokémon`] : []),
  ];
  return `For ${served.join(", and ")}. ${GUIDE_SOURCES[id].needs}`;
}

/** Whether the choices are the saved ones, as far as models go. */
function modelsAreSaved({ record, values }: Guide): boolean {
  // `savedValues` resolves "auto" in the same way as when the guide opened, so an untouched "auto"
  // counts as saved.
  const saved = savedValues(record).values;
  const keys = [...LATER.map(({ key }) => key), ...Object.values(RANGE_SETTINGS)];
  return keys.every((key) => values[key] === saved[key]);
}

export function guideSourceStatus(
  guide: Guide,
  id: SourceId,
): { kind: "ok" | "warn" | "error"; text: string } {
  const source = modelFile(guide.record, id);
  const usable = isUsable(source);
  const check = checkFile(id, source);
  // Errors come first. A file that is no longer there is only a "warn" from `checkFile`, but it
  // can't be used, so it is raised to an error here. A warning about a usable file falls through
  // to the lines below.
  if (check && (check.kind === "error" || (check.kind === "warn" && !usable)))
    return { kind: "error", text: `${check.title}. ${check.detail}` };
  // `made` and `wanted` come from the record, so they say nothing about choices that aren't saved
  // yet. The test for `wanted > 0` keeps 0 of 0 from counting as already made.
  if (modelsAreSaved(guide) && source.wanted > 0 && source.made >= source.wanted)
    return { kind: "ok", text: "✓ Already made" };
  if (usable) {
    const when = guide.building && !guide.record.binaryReady ? "once your game is set up" : "when you finish";
    return { kind: "ok", text: `✓ ${baseName(source.file)}: their models are made from it ${when}.` };
  }
  return { kind: "warn", text: "Not chosen: they're Substitute dolls until you choose it." };
}

/** What is turned on, one line each. `nameOf` gives a switch's name for the chosen game. */
export function turnedOn(guide: Guide, nameOf: (key: GuideSwitch) => string): string[] {
  const generations = generationsNamed(guide);
  const rules = GUIDE_RULES.find(({ value }) => value === guide.values.battleRules);
  // The randomizer's own switch is left out because it heads the line that these parts are joined
  // into.
  const parts = SWITCH_KEYS.filter(
    (key) => key !== "randomizer" && GUIDE_SWITCHES[key].page === "randomizer" && guideOn(guide, key),
  ).map(nameOf);
  // `chooseStarters` may still be true in `values` while the randomizer picks the starters, so it
  // is left out then.
  const extras = SWITCH_KEYS.filter(
    (key) =>
      GUIDE_SWITCHES[key].page === "extras" &&
      guideOn(guide, key) &&
      !(key === "chooseStarters" && startersLocked(guide)),
  ).map(nameOf);
  const later = gameHas(guide.record, "generations") && !lacksTeamDisc(guide.record);
  const lines = [
    ...(generations && later ? [`${generations} Pokémon`] : []),
    ...(rules?.name && later ? [`${rules.name} battle rules`] : []),
    ...(guideOn(guide, "randomizer")
      ? [parts.length ? `Randomizer: ${parts.join(", ")}` : "Randomizer"]
      : []),
    ...extras,
  ];
  return lines.length ? lines : ["Nothing extra: the game plays as the original did"];
}

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Whether anything is chosen that XD is given from Colosseum's disc. */
const needsTeamDisc = (guide: Guide): boolean =>
  gameHas(guide.record, "generations") &&
  (laterOn(guide).length > 0 || guide.values.battleRules > COLOSSEUM_RULES || guideSources(guide).length > 0);

/** Where the models come from, and which Pokémon go without. */
export function modelsNote(guide: Guide): { text: string; warning: boolean } {
  // The missing disc comes before everything else: the models can't be made without it, so no
  // source is described.
  if (lacksTeamDisc(guide.record) && needsTeamDisc(guide)) {
    const game = ownName(guide.record);
    const text = `Later generations, their battle rules and their models wait for Pokémon Colosseum's disc: ${game}'s are made from it. Choose it on the Play page.`;
    return { text, warning: true };
  }
  if (!gameHas(guide.record, "pbrAssets")) return { text: "", warning: false };
  const sources = guideSources(guide).map((id) => {
    const who = capitalised(listing(guideRangesOf(guide, id).map((range) => range.who)));
    const { name } = GUIDE_SOURCES[id];
    const ok = guideSourceStatus(guide, id).kind === "ok";
    const text = ok
      ? `${who} Pokémon get their models from ${name}.`
      : `${who} Pokémon are Substitute dolls until you choose ${name}, under Settings → Later generations → Pokémon models.`;
    return { ok, text };
  });
  const { gen4Models, laterModels } = guide.values;
  // Holds the ranges set to "substitute" that have a generation turned on. With Generations 4 and
  // 7 on and both set so, the sentence begins "Generation 4 and Generation 7 Pokémon".
  const dolls = [
    guideOn(guide, "generation4Pokemon") && gen4Models === "substitute" ? "Generation 4" : "",
    laterModels === "substitute"
      ? named(laterOn(guide).filter(({ key }) => key !== "generation4Pokemon"))
      : "",
  ].filter(Boolean);
  const without = dolls.length ? [`${dolls.join(" and ")} Pokémon are Substitute dolls.`] : [];
  // Dolls that the player picked are no warning; only a needed source that isn't ready is.
  return {
    text: [...sources.map(({ text }) => text), ...without].join(" "),
    warning: sources.some(({ ok }) => !ok),
  };
}

/** What is saved: the guide's settings and nothing else. */
export function guidePayload({ record, values, gen4Auto }: Guide): Record<string, unknown> {
  const { ownModels, gen4Models, laterModels, ...choices } = values;
  // If "auto" was shown as "pbr" and is still "pbr", "auto" is saved, so it can follow a later
  // change of files. Picking "3ds" instead saves "3ds".
  const models = {
    ownModels,
    laterModels,
    gen4Models: gen4Auto !== null && gen4Models === gen4Auto ? "auto" : gen4Models,
  };
  const saved = record.config.settings;
  // Only generations that are newly turned on bring their randomizer options along. One that was
  // already saved adds nothing, so options the player has since turned off stay off.
  const added = values.randomizer
    ? LATER.filter(({ key }) => values[key] && !saved[key]).flatMap(({ randomizer }) => randomizer)
    : [];
  // The order matters: the added options come last, so their true replaces a false from `choices`.
  return {
    ...choices,
    ...(gameHas(record, "pbrAssets") ? models : {}),
    ...Object.fromEntries(added.map((key) => [key, true])),
  };
}

export const ownName = (record: StateRecord): string => chosenGame(record).shortName;
