/** Both games' sound effects: those of the menus and the field, of battles, and of Colosseum's moving Pokémon. */
import { copy, u8, u16, view } from "../bytes.ts";
import { dataSection } from "../disc/common-rel.ts";
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";
import { isXd, SOUND_EFFECT, SOUNDS, TABLES } from "../disc/game-tables.ts";
import {
  type EffectGroup,
  effectSamples,
  fxTable,
  type LocatedEffect,
  locateEffect,
  macros,
  sampleDirectory,
} from "./musyx.ts";
import { SOUND_STREAM, soundTables } from "./xd-streams.ts";

/**
 * The order matters: a layout's `groups` are matched to these by index. Colosseum's 6, 5 and 8 are
 * General, Battle and Motion; XD's 2 and 3 are General and Battle.
 */
const PROJECTS = [
  { base: "snd_se", label: "General" },
  { base: "snd_se_battle", label: "Battle" },
  { base: "snd_se_motion", label: "Motion" },
] as const;
type Label = (typeof PROJECTS)[number]["label"];

type Layout = {
  /** The MusyX group of each project that the game has. */
  groups: readonly number[];
  /**
   * Cuts the table of sounds out of the data section, with sound n at n * 12.
   */
  rows(data: Uint8Array): Uint8Array;
  /**
   * Null for a row that is no effect.
   */
  groupOf(row: Uint8Array): number | null;
};

const SIZE = 12;
/**
 * Both layouts keep the effect's id here, in two bytes, so `locate` needs no case for each game.
 */
const FX_ID = 4;
/** No effect is near this long: more is a damaged directory. */
const LONGEST = 48000 * 30;

const LAYOUTS = {
  colosseum: {
    groups: [6, 5, 8],
    rows: (data) => view(data, SOUNDS.offset, SOUNDS.count * SIZE),
    groupOf: (row) => (u8(row, 0) & SOUND_EFFECT ? u8(row, 1) : null),
  },
  xd: {
    groups: [2, 3],
    rows: (data) => view(data, TABLES.sounds.offset, soundTables(data).sounds * SIZE),
    // The group is the high half of the first byte: 0x35 gives 3, the Battle project. Rows marked
    // as streams have no group.
    groupOf: (row) => (u8(row, 2) & SOUND_STREAM ? null : u8(row, 0) >> 4),
  },
} satisfies Record<string, Layout>;

type EffectBank = EffectGroup & { label: Label };
/**
 * Null is allowed as a key only so that the answer of `groupOf` can be looked up directly; no bank
 * is stored under it.
 */
export type EffectSet = { layout: Layout; rows: Uint8Array; banks: ReadonlyMap<number | null, EffectBank> };
export type Effect = { id: string; sound: number; name: string; kind: "sfx"; group: Label; seconds: number };

/** Only the tables: no sample is decoded until it is played. */
export function readEffects(disc: Disc): EffectSet | null {
  const common = entries(disc.file("common.fsys"));
  const member = (name: string) => common.find((entry) => entry.name === name);
  // Null tells the caller that there are no effects to read, where a missing table would otherwise
  // throw.
  if (!isXd(disc) && !member("common_rel")) return null;
  const layout: Layout = isXd(disc) ? LAYOUTS.xd : LAYOUTS.colosseum;
  const rows = copy(layout.rows(dataSection(common)));
  const banks = new Map<number, EffectBank>();
  for (const [i, group] of layout.groups.entries()) {
    const { base, label } = PROJECTS[i]!;
    const [project, pool, directory] = ["proj", "pool", "sdir"].map((part) => member(`${base}_${part}`));
    // A project needs all three of its members. Without one its group gets no bank, and `locate`
    // then returns null for its sounds.
    if (!project || !pool || !directory) continue;
    try {
      banks.set(group, {
        fx: fxTable(project.data(), group),
        macros: macros(copy(pool.data())),
        samples: sampleDirectory(directory.data()),
        file: `sound/${base}.samp`,
        label,
      });
    } catch {
      // A damaged project takes its own effects off the list, not the songs.
    }
  }
  return { layout, rows, banks };
}

function locate({ layout, rows, banks }: EffectSet, sound: number): LocatedEffect<EffectBank> | null {
  // The whole row must fit: with 120 bytes of rows, sound 9 ends exactly at 120 and passes, while
  // sound 10 is refused.
  if (!Number.isInteger(sound) || sound < 1 || (sound + 1) * SIZE > rows.length) return null;
  const row = view(rows, sound * SIZE, SIZE);
  const bank = banks.get(layout.groupOf(row));
  const effect = bank && locateEffect(bank, u16(row, FX_ID), LONGEST);
  // An effect with a rate of 0 is dropped, because `listEffects` divides by the rate to get its
  // seconds.
  return effect?.rate ? effect : null;
}

export function listEffects(set: EffectSet): Effect[] {
  // A list is made for each label beforehand, so the lookup below can't fail and the result keeps
  // the order of `PROJECTS`, whatever the order of the sound ids.
  const lists = new Map<Label, Effect[]>(PROJECTS.map(({ label }) => [label, []]));
  for (let sound = 1; sound < set.rows.length / SIZE; sound++) {
    const found = locate(set, sound);
    if (!found) continue;
    const group = found.group.label;
    const list = lists.get(group)!;
    // The number in the name counts within the label, so sounds that were skipped leave no gaps.
    // The id stays the sound's own.
    list.push({
      id: String(sound),
      sound,
      name: `${group} effect ${list.length + 1}`,
      kind: "sfx",
      group,
      seconds: found.sample.count / found.rate,
    });
  }
  return [...lists.values()].flat();
}

export function decodeEffect(
  disc: Disc,
  set: EffectSet,
  sound: number,
): { samples: Int16Array; rate: number } | null {
  // Looks the sound up afresh by its id, so it takes any number and gives null where `listEffects`
  // would have left it out.
  const found = locate(set, sound);
  const samples = found && effectSamples(disc, found);
  return samples && { samples, rate: found.rate };
}
