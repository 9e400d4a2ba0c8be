import { ROWS } from "../../rules/form-rows.ts";

/** The forms that the game has as Pokémon of their own. All others come as the species itself. */

/** Their second form is the first one's: Totem-sized, still a tenth, or Ash's. */
const FORM_SHARED = [20, 105, 658, 718];

/** Every form of these has stats or types of its own, so none can pass for the usual one. */
const FORM_SPECIES = [386, 413, 479, 487, 492, 641, 642, 645, 646, 710, 711, 720];
const ETERNAL_FLOETTE = { national: 670, form: 5 };

/** The form's number in the data files; 0 for a form without a row. */
export function formNumber(national: number, form: number): number {
  const asked = form === 2 && FORM_SHARED.includes(national) ? 1 : form;
  return ROWS.find((row) => row.national === national && row.form === asked)?.file ?? 0;
}

export function isFormMissing(national: number, form: number): boolean {
  if (national === ETERNAL_FLOETTE.national) return form === ETERNAL_FLOETTE.form;
  return form > 0 && FORM_SPECIES.includes(national) && !formNumber(national, form);
}
