import { bestOf, normalize, type RoomRules } from "../../rules/formats.ts";
import { parseCode } from "../../rules/room-code.ts";
import { shortText } from "../../rules/short-text.ts";
import { listOf, recordOf, textOf, wholeWithin } from "../../rules/values.ts";

/** What the room server says of its rooms, made safe to draw. A text that it left out is empty. */

export type RoomRow = {
  /** Bare. */
  code: string;
  /** The host's trainer name. */
  name: string;
  /** "waiting" for a challenger; anything else is a battle under way. */
  status: string;
  build: string;
  /** The host's game, launcher and protocol. */
  version: string;
  launcher: string;
  protocol: number | null;
  rules: RoomRules;
  bestOf: number;
  players: string[] | null;
};

export type CoopRow = {
  code: string;
  host: string;
  game: string;
  build: string;
  version: string;
  /** "waiting" for a second player, or "playing". */
  status: string;
  /** Since it opened. */
  minutes: number;
};

const MOST_ROWS = 500;

export const namesOf = (players: unknown): string[] | null =>
  Array.isArray(players) ? players.slice(0, 2).map((name) => shortText(name)) : null;

/** `Number` makes 0 of null and of an empty text, and a missing protocol is none. */
export function protocolOf(value: unknown): number | null {
  const given = typeof value === "number" || textOf(value).trim() !== "";
  return given && Number.isFinite(Number(value)) ? Number(value) : null;
}

export function roomRow(value: unknown): RoomRow {
  const row = recordOf(value);
  return {
    code: parseCode(row.code) ?? "",
    name: shortText(row.name),
    status: shortText(row.status),
    build: shortText(row.build),
    version: shortText(row.version),
    launcher: shortText(row.launcher),
    protocol: protocolOf(row.protocol),
    rules: normalize(row.rules),
    bestOf: bestOf(row.bestOf),
    players: namesOf(row.players),
  };
}

export function coopRow(value: unknown): CoopRow {
  const row = recordOf(value);
  return {
    code: parseCode(row.code) ?? "",
    host: shortText(row.host),
    game: shortText(row.game),
    build: shortText(row.build),
    version: shortText(row.version),
    status: shortText(row.status),
    minutes: wholeWithin(row.minutes, 0, Number.MAX_SAFE_INTEGER, 0),
  };
}

/** The rows of a list's answer that name a room. */
export const rowsOf = <Row extends { code: string }>(body: unknown, read: (row: unknown) => Row): Row[] =>
  listOf(recordOf(body).rooms)
    .slice(0, MOST_ROWS)
    .map(read)
    .filter(({ code }) => code);
