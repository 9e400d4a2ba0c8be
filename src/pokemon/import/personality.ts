import { NATURES, shinyFor } from "../../rules/team-sets.ts";
import { becomesSilcoon, unownLetter } from "../../saves/editor/personality.ts";
import { rng } from "../handheld/cipher.ts";

/**
 * From the fifth generation on a Pokémon keeps its nature, gender and form apart from its personality, from which
 * the GameCube games read them all. One whose personality would say otherwise gets another.
 */

/** What isn't said may be anything. */
export type Traits = {
  nature: number;
  shiny: boolean;
  gender?: { female: boolean; ratio: number };
  letter?: number;
  silcoon?: boolean;
};

const MOST_TRIES = 0x100000;

/** The same for the same Pokémon every time, so that a second import knows it again. */
export function gamePersonality(
  own: number,
  otId: number,
  { nature, shiny, gender, letter, silcoon }: Traits,
): number {
  const fits = (rnd: number): boolean =>
    rnd % NATURES.length === nature &&
    shinyFor(otId, rnd) === shiny &&
    (gender === undefined || (rnd & 0xff) < gender.ratio === gender.female) &&
    (letter === undefined || unownLetter(rnd) === letter) &&
    (silcoon === undefined || becomesSilcoon(rnd) === silcoon);
  if (fits(own)) return own;

  const ids = (otId >>> 16) ^ (otId & 0xffff);
  const draw = rng(own);
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    let high = draw();
    let low = draw();
    if (gender) {
      const { female, ratio } = gender;
      low = (low & 0xff00) | (female ? (low & 0xff) % ratio : ratio + ((low & 0xff) % (256 - ratio)));
    }
    if (shiny) high = ids ^ low ^ (high & 7);
    const candidate = ((high << 16) | low) >>> 0;
    if (fits(candidate)) return candidate;
  }
  return own;
}
