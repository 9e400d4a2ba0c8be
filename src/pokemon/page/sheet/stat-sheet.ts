/** Every stat of one Pokémon, as the games hold it. */
import { html, nothing, type TemplateResult } from "lit-html";
import { dexEntry, evolutionName, shownName, speciesName } from "../../../page/dex.ts";
import { typePill } from "../../../page/parts/type-pill.ts";
import { natureEffect, natureLabel, STAT_NAMES } from "../../../rules/team-sets.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { gameLabel, picture } from "../names.ts";
import {
  abilityOf,
  ballName,
  editedBanner,
  genderMark,
  heldItem,
  hiddenPowerOf,
  MOST_EVS,
  MOST_IVS,
  moveFacts,
  type Problem,
  problemLines,
  statValue,
  sum,
  trainerId,
  trainerName,
} from "./facts.ts";

/**
 * Partial, so that looking up a number without a name gives undefined and the compiler makes the
 * caller provide for it.
 */
type Names = Readonly<Partial<Record<number, string>>>;

/**
 * The position of a name is its place in the summary's ribbons, so the order matters and new names
 * can't go in between.
 */
const RIBBONS = "Champion Winning Victory Artist Effort Marine Land Sky Country National Earth World".split(
  " ",
);
/**
 * In the order of contest and contestRanks, which are read by the same position.
 */
const CONTEST = ["Cool", "Beauty", "Cute", "Smart", "Tough"];
/**
 * Rank 0 has no entry: honours treats it as no ribbon before it looks here.
 */
const RANKS: Names = { 1: "Normal", 2: "Super", 3: "Hyper", 4: "Master" };
/**
 * The sign at position n belongs to bit n of the markings.
 */
const MARKINGS = ["●", "■", "▲", "♥"];
/**
 * A number that isn't listed is shown as it is, such as #7.
 */
const ORIGINS: Names = {
  1: "FireRed",
  2: "LeafGreen",
  8: "Sapphire",
  9: "Ruby",
  10: "Emerald",
  11: "Colosseum or XD",
  // A Pokémon imported from any of them.
  12: "DS or 3DS game",
};
/**
 * Unlike an origin, a language that isn't listed is left out of the sheet and not shown as a
 * number.
 */
const LANGUAGES: Names = {
  1: "Japanese",
  2: "English",
  3: "German",
  4: "French",
  5: "Italian",
  6: "Spanish",
  8: "Korean",
};
/**
 * Masks the low four bits of the byte; while one of them is set, the sheet says that the Pokémon
 * has Pokérus.
 */
const POKERUS_DAYS = 0x0f;

/**
 * The name of the game is passed in, because a caller of statSheet may give another than the
 * summary's own. Without a dex entry the types and the dot before them are both left out.
 */
function head(summary: TradeSummary, from: string): TemplateResult {
  const types = dexEntry(summary.species)?.types ?? [];
  return html`<div class="sheet-head">
    ${picture(summary, 72)}
    <div>
      <strong>${shownName(summary)}${genderMark(summary)}${summary.shiny ? " ★" : nothing}</strong>
      <p>${speciesName(summary.species)} · Lv. ${summary.level}${types.length ? ` · ${types.join("/")}` : nothing}</p>
      <p>From ${from}${summary.shiny ? " · Shiny" : nothing}</p>
    </div>
  </div>`;
}

const columns = (...names: string[]) =>
  html`<thead><tr>${names.map((name) => html`<th scope="col">${name}</th>`)}</tr></thead>`;

/**
 * The cells must come in the order of the names given to columns, after the first one, which heads
 * the row. An undefined cell is drawn empty.
 */
const row = (name: string, cells: unknown[], kind = "") =>
  html`<tr class=${kind}><th scope="row">${name}</th>${cells.map((cell) => html`<td>${cell}</td>`)}</tr>`;

function statsTable(summary: TradeSummary): TemplateResult {
  const { stats, ivs, evs } = summary;
  const base = dexEntry(summary.species)?.stats;
  const effect = natureEffect(summary.nature);
  const statRow = (name: string, stat: number) => {
    // In the order Value, Base, IV, EV. For HP the value holds both the current and the full
    // amount, such as 87/120.
    const cells = [statValue(summary, stat), base?.[stat] ?? "?", ivs[stat], evs[stat]];
    // A nature without an effect leaves both comparisons with undefined, so each row takes the
    // plain form.
    if (stat === effect?.up) return row(`${name} ↑`, cells, "raised");
    return stat === effect?.down ? row(`${name} ↓`, cells, "lowered") : row(name, cells);
  };
  // Missing base stats give a question mark here too, not a total of 0. Six IVs of 31 read
  // 186/186.
  const totals = [sum(stats), base ? sum(base) : "?", `${sum(ivs)}/${MOST_IVS}`, `${sum(evs)}/${MOST_EVS}`];
  return html`<table>
    ${columns("Stat", "Value", "Base", "IV", "EV")}
    <tbody>${STAT_NAMES.map(statRow)}</tbody>
    <tfoot>${row("Total", totals)}</tfoot>
  </table>`;
}

