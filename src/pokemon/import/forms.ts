import { FIRST_FORM } from "../../generations/numbering.ts";

/** The forms that the game has as Pokémon of their own. All others come as the species itself. */

/** By National number: the rows of its forms 1, 2, … as the later games count them. */
const FORM_ROWS: Record<number, number[]> = {
  386: [748, 749, 750], // Deoxys
  413: [751, 752], // Wormadam
  479: [753, 754, 755, 756, 757], // Rotom
  487: [758], // Giratina
  492: [759], // Shaymin
  550: [760], // Basculin
  641: [761], // Tornadus
  642: [762], // Thundurus
  645: [763], // Landorus
  646: [765, 764], // Kyurem
  658: [887, 887], // Greninja
  678: [766], // Meowstic
  710: [767, 768, 769], // Pumpkaboo
  711: [770, 771, 772], // Gourgeist
  718: [886, 886], // Zygarde
  720: [773], // Hoopa
  741: [881, 882, 883], // Oricorio
  744: [880], // Rockruff
  745: [878, 879], // Lycanroc
  800: [884, 885], // Necrozma
};
const ALOLAN = [19, 20, 26, 27, 28, 37, 38, 50, 51, 52, 53, 74, 75, 76, 88, 89, 103, 105];
const FIRST_ALOLAN_ROW = 774;

/** Every form of these has stats or types of its own, so none can pass for the usual one. */
const FORM_SPECIES = [386, 413, 479, 487, 492, 641, 642, 645, 646, 710, 711, 720];
const ETERNAL_FLOETTE = { national: 670, form: 5 };

/** The form's number in the data files; 0 for a form without a row. */
export function formNumber(national: number, form: number): number {
  const alolan = ALOLAN.indexOf(national);
  // Raticate and Marowak have a Totem-sized one too.
  if (alolan >= 0) return form ? FIRST_FORM + FIRST_ALOLAN_ROW + alolan : 0;
  const row = FORM_ROWS[national]?.[form - 1];
  return row ? FIRST_FORM + row : 0;
}

export function isFormMissing(national: number, form: number): boolean {
  if (national === ETERNAL_FLOETTE.national) return form === ETERNAL_FLOETTE.form;
  return form > 0 && FORM_SPECIES.includes(national) && !formNumber(national, form);
}
