import { type RoomRules, rulesLine } from "../../rules/formats.ts";
import { formatRoomCode } from "../../rules/room-code.ts";
import { memberLine, PARTY_SIZE, validWireMember } from "../../rules/wire-member.ts";
import { type BattleStart, type Side, sideOf } from "./battle-start.ts";

/** The lines a game is started with, and what may pass between two games. */

/** The side of a spectator's game, and of a replay's. */
export const WATCHING = 2;
export const LINE_LENGTH = 480;

/** What the player's game can do, and whether the room is for both games. */
export type Features = { rules: boolean; picks: boolean; crossplay: boolean };

/** A stranger may give the game a player's choice and nothing else: other lines steer the game itself. */
export const isChoice = (line: unknown): line is string =>
  typeof line === "string" && line.length <= LINE_LENGTH && /^(act|irekae|pick)( \P{Cc}*)?$/u.test(line);

const lineName = (name: string): string => name.replace(/[\s\p{Cc}]/gu, "_") || "Trainer";

/** The winner that follows `end`; none is a draw. */
export const winnerOf = (word: string | undefined): Side | null => sideOf(word ? Number(word) : null);

export function rulesLines(rules: RoomRules, features: Features, gamePicks = false): string[] {
  const line = [
    (features.rules && rulesLine(rules)) || "rules",
    ...(gamePicks && features.picks && rules.preview ? ["pick=1"] : []),
    ...(features.crossplay ? ["crossplay=1"] : []),
  ].join(" ");
  return line === "rules" ? [] : [line];
}

type Config = { side: number; rules: RoomRules; code?: string | null };

export const configLine = ({ side, rules, code }: Config): string =>
  `config ${side} ${rules.level} ${rules.size} ${rules.stage} ${formatRoomCode(code)}`.trimEnd();

export function startLines({ seed, players }: BattleStart, looks: readonly string[] = []): string[] {
  const members = players.flatMap(({ party, members = [], variants }, side) =>
    members.flatMap((member, slot) =>
      validWireMember(member, party[slot]) ? memberLine(side, slot, member, variants?.[slot]) : [],
    ),
  );
  const names = players.map(({ name }) => lineName(name));
  const species = players.flatMap(({ party }) =>
    Array.from({ length: PARTY_SIZE }, (_, slot) => party[slot] ?? 0),
  );
  return [...members, ...looks, ["start", seed, ...names, ...species].join(" ")];
}
