import { genderOf, NATURES, shinyFor, type TeamSet } from "../../rules/team-sets.ts";

type Wishes = Pick<TeamSet, "species" | "nature" | "shiny"> & {
  /** Any, when not said. */
  gender?: TeamSet["gender"];
  ratio: number;
  trainer: number;
};

const UNOWN = 201;
const WURMPLE = 290;

export const UNOWN_LETTERS = 28;

/** The games read these from the personality too: an Unown's letter, and what a Wurmple becomes. */
export const unownLetter = (rnd: number): number =>
  (((rnd >>> 18) & 0xc0) | ((rnd >>> 12) & 0x30) | ((rnd >>> 6) & 0x0c) | (rnd & 3)) % UNOWN_LETTERS;
export const becomesSilcoon = (rnd: number): boolean => (rnd >>> 16) % 10 < 5;

function traitOf(species: number, rnd: number): number | boolean {
  if (species === WURMPLE) return becomesSilcoon(rnd);
  return species === UNOWN && unownLetter(rnd);
}

/** The Pokémon's own personality when that fits, else the first after it that does. */
export function personalityFor(
  own: number,
  { species, nature, shiny, gender, ratio, trainer }: Wishes,
): number {
  const fits = (rnd: number): boolean =>
    rnd % NATURES.length === nature &&
    shinyFor(trainer, rnd) === shiny &&
    (gender === undefined || genderOf(rnd, ratio) === gender);
  if (fits(own)) return own;
  // Not every Unown letter can be shiny for every trainer.
  let withOtherTrait: number | null = null;
  for (let step = 0; step < 0x80000; step++) {
    const low = (own + (step >> 3)) & 0xffff;
    const high = (shiny ? (trainer >>> 16) ^ trainer ^ low : own >>> 16) ^ (step & 7);
    const rnd = ((high << 16) | low) >>> 0;
    if (!fits(rnd)) continue;
    if (traitOf(species, rnd) === traitOf(species, own)) return rnd;
    withOtherTrait ??= rnd;
  }
  if (withOtherTrait === null)
    throw new Error("No Pokémon can have that nature, gender and shininess together.");
  return withOtherTrait;
}
