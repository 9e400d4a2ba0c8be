import { type AnyRecord, isRecord, listOf, recordOf } from "../rules/values.ts";
import type { ChosenSource } from "./game-source.ts";
import { DEFAULT, type GameId, ids, normalizeId } from "./games.ts";

/** What the preferences hold of each game, and how they change from one game to another. */

/** The version played before the last update, with what it was built and played with. */
export type PreviousInstall = { repo: string; settings?: Record<string, unknown>; rom?: string };

/** A game in a folder that the player has left for another. */
export type LeftInstall = Pick<GameFields, "repo" | "installRoot" | "previousInstall">;

/** What each game keeps of its own in the preferences. */
export type GameFields = {
  repo: string;
  rom: string;
  installRoot: string | null;
  previousInstall: PreviousInstall | null;
  leftInstalls: LeftInstall[];
  completedSetup: boolean;
  gameSource: ChosenSource | null;
  steamOffered: boolean;
  steamFixOffered: boolean;
};

const FIELDS = [
  "repo",
  "rom",
  "installRoot",
  "previousInstall",
  "leftInstalls",
  "completedSetup",
  "gameSource",
  "steamOffered",
  "steamFixOffered",
] as const satisfies readonly (keyof GameFields)[];

/**
 * The games' part of the preferences record: the chosen game's fields at the top level, and every
 * game's under `games`, where the chosen game's entry may be older than the top level.
 */
type GamesRecord = GameFields & { game: GameId; games: Partial<Record<GameId, GameFields>> };

type StoredFields = { [Name in keyof GameFields]: GameFields[Name] | null };

export type FieldOptions = {
  defaultRepo: (id: GameId) => string;
  readSource?: (saved: unknown, id: GameId) => ChosenSource | null;
};

const text = (value: unknown): string | null => (typeof value === "string" ? value : null);

/** Without its folder there is nothing to play. */
const previousOf = ({ previousInstall }: AnyRecord): PreviousInstall | null =>
  isRecord(previousInstall) && text(previousInstall.repo) ? (previousInstall as PreviousInstall) : null;

function readFields(saved: unknown, id: GameId, options: FieldOptions): GameFields {
  const from = recordOf(saved);
  return {
    repo: text(from.repo) ?? options.defaultRepo(id),
    rom: text(from.rom) ?? "",
    installRoot: text(from.installRoot),
    previousInstall: previousOf(from),
    leftInstalls: listOf(from.leftInstalls).flatMap((saved) => {
      const left = recordOf(saved);
      const repo = text(left.repo);
      const [installRoot, previousInstall] = [text(left.installRoot), previousOf(left)];
      return repo === null ? [] : [{ repo, installRoot, previousInstall }];
    }),
    completedSetup: Boolean(from.completedSetup),
    gameSource: options.readSource?.(from.gameSource, id) ?? null,
    steamOffered: Boolean(from.steamOffered),
    steamFixOffered: Boolean(from.steamFixOffered),
  };
}

function pickFields(record: GameFields): GameFields;
function pickFields(record: Partial<GameFields>): StoredFields;
function pickFields(record: Partial<GameFields>): StoredFields {
  return Object.fromEntries(FIELDS.map((name) => [name, record[name] ?? null])) as StoredFields;
}

export function loadGames(saved: unknown, options: FieldOptions): GamesRecord {
  const from = recordOf(saved);
  const others = recordOf(from.games);
  const game = normalizeId(from.game);
  const read = (id: GameId) => readFields(id === DEFAULT ? from : others[id], id, options);
  const games: Record<GameId, GameFields> = { colosseum: read("colosseum"), xd: read("xd") };
  return { game, ...games[game], games };
}

/** Every game's fields as they are now. */
export const allFields = (record: GamesRecord): Partial<Record<GameId, GameFields>> => ({
  ...record.games,
  [normalizeId(record.game)]: pickFields(record),
});

/**
 * The preferences as the file holds them: Colosseum's fields always at the top level, where a
 * launcher from before there were two games looks for them.
 */
export function storedGames<R extends GamesRecord>(record: R) {
  const { colosseum, ...others } = allFields(record);
  const games: Partial<Record<GameId, StoredFields>> = {};
  for (const id of ids()) {
    const fields = id === DEFAULT ? undefined : others[id as keyof typeof others];
    if (fields) games[id] = pickFields(fields);
  }
  return { ...record, ...pickFields(colosseum ?? {}), game: normalizeId(record.game), games };
}

export function switchGame<R extends GamesRecord>(record: R, id: unknown, options: FieldOptions): R {
  const next = normalizeId(id);
  const games = allFields(record);
  // From the updated `games`: the chosen game's own entry there may have been stale.
  const fields = games[next];
  return { ...record, ...(fields ? pickFields(fields) : readFields({}, next, options)), game: next, games };
}
