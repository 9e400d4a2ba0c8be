/** Colosseum's cries: sound effects in two groups of their own. */
import { block } from "../bytes.ts";
import type { DiscPart } from "../discs/disc-part.ts";
import { type EffectParts, effectGroups } from "./musyx-projects.ts";

/**
 * A cry need bring only its wave and its sound number. Without a `group` it goes into group 4.
 */
export type Cry = Pick<EffectParts, "wave" | "sound"> & Partial<EffectParts> & { group?: 4 | 9 };

/**
 * `ids` is keyed by the part names in projectFiles and replaces the ids worked out there from
 * `group`.
 */
const GROUPS = [
  { group: 4, base: "snd_se_nakigoe", ids: { pool: 0x01b90000, proj: 0x01ba0000, sdir: 0x01bc0000 } },
  { group: 9, base: "snd_se_nakigoe2", ids: { pool: 0x01bd0000, proj: 0x01be0000, sdir: 0x01c00000 } },
];

/**
 * The defaults stand before the spread, so that a cry's own `rate` or `rootKey` wins.
 */
export const colosseumCries = (cries: Cry[]): DiscPart =>
  effectGroups(
    "colosseum",
    GROUPS.map((one) => ({
      ...one,
      samples: cries
        .filter(({ group = 4 }) => group === one.group)
        .map((cry) => ({ rate: 11025, rootKey: 60, ...cry })),
    })),
  );

const SPECIES = {
  colosseum: { table: 0x121a04, size: 0x11c, voice: 0x0e },
  xd: { table: 0x280f8, size: 0x124, voice: 0x0c },
};

/** Species rows from 1 on with nothing but their National number and the sound of their cry. */
export const voices = (game: keyof typeof SPECIES, rows: [national: number, sound: number][]): DiscPart => {
  const { table, size, voice } = SPECIES[game];
  // Row 0 is passed over: Colosseum's first pair lands at 0x121a04 + 0x11c = 0x121b20. XD's count
  // includes that row, hence the 1 added.
  return {
    places: rows.map(([national, sound], i) => [
      table + (i + 1) * size,
      block(size).u16(voice, sound).u16(0x12, national).bytes,
    ]),
    counts: game === "xd" ? [[0xa63ac, rows.length + 1]] : [],
  };
};
