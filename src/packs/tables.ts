/** The tables of Colosseum's disc that packs and later generations are made from. */
import { copy, u16, u32, view } from "../formats/bytes.ts";
import { dataSection } from "../formats/disc/common-rel.ts";
import { withDisc } from "../formats/disc/disc.ts";
import { entries } from "../formats/disc/fsys.ts";
import { ABILITY_MESSAGES } from "../formats/disc/game-tables.ts";
import { imageStamp } from "../formats/disc/image-file.ts";
import { dolOffset } from "../formats/disc/main-program.ts";
import { messageNames } from "../formats/disc/messages.ts";
import { MOVE_TEXTS, moveRow } from "../formats/disc/named-rows.ts";
import { readSpeciesTable } from "../formats/disc/species-table.ts";
import { load } from "../generations/data-files.ts";
import { numbersIn } from "../generations/lookups.ts";
import { FAIRY_TYPE, nameKey, SAME_ABILITIES, TYPE_NAMES } from "../generations/numbering.ts";
import { attempt } from "../main/files/files.ts";
import { activeGame } from "../main/preferences.ts";
import { givingWay } from "../main/tasks/give-way.ts";
import { teamDisc } from "../port/team-disc.ts";
import type { GameTables, TableSpecies } from "../rules/later/game-tables.ts";

const LAST_MOVE_ROW = 357;
const LAST_ABILITY = 77;
/** In the running game: the TMs and then the HMs. */
const MACHINES = { address: 0x80368018, size: 8, move: 6 };
export const MACHINE_COUNT = 58;
const SPRITE_HEADER = { size: 0x80, format: 0x0b, rgba8: 0x45 };

export type NamedSpecies = TableSpecies & { name: string };

export type SpriteHeaders = { body: Uint8Array; face: Uint8Array };

export type PackTables = Omit<GameTables, "species"> & {
  species: readonly NamedSpecies[];
  /** By the game's numbers, as they are shown. */
  moveNames: ReadonlyMap<number, string>;
  abilityNames: ReadonlyMap<number, string>;
  /** From a move to the index of its TM or HM. */
  tmMoves: ReadonlyMap<number, number>;
  /** What the texture files of a pack's pictures begin with. Found when first asked for: that may unpack every sprite. */
  headers(): Promise<SpriteHeaders>;
};

/** The lowest number of each name. */
const byName = (names: Iterable<readonly [number, string]>): Map<string, number> =>
  new Map([...names].reverse().map(([id, name]) => [nameKey(name), id]));

/** The disc spells some its own way ("LIGHTNINGROD"). */
const laterAbilityNames = (): [number, string][] =>
  Object.entries(attempt(() => load(4).abilities) ?? {})
    .map(([number, { name }]): [number, string] => [Number(number), name])
    .filter(([number]) => number <= SAME_ABILITIES);

async function spriteHeader(rom: string, file: string): Promise<Uint8Array> {
  const giveWay = givingWay();
  const { size, format, rgba8 } = SPRITE_HEADER;
  let header: Uint8Array | undefined;
  for (const entry of entries(withDisc(rom, (disc) => disc.file(file)))) {
    await giveWay();
    const sprite = entry.data();
    if (sprite.length <= size || !u16(sprite, 0) || !u16(sprite, 2)) continue;
    if (sprite[format] === rgba8) return copy(view(sprite, 0, size));
    header ??= copy(view(sprite, 0, size));
  }
  if (!header) throw new Error(`The game disc has no sprite to copy in ${file}.`);
  header[format] = rgba8;
  return header;
}

const spriteHeaders = async (rom: string): Promise<SpriteHeaders> => ({
  body: await spriteHeader(rom, "poke_body.fsys"),
  face: await spriteHeader(rom, "poke_face.fsys"),
});

/** The move that each TM and HM teaches. */
export function machineMoves(dol: Uint8Array): number[] {
  const start = dolOffset(dol, MACHINES.address) + MACHINES.move;
  return numbersIn([0, MACHINE_COUNT - 1]).map((index) => u16(dol, start + index * MACHINES.size));
}

const readGameTables = (rom: string): PackTables =>
  withDisc(rom, (disc) => {
    const data = dataSection(entries(disc.file("common.fsys")));
    const nameOf = messageNames(data);
    const names = (last: number, message: (id: number) => number) =>
      new Map(
        numbersIn([1, last])
          .map((id) => [id, nameOf(message(id))] as const)
          .filter(([, name]) => name),
      );
    const moveRows = numbersIn([0, LAST_MOVE_ROW]).map((id) => copy(moveRow(data, false, id)));
    const moveNames = names(LAST_MOVE_ROW, (id) => u32(moveRows[id]!, MOVE_TEXTS.name));
    const abilityNames = names(LAST_ABILITY, (id) => ABILITY_MESSAGES + id);
    let headers: SpriteHeaders | undefined;
    return {
      species: readSpeciesTable(data, false).map(({ id, national, name, row }) => ({
        id,
        national,
        name,
        row: copy(row),
      })),
      moves: byName(moveNames),
      moveRows,
      moveNames,
      abilities: byName([...abilityNames, ...laterAbilityNames()]),
      abilityNames,
      tmMoves: new Map(machineMoves(disc.dol()).map((move, index) => [move, index])),
      types: TYPE_NAMES.slice(0, FAIRY_TYPE).map(nameKey),
      headers: async () => (headers ??= await spriteHeaders(rom)),
    };
  });

let kept: { stamp: string; tables: PackTables } | null = null;

/** The same record for as long as the disc is the same. */
export function packTables(rom: string): PackTables {
  const stamp = imageStamp(rom);
  if (kept?.stamp !== stamp) kept = { stamp, tables: readGameTables(rom) };
  return kept.tables;
}

/** The disc that the chosen game's packs are made from. `what` begins the sentence for when there is none. */
export function packsDisc(
  rom: string,
  what = `${activeGame().shortName}'s later generations are made`,
): string {
  return activeGame().id === "colosseum" ? rom : teamDisc(what);
}
