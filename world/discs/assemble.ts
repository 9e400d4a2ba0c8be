/** Puts the subjects' parts together as one disc. */
import type { GameId } from "../../src/settings/games.ts";
import { block, letters } from "../bytes.ts";
import { archiveList } from "./archive-list.ts";
import { discImage, mainProgram } from "./disc.ts";
import type { DiscPart } from "./disc-part.ts";
import { archive, type Entry } from "./fsys.ts";
import { messageBytes, messageTable } from "./messages.ts";

type Placed = NonNullable<DiscPart["places"]>[number];

/** Where each message table begins and must end. */
const MESSAGE_TABLES: Record<GameId, [start: number, end: number][]> = {
  colosseum: [
    [0x58044, 0x647b4],
    [0x647b4, 0x76c94],
    [0x76c94, 0x8f724],
  ],
  xd: [[0x4c5c4, 0x90000]],
};
/**
 * `program` puts a short text here whatever the parts bring, so the main program has at least one
 * section.
 */
const CODE = 0x80003100;
/** Bytes of the main program that lie further apart get a section each. */
const SECTION_GAP = 0x20000;

/** The bytes from `start` to the end of the last piece. */
function overlaid(pieces: readonly Placed[], start: number): Uint8Array {
  // Pieces may come in any order, so the length follows from the furthest end. At least one piece
  // is needed: `Math.max` of none is -Infinity, which is no length.
  const whole = new Uint8Array(Math.max(...pieces.map(([at, bytes]) => at + bytes.length)) - start);
  for (const [at, bytes] of pieces) {
    for (let i = 0; i < bytes.length; i++) {
      const [had, wanted] = [whole[at - start + i]!, bytes[i]!];
      // Zero counts as unset: 0x12 over 0 or over 0x12 stays 0x12, but 0x12 over 0x13 throws.
      if (had && wanted && had !== wanted)
        throw new Error(`Two parts of the disc want the byte at 0x${(at + i).toString(16)}.`);
      whole[at - start + i] = had || wanted;
    }
  }
  return whole;
}

/** common_rel, the module that holds the games' tables: as long as the discs' own, and nearly all of it zeros. */
function commonRel(places: readonly Placed[]): Uint8Array {
  const [start, size] = [0x200, 0x150000];
  // Places count from the data section, so one at 0x58044 lies at 0x58244 of the module.
  return (
    block(start + size)
      // Section 4 of the table at 0x40; its offset's lowest bit is a flag.
      .u32(0x0c, 8, 0x40)
      .u32(0x40 + 4 * 8, start + 1, size)
      .put(start, overlaid(places, 0)).bytes
  );
}

function program(pieces: readonly Placed[]): Uint8Array {
  const sections: Placed[][] = [];
  let end = 0;
  for (const piece of [[CODE, letters("The game's own code.")] as const, ...pieces].sort(
    (a, b) => a[0] - b[0],
  )) {
    // The text at CODE ends at 0x80003114, so a piece at 0x80023114 still joins its section and
    // one a byte later opens the next. The first piece must lie above SECTION_GAP, or there is no
    // section to push it to.
    if (piece[0] > end + SECTION_GAP) sections.push([]);
    sections.at(-1)!.push(piece);
    // A piece can end inside a longer one before it, so `end` must not move back.
    end = Math.max(end, piece[0] + piece[1].length);
  }
  return mainProgram(...sections.map((all) => ({ address: all[0]![0], bytes: overlaid(all, all[0]![0]) })));
}

function byKey<Key, Value>(rows: readonly (readonly [Key, Value])[], what: string): Map<Key, Value> {
  const map = new Map<Key, Value>();
  for (const [key, value] of rows) {
    // Values are compared by identity: a text given twice passes, but two byte arrays for one path
    // are refused even if their bytes agree.
    if (map.has(key) && map.get(key) !== value)
      throw new Error(`Two parts of the disc want the ${what} ${key}.`);
    map.set(key, value);
  }
  return map;
}

function messageTables(game: GameId, messages: NonNullable<DiscPart["messages"]>): Placed[] {
  // Tables are filled in ascending order of id, each with as many texts as fit.
  const left = [...byKey(messages, "message")].sort((a, b) => a[0] - b[0]);
  const tables = MESSAGE_TABLES[game].map(([start, end]): Placed => {
    let at = start + 0x10;
    const over = left.findIndex(([, text]) => {
      // A text costs its 8-byte row, two bytes a character and two for its end: "Hi" takes 8 + 6 =
      // 14.
      at += 8 + messageBytes(text).length;
      return at > end;
    });
    // Taking the texts out of `left` lets the next table go on where this one stopped; with none
    // left, a table is written empty.
    return [start, messageTable(left.splice(0, over < 0 ? left.length : over))];
  });
  if (left.length)
    throw new Error(`The disc's message tables have no room for ${left.length} of their texts.`);
  return tables;
}

function countWords(counts: NonNullable<DiscPart["counts"]>): Placed[] {
  // The last value set for a key stays in a Map, so ascending counts leave the greatest: 3 and 5
  // for one word give 5. Both would clash in `overlaid`.
  const greatest = new Map(counts.toSorted((a, b) => a[1] - b[1]));
  return [...greatest].map(([at, count]) => [at, block(4).u32(0, count).bytes]);
}

export function assembleDisc(game: GameId, parts: readonly DiscPart[]): Uint8Array {
  const all = <Item>(of: (part: DiscPart) => Item[] | undefined) => parts.flatMap((part) => of(part) ?? []);
  const places = [
    ...all((part) => part.places),
    ...countWords(all((part) => part.counts)),
    ...messageTables(
      game,
      all((part) => part.messages),
    ),
  ];
  const shared = new Map<string, Entry[]>([
    ["common.fsys", [{ name: "common_rel", id: 0x1000, data: commonRel(places) }]],
  ]);
  // Further entries follow common_rel in common.fsys, in the order of the parts.
  for (const [file, entries] of all((part) => Object.entries(part.entries ?? {})))
    shared.set(file, [...(shared.get(file) ?? []), ...entries]);
  const archives = [...shared].map(([file, entries]): [string, Uint8Array] => [file, archive(entries)]);
  if (game === "xd") archives.push(["gsfsys.toc", archiveList(all((part) => part.listed))]);
  const files = byKey([...archives, ...all((part) => Object.entries(part.files ?? {}))], "file");
  return discImage({ game, files: Object.fromEntries(files), program: program(all((part) => part.program)) });
}
