/** The trainers' teams as the game has them under a run or Difficulty, from the files that it writes back. */
import { DDPK_ROW, DPKM_ROW } from "../../formats/disc/decks.ts";
import type { GameId } from "../../settings/games.ts";
import type { Run } from "../../settings/randomizer.ts";
import {
  COLOSSEUM_ROW,
  colosseumRowMember,
  type XdPlaces,
  xdRowMember,
  xdShadowMember,
  xdTeam,
} from "../disc/rows.ts";
import { DECK, type DiscStory, type Member, rowKey, TEAM } from "../story-data.ts";

export const RUN_DECKS = Object.values(DECK);

/**
 * One parsed file for one deck. The rows and ddpk maps hold raw bytes by index, and dtnr holds
 * each trainer's flags and slots by trainer index.
 */
export type TeamsFile = {
  game: GameId;
  deck: number;
  run: Run;
  key: string;
  rows: Map<number, Uint8Array>;
  dtnr: Map<number, XdPlaces>;
  ddpk: Map<number, Uint8Array>;
};

export type RunTeams = {
  trainers: Record<string, (Member | null)[]>;
  shadows: Record<number, Member>;
  decks: number[];
};

/**
 * All or nothing: a wrong count or one word that isn't plain digits gives null, so a line is never
 * half read.
 */
const numbersOf = (words: readonly string[], count: number): number[] | null =>
  words.length === count && words.every((word) => /^\d+$/.test(word)) ? words.map(Number) : null;

function putRow(
  rows: Map<number, Uint8Array>,
  [index = "", hex = "", ...more]: readonly string[],
  size: number,
): void {
  // Each byte takes two digits, so a row of 32 bytes needs exactly 64. The digits are checked
  // first because Buffer.from stops quietly at the first bad one and would leave a short row.
  if (more.length || !/^\d+$/.test(index) || hex.length !== size * 2 || !/^[\da-f]+$/i.test(hex)) return;
  rows.set(Number(index), Buffer.from(hex, "hex"));
}

/** Lines that fit no form are skipped; null for another file, or one that names no run. */
export function parseRunTeams(text: string): TeamsFile | null {
  // Trimming each line also drops the carriage return of a Windows line end, which would otherwise
  // stick to the last word.
  const [[format, version, game, deckWord, deck] = [], ...lines] = text
    .split("\n")
    .map((line) => line.trim().split(" "));
  if (format !== "storyteams" || version !== "1" || (game !== "colosseum" && game !== "xd")) return null;
  const file: Omit<TeamsFile, "run"> = {
    game,
    deck: deckWord === "deck" ? Number(deck) : 0,
    key: "",
    rows: new Map(),
    dtnr: new Map(),
    ddpk: new Map(),
  };
  let run: Run | null = null;
  for (const [kind, ...fields] of lines) {
    if (kind === "key") file.key = fields.join(" ");
    else if (kind === "row") putRow(file.rows, fields, game === "xd" ? DPKM_ROW : COLOSSEUM_ROW);
    else if (kind === "ddpk") putRow(file.ddpk, fields, DDPK_ROW);
    else if (kind === "dtnr") {
      // When numbersOf gives null the index is undefined and the line is skipped. Otherwise the
      // first number is the index, the second the flags, and the other TEAM numbers are the slots.
      const [index, flags = 0, ...slots] = numbersOf(fields, 2 + TEAM) ?? [];
      if (index !== undefined) file.dtnr.set(index, { flags, slots });
    } else if (kind === "run") {
      // The seed is put in capitals, as spoiler logs and saves compare it: "run 00a3f29c 19 7"
      // becomes seed 00A3F29C, options 19, generations 7.
      const [options, generations = 0] = numbersOf(fields.slice(1), 2) ?? [];
      if (options !== undefined) run = { seed: (fields[0] ?? "").toUpperCase(), options, generations };
    }
  }
  return run && { ...file, run };
}

/** The file holds only the rows that differ from the disc's. */
function colosseumTeams({ raw, trainers, shadows }: DiscStory, { rows }: TeamsFile): RunTeams {
  const memberIn = (row: number) => colosseumRowMember(rows.get(row) ?? raw.get(rowKey(0, row)), row);
  const teams: RunTeams = { trainers: {}, shadows: {}, decks: [0] };
  // Shadow Pokémon that the disc already has are read at their disc row, whether or not a
  // trainer's team holds them.
  for (const { id, member } of Object.values(shadows)) {
    const now = memberIn(member.row);
    if (now) teams.shadows[id] = now;
  }
  for (const { key, first, team } of trainers) {
    teams.trainers[key] = team.map((_, k) => memberIn(first + k));
    // This adds the ones that only the run made into Shadow Pokémon. An id already set above keeps
    // its member.
    for (const member of teams.trainers[key]) if (member?.shadow) teams.shadows[member.shadow] ??= member;
  }
  return teams;
}

function xdTeams({ raw, trainers }: DiscStory, files: readonly TeamsFile[]): RunTeams {
  const teams: RunTeams = { trainers: {}, shadows: {}, decks: [] };
  // Shared by all decks, since another deck's team can look up the same ids; only the story deck's
  // file fills it.
  const shadows = new Map<number, ReturnType<typeof xdShadowMember>>();
  for (const kind of RUN_DECKS) {
    // A deck without a file is left out of decks, and its trainers get no entry at all rather than
    // the disc's team.
    const file = files.find(({ deck }) => deck === kind);
    if (!file) continue;
    teams.decks.push(kind);
    const memberIn = (row: number) => xdRowMember(file.rows.get(row) ?? raw.get(rowKey(kind, row)), row);
    // These must be in the map before the trainers below are read, as xdTeam looks up its Shadow
    // slots there. An id that isn't found becomes an empty place.
    for (const [id, bytes] of kind === DECK.story ? file.ddpk : [])
      shadows.set(id, xdShadowMember(bytes, id, memberIn));
    for (const { key, deck, index } of trainers) {
      const places = deck === kind && file.dtnr.get(index);
      if (places) teams.trainers[key] = xdTeam(places, memberIn, (id) => shadows.get(id) ?? null);
    }
  }
  for (const [id, member] of shadows) if (member) teams.shadows[id] = member;
  return teams;
}

/**
 * Colosseum without a file falls through to xdTeams, which finds no deck in an empty list and
 * gives empty teams.
 */
export function runTeams(story: DiscStory, files: readonly TeamsFile[]): RunTeams {
  return story.game === "colosseum" && files[0] ? colosseumTeams(story, files[0]) : xdTeams(story, files);
}
