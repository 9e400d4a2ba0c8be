/** One Pokémon at a glance. Every body has the same six parts, so that two side by side line up. */
import { html, nothing, type TemplateResult } from "lit-html";
import { dexEntry, shownName, speciesName } from "../../../page/dex.ts";
import { typeKey, typePills } from "../../../page/parts/type-pill.ts";
import { NATURES, natureEffect, natureLabel } from "../../../rules/team-sets.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { framedPicture, gameLabel, picture } from "../names.ts";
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
 * The position is the stat's number: it indexes stats, ivs, evs and the base stats, and
 * natureEffect's up and down point into it. A new order here would mislabel every row.
 */
const SHORT = ["HP", "Atk", "Def", "SpA", "SpD", "Spe"];
/**
 * A fixed four, so a Pokémon with two moves still gets four tiles and the lists of two cards stay
 * equally long.
 */
const MOVE_SLOTS = [0, 1, 2, 3];
const BEST_IV = 31;
/**
 * In percent of the track, so that even a very low stat shows some bar.
 */
const SHORTEST_BAR = 3;

/** The stat that fills a bar, on both cards of a window. */
export const offerScale = (summaries: readonly (TradeSummary | null | undefined)[]): number =>
  Math.max(1, ...summaries.flatMap((summary) => summary?.stats ?? []));

export const evolvePill = (species: number, text: string): TemplateResult =>
  html`<span class="evolve-pill" title="A trade evolution: it evolves as it arrives in the game"
    >${picture({ species }, 24)}${text}</span
  >`;

/**
 * Shows the species beside the shown name, as a nickname may hide it. Without a dex entry there
 * are no type pills, and the rest is drawn as usual.
 */
const who = (summary: TradeSummary, pill: unknown) =>
  html`<div class="offer-who">
    ${framedPicture(summary, 96)}
    <div>
      <h3>${shownName(summary)}${genderMark(summary)}</h3>
      <p class="muted">${speciesName(summary.species)} · Lv. ${summary.level} · from ${gameLabel(summary.game)}</p>
      ${typePills(dexEntry(summary.species)?.types ?? [], { small: true })} ${pill}
    </div>
  </div>`;

/**
 * The tooltip repeats the value and puts further text on a second line: for an ability its name,
 * then its description.
 */
const fact = (term: string, value: string, more?: string) =>
  html`<div title=${more ? `${value}\n${more}` : value}><dt>${term}</dt> <dd>${value}</dd></div>`;

function facts(summary: TradeSummary): TemplateResult {
  const effect = natureEffect(summary.nature);
  // For a nature with up 1 and down 3 this reads " +Atk −SpA". A nature without an effect adds
  // nothing after its name.
  const leaning = effect ? ` +${SHORT[effect.up]} −${SHORT[effect.down]}` : "";
  const ability = abilityOf(summary);
  const item = heldItem(summary);
  const power = hiddenPowerOf(summary);
  return html`<dl class="offer-facts">
    ${fact("Nature", `${NATURES[summary.nature] ?? "?"}${leaning}`, natureLabel(summary.nature))}
    ${fact("Ability", ability?.name ?? "?", ability?.doc)}
    ${fact("Held item", summary.heldKeyItem ? "A key item" : item.name, item.doc)}
    ${fact("Hidden Power", `${power.type} ${power.power}`)}
    ${fact("Trainer", `${trainerName(summary)} · ${trainerId(summary)}`)}
    ${fact("Ball", ballName(summary.ball) ?? "Poké Ball")}
  </dl>`;
}

/**
 * The scale must be above zero, as the stats are divided by it; offerScale gives at least 1.
 */
function stats(summary: TradeSummary, scale: number): TemplateResult {
  const { stats, ivs, evs } = summary;
  const effect = natureEffect(summary.nature);
  // Without a dex entry the base total is left out of the line below the table, and the rows don't
  // need it.
  const base = dexEntry(summary.species)?.stats;
  const row = (name: string, stat: number) => {
    // At a scale of 300, a stat of 150 fills 50 percent. A stat of 6 would fill 2 and is raised to
    // 3, and a missing one counts as 0 and gets 3 as well. The cap of 100 holds the bar in its
    // track if a stat exceeds the scale.
    const percent = Math.min(100, Math.max(SHORTEST_BAR, ((stats[stat] ?? 0) / scale) * 100));
    return html`<tr>
      <th scope="row">${name}${stat === effect?.up ? html`<span class="raised"> ▲</span>` : nothing}${
        stat === effect?.down ? html`<span class="lowered"> ▼</span>` : nothing
      }</th>
      <td class="stat-value">${statValue(summary, stat)}</td>
      <td class="offer-bar" .style=${`--percent: ${percent}; --stat: ${stat}`}>
        <div class="stat-track"><span class="stat-fill"></span></div>
      </td>
      <td class=${ivs[stat] === BEST_IV ? "best" : ""}>${ivs[stat]}</td>
      <td>${evs[stat]}</td>
    </tr>`;
  };
  return html`<div class="offer-stats">
    <table>
      <thead><tr><th scope="col">Stat</th><td></td><td></td><th scope="col">IV</th><th scope="col">EV</th></tr></thead>
      <tbody>${SHORT.map(row)}</tbody>
    </table>
    <p>
      <span>Total ${sum(stats)}${base ? ` · base ${sum(base)}` : nothing}</span>
      <span>IVs ${sum(ivs)}/${MOST_IVS} · EVs ${sum(evs)}/${MOST_EVS}</span>
    </p>
  </div>`;
}

/**
 * A slot past the end of the moves comes in as undefined and gives a dash tile, which keeps its
 * place in the list.
 */
function moveTile(known: TradeSummary["moves"][number] | undefined): TemplateResult {
  if (!known) return html`<li class="vacant">—</li>`;
  // A power of 0 stands for a move with no fixed power or an unknown one; the tile then shows the
  // type alone.
  const { move, name, type, power, pp } = moveFacts(known);
  // An empty or missing description leaves the title attribute off altogether.
  return html`<li data-type=${typeKey(type)} title=${move?.doc || nothing}>
    <strong>${name}</strong>
    <small><span>${type}${power ? ` · ${power}` : nothing}</span> <span>PP ${pp}</span></small>
  </li>`;
}

export type BodyOptions = {
  /**
   * Two cards side by side need the same scale, from one offerScale call over both summaries, or
   * their bars can't be compared.
   */
  scale: number;
  problems: readonly Problem[];
  /**
   * Stands behind the type pills at the top of the card; null or undefined draws nothing.
   */
  pill?: TemplateResult | null;
  /** The player's own card in a trade room. */
  sharedOnline?: boolean;
};

/**
 * Both notes blocks are drawn even when they hold nothing. Leaving an empty one out would change
 * the number of parts and put the card out of line with its neighbour.
 */
export const offerBody = (
  summary: TradeSummary,
  { scale, problems, pill, sharedOnline }: BodyOptions,
): TemplateResult =>
  html`<div class="offer-notes">${summary.edited ? editedBanner(sharedOnline) : nothing}</div>
    ${who(summary, pill)}
    <div class="offer-notes">${problemLines(problems)}</div>
    ${facts(summary)} ${stats(summary, scale)}
    <ul class="offer-moves">${MOVE_SLOTS.map((slot) => moveTile(summary.moves[slot]))}</ul>`;
