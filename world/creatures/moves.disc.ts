/*
 * Lays out a game's move table and the messages that name and describe the moves. The public moves
 * and the game's shadow moves form one list, which fills the rows and is then used again for the
 * texts, so numbers and names agree. Colosseum also gets the table of machines.
 */
import type { GameId } from "../../src/settings/games.ts";
import { block } from "../bytes.ts";
import type { OnDisc } from "../discs/disc-part.ts";
import { allMoves, inLines, MACHINES, NAME_IDS, TYPES } from "./facts/facts.ts";

const ROW = 0x38;
/**
 * Rows are equally long in both games, but the power and the values after it sit two bytes later
 * in XD.
 */
const LAYOUT = {
  colosseum: { table: 0x11c7c4, rows: 358, power: 0x16 },
  xd: { table: 0xa0a60, rows: 375, power: 0x18 },
};
const MACHINE_TABLE = 0x80368018;

/**
 * Ids follow the order of the names below, so a new one belongs at the end. XD's 18 take 356 to
 * 373, within its 375 rows; Colosseum's two fill its last rows.
 */
const FIRST_SHADOW_MOVE = 356;
/** Each with its power. */
const SHADOW_MOVES = {
  colosseum: { RUSH: 90, "????": 0 },
  xd: {
    BLITZ: 40,
    RUSH: 55,
    BREAK: 75,
    END: 120,
    WAVE: 50,
    RAVE: 70,
    STORM: 95,
    FIRE: 75,
    BOLT: 75,
    CHILL: 75,
    BLAST: 80,
    SKY: 0,
    HOLD: 0,
    MIST: 0,
    PANIC: 0,
    DOWN: 0,
    SHED: 0,
    HALF: 1,
  },
};

export function moveTable(game: GameId) {
  const { rows, power } = LAYOUT[game];
  // Whatever is not set here, such as type and accuracy, is copied from the first move.
  const shadow = Object.entries(SHADOW_MOVES[game]).map(([name, power], i) => ({
    ...allMoves()[0]!,
    id: FIRST_SHADOW_MOVE + i,
    name: /^\?/.test(name) ? name : `SHADOW ${name}`,
    power,
    text: "A move that only a Shadow Pokemon knows.",
  }));
  const moves = [...allMoves(), ...shadow];
  // Rows that no move claims, such as 0 and 355, stay zero.
  const all = block(rows * ROW);
  for (const move of moves) {
    const at = move.id * ROW;
    all
      .u8(
        at,
        move.priority,
        move.pp,
        TYPES.indexOf(move.type),
        move.target,
        move.accuracy,
        move.chance,
        ...move.flags,
      )
      .u16(at + power, move.power, 0, move.effect)
      .u32(at + 0x20, NAME_IDS.move + move.id)
      .u32(at + 0x2c, NAME_IDS.moveText + move.id);
  }
  return { moves, bytes: all.bytes };
}

export const onDisc: OnDisc = (game) => {
  const { moves, bytes } = moveTable(game);
  // Eight bytes for each machine: a zero word, then the move's number.
  const machines = block(MACHINES.length * 8).u32(0, ...MACHINES.flatMap((move) => [0, move]));
  return {
    places: [[LAYOUT[game].table, bytes]],
    program: game === "xd" ? [] : [[MACHINE_TABLE, machines.bytes]],
    messages: moves.flatMap(({ id, name, text }) => [
      [NAME_IDS.move + id, name] as const,
      [NAME_IDS.moveText + id, inLines(text)] as const,
    ]),
  };
};
