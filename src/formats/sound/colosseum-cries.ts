/**
 * Colosseum's cries. The game's own road to one: the species names a sound, the sound a MusyX group and an effect, the
 * effect a macro and a key, the macro a sample, and the group's directory says where that sample lies.
 */
import { copy, u8, u16, view } from "../bytes.ts";
import { dataSection } from "../disc/common-rel.ts";
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";
import { SOUND_EFFECT, SOUNDS, SPECIES } from "../disc/game-tables.ts";
import {
  type EffectGroup,
  effectSamples,
  fxTable,
  type LocatedEffect,
  locateEffect,
  macros,
  sampleDirectory,
} from "./musyx.ts";
import { wav } from "./wav.ts";

/** A sample that claims more than half a minute is no cry but a damaged directory. */
const LONGEST = 11025 * 30;

/** The two groups of cries: entry ids in common.fsys, and a file of the disc. */
const ARCHIVES = [
  {
    group: 4,
    pool: 0x01b90000,
    project: 0x01ba0000,
    directory: 0x01bc0000,
    file: "sound/snd_se_nakigoe.samp",
  },
  {
    group: 9,
    pool: 0x01bd0000,
    project: 0x01be0000,
    directory: 0x01c00000,
    file: "sound/snd_se_nakigoe2.samp",
  },
] as const;

type CryTables = {
  /** Sound ids by National Pokédex number. */
  voices: Map<number, number>;
  sounds: Uint8Array;
  groups: Map<number, EffectGroup>;
};

type DecodedCry = { wav: Uint8Array; rate: number; samples: Int16Array };

export function readTables(disc: Disc): CryTables {
  const common = entries(disc.file("common.fsys"));
  const data = dataSection(common);
  const voices = new Map<number, number>();
  for (let i = 0; i < SPECIES.count; i++) {
    const row = SPECIES.offset + i * SPECIES.size;
    const national = u16(data, row + SPECIES.national);
    if (national && !voices.has(national)) voices.set(national, u16(data, row + SPECIES.voice));
  }
  const bytesOf = (id: number) => {
    const entry = common.find((one) => one.id === id);
    if (!entry) throw new Error("The game disc has no Pokémon cries.");
    return copy(entry.data());
  };
  const groups = ARCHIVES.map(({ group, pool, project, directory, file }): [number, EffectGroup] => [
    group,
    {
      fx: fxTable(bytesOf(project), group),
      macros: macros(bytesOf(pool)),
      samples: sampleDirectory(bytesOf(directory)),
      file,
    },
  ]);
  const sounds = copy(view(data, SOUNDS.offset, SOUNDS.count * SOUNDS.size));
  return { voices, sounds, groups: new Map(groups) };
}

/** Where a sound's cry is, or null for a sound that is no cry. */
export function locate(tables: CryTables, sound: number): LocatedEffect<EffectGroup> | null {
  if (!Number.isInteger(sound) || sound < 0 || sound >= SOUNDS.count) return null;
  const row = sound * SOUNDS.size;
  const group = tables.groups.get(u8(tables.sounds, row + 1));
  if (!group || !(u8(tables.sounds, row) & SOUND_EFFECT)) return null;
  return locateEffect(group, u16(tables.sounds, row + 4), LONGEST);
}

export function decodeCry(disc: Disc, tables: CryTables, sound: number): DecodedCry | null {
  const cry = locate(tables, sound);
  const samples = cry && effectSamples(disc, cry);
  return samples && { wav: wav(samples, cry.rate), rate: cry.rate, samples };
}