function movesTable({ moves }: TradeSummary): TemplateResult {
  // One row for each move the summary holds; free move slots get no row.
  const rows = moves.map((known) => {
    const { move, name, type, power, pp } = moveFacts(known);
    // For an unknown move the type is just a question mark, which is shown as text and not as a
    // pill.
    const shownType = move ? typePill(type, { small: true }) : type;
    // A power or accuracy of 0 shows as a dash. The PP already count the PP Ups: 10 left of a move
    // with 15 and three PP Ups reads 10/24, as 15 × 8 / 5 is 24.
    return row(name, [shownType, move?.category, power || "—", move?.accuracy || "—", pp, known.ppUps]);
  });
  return html`<table class="sheet-moves">
    ${columns("Move", "Type", "Kind", "Power", "Acc.", "PP", "PP Ups")}
    <tbody>${rows}</tbody>
  </table>`;
}

const fact = (term: string, value: string, description?: string) =>
  html`<div><dt>${term}</dt> <dd>${value} ${description ? html`<small>${description}</small>` : nothing}</dd></div>`;

/**
 * Zero means never. Otherwise the low four bits decide: 0x42 leaves 2 and is active, 0x40 leaves 0
 * and is cured, with the high bits as the trace that it was there.
 */
function pokerus(byte: number): string {
  if (!byte) return "Never had it";
  return byte & POKERUS_DAYS ? "Has Pokérus" : "Cured of Pokérus";
}

function facts(summary: TradeSummary): TemplateResult {
  const ability = abilityOf(summary);
  // Replaces the whole item and not just its name, so no description of the item is shown for a
  // key item.
  const item = summary.heldKeyItem ? { name: "A key item (it can't travel)" } : heldItem(summary);
  const power = hiddenPowerOf(summary);
  // The first entry is always text, the second may be undefined and is filtered out before
  // joining. Origin 8 with language 2 reads "Sapphire, English"; origin 7 with language 7 reads
  // "#7".
  const origin = [ORIGINS[summary.origin] ?? `#${summary.origin}`, LANGUAGES[summary.language]];
  // Markings of 5 have bits 0 and 2 set and give ● and ▲.
  const markings = MARKINGS.filter((_, bit) => summary.markings & (1 << bit));
  return html`<dl>
    ${fact("Nature", natureLabel(summary.nature))}
    ${fact("Ability", ability?.name ?? "?", ability?.doc)}
    ${fact("Held item", item.name, item.doc)}
    ${fact("Hidden Power", `${power.type}, power ${power.power}`)}
    ${fact("Friendship", `${summary.friendship}/255`)}
    ${fact("Experience", `${summary.exp.toLocaleString()} points`)}
    ${fact("Pokérus", pokerus(summary.pokerus))}
    ${fact("Ball", ballName(summary.ball) ?? `Ball #${summary.ball}`)}
    ${fact("Met", `at level ${summary.metLevel || "?"}`)}
    ${fact("Original trainer", `${trainerName(summary)}, ID ${trainerId(summary)}`)}
    ${fact("From game", origin.filter(Boolean).join(", "))}
    ${fact("Markings", markings.join(" ") || "None")}
  </dl>`;
}

function honours({ contest, contestRanks, sheen, ribbons }: TradeSummary): TemplateResult {
  const condition = (name: string, stat: number) => {
    // A rank of 0 or a missing one adds no ribbon text. A rank of 5 has no name and reads "#5 rank
    // ribbon".
    const rank = contestRanks[stat];
    return fact(name, `${contest[stat]}${rank ? ` · ${RANKS[rank] ?? `#${rank}`} rank ribbon` : ""}`);
  };
  // Filtered before the names are changed, while the position still matches the place in ribbons.
  const earned = RIBBONS.filter((_, place) => ribbons[place]).map((name) => `${name} Ribbon`);
  return html`<h4>Contest</h4>
    <dl>${CONTEST.map(condition)}${fact("Sheen", `${sheen}/255`)}</dl>
    <h4>Ribbons</h4>
    <p>${earned.join(", ") || "None"}</p>`;
}

type Options = {
  /**
   * Repeated texts are shown once, as problemLines removes duplicates.
   */
  problems?: readonly Problem[];
  /** In the viewer's numbers. */
  evolvesInto?: number;
  /** The game it comes from; that of its summary unless given. */
  from?: string;
};

/**
 * Without a summary the section and heading stay and a short line takes the place of the tables,
 * so the sheet can be drawn before anything is offered. An evolvesInto of 0 means that no
 * evolution is announced.
 */
export function statSheet(
  summary: TradeSummary | null | undefined,
  heading: string,
  { problems = [], evolvesInto = 0, from }: Options = {},
): TemplateResult {
  return html`<section class="stat-sheet">
    <h3 class="kicker">${heading}</h3>
    ${
      summary
        ? html`${head(summary, from ?? gameLabel(summary.game))}
          <div>${summary.edited ? editedBanner() : nothing}</div>
          ${statsTable(summary)} ${movesTable(summary)} ${facts(summary)}
          <div class="sheet-end">
            ${honours(summary)}
            ${evolvesInto ? html`<p class="note">Evolves into ${evolutionName(evolvesInto)} when it arrives.</p>` : nothing}
            ${problemLines(problems)}
          </div>`
        : html`<p class="muted">No Pokémon offered yet.</p>`
    }
  </section>`;
}
