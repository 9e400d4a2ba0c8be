import { bestOf, normalize, type RoomRules } from "../../rules/formats.ts";
import { parseRoomCode } from "../../rules/room-code.ts";
import { shortText } from "../../rules/short-text.ts";
import { type AnyRecord, isRecord, listOf, numberOf, recordOf, wholeWithin } from "../../rules/values.ts";
import { PARTY_SIZE, validWireMember, variantOf, type WireMember } from "../../rules/wire-member.ts";

/** What a room says before a game, made into values that are safe to hand to the game. */

/** The stadiums a room can use. */
export const STAGES = 6;
export const NAME_LENGTH = 16;
export const LAST_SPECIES = 0xffff;
/** No set has so many draws. Each start has its looks made, so a room must not give them without end. */
const LAST_GAME = 99;
/** Characters of JSON; a hero with all its colours has a few hundred. */
const LARGEST_LOOK = 4096;

export type Side = 0 | 1;
export type Pair<T> = [T, T];

export type Player = {
  name: string;
  party: number[];
  /** Null where the games make the Pokémon from its species. */
  members?: (WireMember | null)[];
  variants?: number[];
  /** The player's hero and colours; whoever dresses the hero checks them. */
  look?: AnyRecord;
};

export type BattleStart = {
  game: number;
  seed: number;
  rules: RoomRules;
  bestOf: number;
  /** The players pick on the game's own screen. */
  gamePicks: boolean;
  players: Pair<Player>;
};

/** A room's preview or start, as this launcher got it. A preview has no seed of its own. */
export type Announcement = BattleStart & { side: Side | null; wins: Pair<number>; code: string | null };

export const sideOf = (value: unknown): Side | null => (value === 0 || value === 1 ? value : null);
const gameNumber = (value: unknown): number => wholeWithin(value, 1, LAST_GAME, 1);

const pairOf = <T>(list: unknown, read: (value: unknown) => T): Pair<T> => [
  read(listOf(list)[0]),
  read(listOf(list)[1]),
];

export const winsOf = (wins: unknown): Pair<number> =>
  pairOf(wins, (won) => wholeWithin(won, 0, LAST_GAME, 0));

/** The wins at the end of a set, when the game that this side won decided it. */
export function decidingWins(
  { wins: before, bestOf }: { wins: Pair<number>; bestOf: number },
  winner: Side | null,
): Pair<number> | null {
  if (winner === null || bestOf === 1) return null;
  const wins: Pair<number> = [...before];
  return ++wins[winner] > bestOf / 2 ? wins : null;
}

const stagedRules = (rules: unknown): RoomRules => ({
  ...normalize(rules),
  stage: wholeWithin(recordOf(rules).stage, 0, STAGES - 1, 0),
});

function readPlayer(value: unknown): Player {
  const { name, party: given, members, variants, look } = recordOf(value);
  const slots = (list: unknown) => listOf(list).slice(0, PARTY_SIZE);
  const party = slots(given).map((species) => wholeWithin(species, 0, LAST_SPECIES, 0));
  return {
    name: shortText(name, NAME_LENGTH) || "Trainer",
    party: party.length ? party : [0],
    ...(Array.isArray(members) && {
      members: slots(members).map((member, slot) => (validWireMember(member, party[slot]) ? member : null)),
    }),
    ...(Array.isArray(variants) && { variants: slots(variants).map(variantOf) }),
    ...(isRecord(look) && JSON.stringify(look).length <= LARGEST_LOOK && { look }),
  };
}

export const readStart = (message: AnyRecord): BattleStart => ({
  game: gameNumber(message.game),
  seed: numberOf(message.seed) >>> 0,
  rules: stagedRules(message.rules),
  bestOf: bestOf(message.bestOf),
  gamePicks: Boolean(message.gamePicks),
  players: pairOf(message.players, readPlayer),
});

/** `rules` are the room's as last known, for a message that names none. */
export const readAnnouncement = (message: AnyRecord, rules?: RoomRules): Announcement => ({
  ...readStart({ ...message, rules: message.rules ?? rules }),
  side: sideOf(message.side),
  wins: winsOf(message.wins),
  code: parseRoomCode(message.code),
});
