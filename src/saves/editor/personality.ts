import { genderOf, NATURES, shinyFor, type TeamSet } from "../../rules/team-sets.ts";

type Wishes = Pick<TeamSet, "species" | "nature" | "shiny"> & {
  /** Any, when not said. */
  gender?: TeamSet["gender"];
  ratio: number;
  trainer: number;
};

const UNOWN = 201;
const WURMPLE = 290;

/** What else the games read from a personality: Unown's letter, and what Wurmple becomes. */
function traitOf(species: number, rnd: number): number {
  if (species === WURMPLE) return Number((rnd >>> 16) % 10 < 5);
  if (species !== UNOWN) return 0;
  return (((rnd >>> 18) & 0xc0) | ((rnd >>> 12) & 0x30) | ((rnd >>> 6) & 0x0c) | (rnd & 3)) % 28;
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
