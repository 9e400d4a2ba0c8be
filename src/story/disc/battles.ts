/** The game's list of battles, which is in the story's order, with the place of each. */
import { u8, u16, u32, view } from "../../formats/bytes.ts";
import type { OpenStory } from "./tables.ts";

type BattleKind = "story" | "challenge" | "mountain";
/** `place` is in the game's capitals; `keys` are its trainers'. */
export type Battle = { index: number; kind: BattleKind; place: string; area: number | null; keys: string[] };

/** The other kinds are tests and Battle Mode's. */
const KINDS: Record<number, BattleKind> = {
  1: "story",
  2: "story",
  16: "story",
  3: "challenge",
  5: "challenge",
  6: "challenge",
  7: "challenge",
  8: "mountain",
  9: "mountain",
};
const MOST_ROWS = 4096;
const SLOTS = [0, 8, 16, 24];
const FIGHT_FLOOR_ID = 2;

type Table = { at: number; count: number; size: number };
type Layout = Record<"battles" | "fightFloors" | "floors", Table> & {
  fightFloor: number;
  key(battle: Uint8Array, slot: number): string | null;
  /** A field is a map that is walked on, not a battle's stage. */
  floor(row: Uint8Array): { id: number; area: number; name: number; field: boolean };
};

const BATTLES: Record<OpenStory["game"], Layout> = {
  colosseum: {
    battles: { at: 0x109fbc, count: 0x14a6b8, size: 0x38 },
    fightFloors: { at: 0x8f974, count: 0x14a68c, size: 0x18 },
    floors: { at: 0x8bcf4, count: 0x14a670, size: 0x4c },
    fightFloor: 4,
    key: (battle, slot) => (u16(battle, 0x18 + slot) ? `t${u16(battle, 0x18 + slot)}` : null),
    floor: (row) => ({
      id: u32(row, 0x0c),
      area: u8(row, 1),
      name: u32(row, 0x24),
      field: u8(row, 0) >> 5 === 1,
    }),
  },
  xd: {
    battles: { at: 0x2370, count: 0xa632c, size: 0x3c },
    fightFloors: { at: 0x8b08, count: 0xa6330, size: 0x18 },
    floors: { at: 0x10f1c, count: 0xa6370, size: 0x40 },
    fightFloor: 6,
    key: (battle, slot) => `${u16(battle, 0x1c + slot)}:${u16(battle, 0x1e + slot)}`,
    floor: (row) => ({ id: u16(row, 2), area: u8(row, 0), name: u32(row, 0x18), field: u8(row, 1) === 1 }),
  },
};

/** The battles that name at least one of the `known` trainers. */
export function readBattles({ game, data, messages }: OpenStory, known: ReadonlySet<string>): Battle[] {
  const layout = BATTLES[game];
  if ([layout.battles, layout.fightFloors, layout.floors].some(({ count }) => u32(data, count) > MOST_ROWS))
    return [];
  const rowsOf = ({ at, count, size }: Table) =>
    Array.from({ length: u32(data, count) }, (_, i) => view(data, at + i * size, size));

  const places = new Map<number, string>();
  const fieldAreas = new Map<string, number>();
  for (const { id, area, name, field } of rowsOf(layout.floors).map(layout.floor)) {
    const place = messages.get(name) ?? "";
    places.set(id, place);
    if (field && place && !fieldAreas.has(place)) fieldAreas.set(place, area);
  }
  // A battle's floor may have no field of its own: REALGAM TOWER 2F lies where REALGAM TOWER does.
  const longestFirst = [...fieldAreas].sort(([a], [b]) => b.length - a.length);
  const fightPlaces = rowsOf(layout.fightFloors).map((row) => places.get(u16(row, FIGHT_FLOOR_ID)));

  return rowsOf(layout.battles).flatMap((row, index) => {
    const kind = KINDS[u8(row, 0)];
    const keys = [...new Set(SLOTS.flatMap((slot) => layout.key(row, slot) ?? []))].filter((key) =>
      known.has(key),
    );
    if (!kind || !keys.length) return [];
    const place = fightPlaces[u16(row, layout.fightFloor)] ?? "";
    return {
      index,
      kind,
      place,
      area: longestFirst.find(([field]) => place.startsWith(field))?.[1] ?? null,
      keys,
    };
  });
}
