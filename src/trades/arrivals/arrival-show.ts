import { genderOf, NATURES, natureEffect, stats } from "../../rules/team-sets.ts";
import type { TradeSummary } from "../summary.ts";
import type { ArrivalKind } from "./arrivals.ts";

/** The lines from which the running game draws an arrival's card. */

type CardSpecies = {
  name: string;
  types: readonly string[];
  /**
   * Base stats, HP first, in the order of the summary's own stats.
   */
  stats: readonly number[];
  gender?: number;
  abilities?: readonly { slot: number; name: string }[];
};

export type CardNames = {
  species(number: number): CardSpecies | undefined;
  move(number: number): { name: string; type: string; pp: number } | undefined;
  item(number: number): string | undefined;
};

type Card = {
  summary: TradeSummary;
  names: CardNames;
  kind?: ArrivalKind;
  from?: string;
  evolvesInto?: number;
  shadow?: boolean;
};

/**
 * The most characters of a whole value, and of a move's name and type, which share one line.
 */
const LONGEST = { value: 80, move: 24, type: 12 };

/** A line break in a name would begin a line of the command. */
const clean = (value: string | number, most: number): string =>
  String(value)
    .replace(/[\r\n]+/g, " ")
    .trim()
    .slice(0, most);

const line = (key: string, value: string | number | readonly (string | number)[]): string =>
  `show ${key} ${clean(typeof value === "object" ? value.join(" ") : value, LONGEST.value)}`;

/**
 * A slot that isn't listed falls back to the first ability; without a list there is no name.
 */
const abilityOf = (species: CardSpecies | undefined, slot: number): string | undefined =>
  (species?.abilities?.find((ability) => ability.slot === slot) ?? species?.abilities?.[0])?.name;

function itemName({ heldKeyItem, item }: TradeSummary, names: CardNames): string {
  if (heldKeyItem) return "A key item";
  return item ? (names.item(item) ?? `Item #${item}`) : "Nothing";
}

function moveLine({ id, pp, ppUps }: TradeSummary["moves"][number], names: CardNames): string {
  const move = names.move(id);
  // Each PP Up adds a fifth of the move's own PP, rounded down at the end. For an unknown move the
  // present PP is the best figure there is.
  const most = move?.pp ? Math.floor((move.pp * (5 + ppUps)) / 5) : pp;
  const name = clean(move?.name ?? `Move #${id}`, LONGEST.move);
  return `show move ${[name, clean(move?.type ?? "Normal", LONGEST.type), pp, most].join("|")}`;
}

function evolvedLines(summary: TradeSummary, into: number, names: CardNames): string[] {
  const species = names.species(into);
  const lines = [
    line("evolved-species", species?.name ?? `#${into}`),
    line("evolved-types", (species ?? names.species(summary.species))?.types ?? []),
  ];
  // Also false for an unknown species, which then gets no stats or HP lines.
  if (species?.stats.length === summary.stats.length) {
    // No species, as none that a trade makes is held to 1 HP.
    const grown = stats(species.stats, { ...summary, species: 0 }, summary.level);
    const most = grown[0]!;
    lines.push(line("evolved-stats", grown));
    // The damage taken stays the same: 90 of 100 HP becomes 100 of 110. The result is kept between
    // 1 and the new most.
    lines.push(line("evolved-hp", Math.max(1, Math.min(most, summary.hp + most - summary.maxHp))));
  }
  const ability = abilityOf(species, summary.abilitySlot);
  return ability ? [...lines, line("evolved-ability", ability)] : lines;
}

export function arrivalLines({
  summary,
  names,
  kind = "trade",
  from = "",
  evolvesInto = 0,
  shadow,
}: Card): string[] {
  const species = names.species(summary.species);
  const name = species?.name ?? `#${summary.species}`;
  const gender = species?.gender === undefined ? "" : genderOf(summary.personality, species.gender);
  // Places in the list of stats. A nature without effect gives 0 for both, which is the place of
  // HP, a stat no nature changes.
  const { up = 0, down = 0 } = natureEffect(summary.nature) ?? {};
  return [
    line("kind", kind),
    line("from", from || (kind === "shadowtrade" ? "another player" : "Trainer")),
    line("nickname", summary.nickname || name),
    line("species", name),
    line("level", summary.level),
    line("gender", gender || "-"),
    line("shiny", Number(summary.shiny)),
    ...(shadow ? [line("shadow", 1)] : []),
    line("nature", NATURES[summary.nature] ?? "?"),
    line("nature-effect", [up, down]),
    line("ability", abilityOf(species, summary.abilitySlot) ?? "?"),
    line("item", itemName(summary, names)),
    line("types", species?.types ?? []),
    line("hp", summary.hp),
    line("stats", summary.stats),
    line("ivs", summary.ivs),
    line("evs", summary.evs),
    line("ot", [summary.otName || "?", String(summary.otId).padStart(5, "0")]),
    ...summary.moves.map((move) => moveLine(move, names)),
    ...(evolvesInto ? evolvedLines(summary, evolvesInto, names) : []),
  ];
}
