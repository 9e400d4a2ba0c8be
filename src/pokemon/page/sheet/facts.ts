/** What the games would show of a Pokémon, worked out from its raw numbers. */
import { html, nothing, type TemplateResult } from "lit-html";
import { current } from "../../../page/record.ts";
import { genderOf, hiddenPower } from "../../../rules/team-sets.ts";
import { laterOffers, type SpeciesFacts } from "../../../teams/battle-data/offers.ts";
import { itemOf, moveName, moveOf, teamData } from "../../../teams/page/team-data.ts";
import type { TradeSummary } from "../../../trades/summary.ts";

export const MOST_IVS = 186;
export const MOST_EVS = 510;

const BALLS = "Master Ultra Great Poké Safari Net Dive Nest Repeat Timer Luxury Premier".split(" ");

export const ballName = (ball: number): string | undefined => BALLS[ball - 1] && `${BALLS[ball - 1]} Ball`;

export const sum = (values: readonly number[]): number => values.reduce((all, value) => all + value, 0);

/** As the disc has the species, then as later generations do. */
function speciesFacts({ dataSpecies, species }: TradeSummary): SpeciesFacts[] {
  const data = teamData();
  const offers = data ? [data, ...laterOffers(data).reverse()] : [];
  return offers.flatMap((offer) => offer.species[dataSpecies || species] ?? []);
}

export function abilityOf(summary: TradeSummary) {
  // The disc's record lacks the abilities that later generations gave its Pokémon.
  const abilities = speciesFacts(summary).flatMap((facts) => facts.abilities);
  return abilities.find(({ slot }) => slot === summary.abilitySlot) ?? abilities[0];
}

export function heldItem({ item, dataItem }: TradeSummary): { name: string; doc?: string } {
  if (!item) return { name: "Nothing" };
  return itemOf(dataItem || item) ?? { name: `Item #${item}` };
}

/** By the battle rules that the chosen game plays; without Colosseum's disc XD has its own alone. */
export function hiddenPowerOf({ ivs }: TradeSummary): ReturnType<typeof hiddenPower> {
  const record = current();
  return hiddenPower(ivs, record?.teamDiscReady ? record.config.settings.battleRules : undefined);
}

export function moveFacts({ id, dataId, pp, ppUps }: TradeSummary["moves"][number]) {
  const move = moveOf(dataId || id);
  return {
    move,
    name: moveName(dataId || id) ?? `Move #${id}`,
    type: move?.type ?? "?",
    // A power of 1 only says that it is worked out in use.
    power: move && move.power > 1 ? move.power : 0,
    pp: move?.pp ? `${pp}/${Math.floor((move.pp * (5 + ppUps)) / 5)}` : `${pp}`,
  };
}

export const statValue = ({ hp, stats }: TradeSummary, stat: number): string =>
  stat === 0 ? `${hp}/${stats[0]}` : `${stats[stat]}`;

export const trainerName = ({ otName, otGender }: TradeSummary): string =>
  `${otName || "?"}${[" ♂", " ♀"][otGender] ?? ""}`;

export const trainerId = ({ otId }: TradeSummary): string => String(otId).padStart(5, "0");

export function genderMark(summary: TradeSummary): TemplateResult | typeof nothing {
  const [facts] = speciesFacts(summary);
  const gender = facts && genderOf(summary.personality >>> 0, facts.gender);
  if (gender === "M") return html`<span class="gender male" role="img" aria-label="male"> ♂</span>`;
  if (gender === "F") return html`<span class="gender female" role="img" aria-label="female"> ♀</span>`;
  return nothing;
}

/** `sharedOnline` on the player's own card in a trade room. */
export const editedBanner = (sharedOnline = false): TemplateResult =>
  html`<p class="note warning edited-banner" role="alert">
    <i class="icon icon-edited-warning"></i>
    <span
      ><strong>EDITED POKÉMON</strong>
      ${
        sharedOnline
          ? "Modified with the save editor. The other player sees this warning too."
          : "This Pokémon was modified with the save editor."
      }</span
    >
  </p>`;

export type Problem = string | { text: string };

const problemText = (problem: Problem): string => (typeof problem === "string" ? problem : problem.text);

export const problemLines = (problems: readonly Problem[]): TemplateResult[] =>
  [...new Set(problems.map(problemText))].map((text) => html`<p class="note error">${text}</p>`);
