/** Finding heroes: the discs' own and the player's imported characters. Reads no file, so the page loads it too. */
import { isRecord, listOf, numberOf, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import type { DiscHero, Hero, ImportedHero, ModelKind, ModelReference } from "./hero-record.ts";
import { HEROES } from "./hero-table.ts";
import { clipsOf, rolesOf } from "./roles.ts";

export const IMPORTED_PREFIX = "import:";
const IMPORTED_LABEL = "Imported model";

/** Each process and thread holds its own. */
let imported: ImportedHero[] = [];

/** Replaces the imported heroes with those of the store's list. */
export function setImported(list: unknown): void {
  imported = listOf(list)
    .filter(isRecord)
    .filter((entry) => textOf(entry.id).startsWith(IMPORTED_PREFIX))
    .map((entry) => ({
      id: textOf(entry.id),
      label: textOf(entry.label) || IMPORTED_LABEL,
      from: IMPORTED_LABEL,
      imported: true,
      joints: numberOf(entry.joints) || 0,
      clips: clipsOf(entry),
      roles: rolesOf(entry),
      regions: [],
      keep: [],
      presets: [],
    }));
}

/** As the table has it, without what a game changes. */
export const hero = (id: unknown): Hero | null =>
  HEROES.find((found) => found.id === id) ?? imported.find((found) => found.id === id) ?? null;

export const discHeroesFor = (game: GameId): DiscHero[] =>
  HEROES.filter(({ games }) => games?.includes(game) ?? true);

export const heroesFor = (game: GameId): Hero[] => [...discHeroesFor(game), ...imported];

export function discHeroIn(id: unknown, game: GameId): DiscHero | null {
  const found = discHeroesFor(game).find((each) => each.id === id);
  return found ? { ...found, ...(game === "xd" && found.xd) } : null;
}

/** As the game has it; null when it hasn't. */
export const heroIn = (id: unknown, game: GameId): Hero | null =>
  discHeroIn(id, game) ?? imported.find((found) => found.id === id) ?? null;

export const drawnModel = (shown: DiscHero, kind: ModelKind): ModelReference =>
  shown.drawn?.[kind] ?? shown[kind] ?? shown.battle;

/** The game's own hero, whose field clips the others borrow. Battle clips are always Wes's. */
export const fieldHero = (game: GameId): "wes" | "michael" => (game === "xd" ? "michael" : "wes");
