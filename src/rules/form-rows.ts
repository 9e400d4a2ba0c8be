/**
 * Forms with stats of their own are species rows in the launcher and in the running game. A save keeps them as base
 * species plus form, so that a game that knows nothing of the rows still shows the Pokémon.
 */
import { dataView } from "../formats/bytes.ts";
import {
  FIRST_FORM,
  FIRST_LATER_ROW,
  gameSpecies,
  speciesFromColosseum,
  speciesToColosseum,
} from "../generations/numbering.ts";

export type FormRow = {
  row: number;
  /** Its number in the data files. */
  file: number;
  /** Its base's National number, and its base's row. */
  national: number;
  base: number;
  /** The 3DS games' number for the form. */
  form: number;
};

type Form = readonly [row: number, national: number, form: number];

const FIRST_ALOLA_ROW = 774;
const ALOLA = [19, 20, 26, 27, 28, 37, 38, 50, 51, 52, 53, 74, 75, 76, 88, 89, 103, 105];

/** Saves and teams hold these rows: one never changes its meaning. */
const FORMS: readonly Form[] = [
  [748, 386, 1], // Deoxys
  [749, 386, 2],
  [750, 386, 3],
  [751, 413, 1], // Wormadam
  [752, 413, 2],
  [753, 479, 1], // Rotom
  [754, 479, 2],
  [755, 479, 3],
  [756, 479, 4],
  [757, 479, 5],
  [758, 487, 1], // Giratina
  [759, 492, 1], // Shaymin
  [760, 550, 1], // Basculin
  [761, 641, 1], // Tornadus
  [762, 642, 1], // Thundurus
  [763, 645, 1], // Landorus
  [764, 646, 2], // Kyurem
  [765, 646, 1],
  [766, 678, 1], // Meowstic
  [767, 710, 1], // Pumpkaboo
  [768, 710, 2],
  [769, 710, 3],
  [770, 711, 1], // Gourgeist
  [771, 711, 2],
  [772, 711, 3],
  [773, 720, 1], // Hoopa
  ...ALOLA.map((national, index): Form => [FIRST_ALOLA_ROW + index, national, 1]),
  [878, 745, 1], // Lycanroc
  [879, 745, 2],
  [880, 744, 1], // Rockruff
  [881, 741, 1], // Oricorio
  [882, 741, 2],
  [883, 741, 3],
  [884, 800, 1], // Necrozma
  [885, 800, 2],
  [886, 718, 1], // Zygarde
  [887, 658, 1], // Greninja
];

export const ROWS: readonly FormRow[] = FORMS.map(([row, national, form]) => ({
  row,
  file: row + FIRST_FORM,
  national,
  base: gameSpecies(national),
  form,
}));

/** The last three bytes of a Pokémon, which the games carry along unread: "FV" and a forced look. */
export const VARIANT_AT = { colosseum: 0x135, xd: 0xc1 } as const;
const MARK = [0x46, 0x56] as const;
const FORM_BITS = 0x7f;
const FEMALE = 0x80;

export const formOfRow = (row: number): FormRow | undefined => ROWS.find((entry) => entry.row === row);

export const isRow = (species: number): boolean => formOfRow(species) !== undefined;

/** 0 where the form has no row of its own. */
export const rowOf = (base: number, form: number): number =>
  ROWS.find((entry) => entry.base === base && entry.form === (form & FORM_BITS))?.row ?? 0;

function variantBytes(bytes: Uint8Array, game: string): Uint8Array | undefined {
  if (game !== "colosseum" && game !== "xd") return undefined;
  const at = VARIANT_AT[game];
  return bytes.length < at + 3 ? undefined : bytes.subarray(at, at + 3);
}

const forcedLook = (variant: Uint8Array): number =>
  variant[0] === MARK[0] && variant[1] === MARK[1] ? variant[2]! : 0;

const speciesIn = (bytes: Uint8Array, game: string): number =>
  speciesToColosseum(game, dataView(bytes).getUint16(0));

/** Turns a Pokémon into what the save keeps, in place; true when it was a form's row. */
export function toStored(bytes: Uint8Array, game: string): boolean {
  const variant = variantBytes(bytes, game);
  const entry = variant && formOfRow(speciesIn(bytes, game));
  if (!entry) return false;
  dataView(bytes).setUint16(0, speciesFromColosseum(game, entry.base));
  variant.set([...MARK, entry.form | (forcedLook(variant) & FEMALE)]);
  return true;
}

/** Turns a saved Pokémon into its form's row, in place; true when it has one. */
export function toRow(bytes: Uint8Array, game: string): boolean {
  const variant = variantBytes(bytes, game);
  const look = variant ? forcedLook(variant) : 0;
  const row = look && rowOf(speciesIn(bytes, game), look);
  if (!variant || !row) return false;
  dataView(bytes).setUint16(0, speciesFromColosseum(game, row));
  variant.set(look & FEMALE ? [...MARK, FEMALE] : [0, 0, 0]);
  return true;
}

/** The forms among these rows that the game can keep as base and form: those whose base it has too. */
export function chunkEntries(ids: Iterable<number>): Pick<FormRow, "row" | "base" | "form">[] {
  const present = new Set(ids);
  return ROWS.filter(
    ({ row, base }) => present.has(row) && (base < FIRST_LATER_ROW || present.has(base)),
  ).map(({ row, base, form }) => ({ row, base, form }));
}
