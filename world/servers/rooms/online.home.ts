/*
 * Fills a player's home with replay files before it is used. Each `Evening` names the players, the
 * rules and who won each game; `replayFile` plays small battles on seeds chosen for those winners
 * and writes them out as one line of JSON. `furnish` puts the player's own evenings in the replays
 * folder and the one that was sent in the downloads.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { normalize } from "../../../src/rules/formats.ts";
import { builtParties } from "../../creatures/built-parties.ts";
import type { Furnish } from "../../home/furnishing.ts";
import { partyOf, VERSIONS } from "./rivals.ts";
import { seedsWonBy, smallBattle } from "./small-battle.ts";

/** The player has battled before: some replays of their own, and one that a friend sent. */

type Evening = {
  savedAt: string;
  players: [string, string];
  role: string;
  rules: object;
  /** Who won each game. */
  winners: number[];
  kept?: boolean;
};

function replayFile({ savedAt, players: names, role, rules: asked, winners, kept = false }: Evening): string {
  const rules = normalize(asked);
  // A lone winner means a single game; any more make it a best of 3, whose score is stored as
  // well.
  const bestOf = winners.length > 1 ? 3 : 1;
  const players = names.map((name) => ({ name, ...partyOf(name === "Wes" ? "Corvin" : name) }));
  const games = seedsWonBy(winners, rules.size).map((seed, place) => {
    const { turns, winner } = smallBattle(seed, rules.size);
    // Turns hold a list of lines for each side; they are flattened into [side, line] pairs, turn
    // by turn, side 0 first.
    const lines = turns.flatMap((turn) => turn.flatMap((said, side) => said.map((line) => [side, line])));
    const game = place + 1;
    return { game, start: { game, seed, rules, bestOf, players }, lines, result: { reason: "over", winner } };
  });
  // Winners [1, 0, 0] give wins [1 for side 1, 2 for side 0], stored by side as [2, 1].
  const wins = [0, 1].map((side) => winners.filter((winner) => winner === side).length);
  const origin = { game: "colosseum", cross: true, ...VERSIONS, role };
  const set = bestOf > 1 ? { wins } : null;
  const file = {
    format: 1,
    kind: "quarn-replay",
    savedAt,
    kept,
    ...origin,
    players: names,
    rules,
    bestOf,
    set,
    games,
  };
  return `${JSON.stringify(file)}\n`;
}

const EVENINGS: Evening[] = [
  {
    savedAt: "2026-11-02T19:12:40.000Z",
    players: ["Wes", "Marlowe"],
    role: "host",
    rules: { format: "hoenn" },
    winners: [1, 0, 0],
    kept: true,
  },
  {
    savedAt: "2026-11-09T20:31:05.000Z",
    players: ["Juniper", "Wes"],
    role: "joiner",
    rules: { size: 3 },
    winners: [0],
  },
  {
    savedAt: "2026-11-14T17:48:22.000Z",
    players: ["Marlowe", "Juniper"],
    role: "watcher",
    rules: { level: 100 },
    winners: [1],
  },
];
const SENT: Evening = {
  savedAt: "2026-11-15T21:03:11.000Z",
  players: ["Corvin", "Marlowe"],
  role: "host",
  rules: { format: "quarn" },
  winners: [0],
};

export const furnish: Furnish = ({ data, downloads }) => {
  const folder = join(data, "replays");
  mkdirSync(folder, { recursive: true });
  for (const evening of EVENINGS) {
    // Cuts off the fraction and zone and takes out the colons, which Windows doesn't allow in file
    // names: a time of 19:12:40 becomes 191240.
    const when = evening.savedAt.slice(0, 19).replace("T", " ").replaceAll(":", "");
    writeFileSync(join(folder, `${when} ${evening.players.join(" vs ")}.replay`), replayFile(evening));
  }
  writeFileSync(join(downloads, "Corvin vs Marlowe.replay"), replayFile(SENT));
  return { online: { trainer: "Wes", selected: "story", size: 3, parties: builtParties() } };
};
