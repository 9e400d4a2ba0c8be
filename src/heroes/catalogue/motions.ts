/** The motions that the Customize page can play on a hero. */
import type { GameId } from "../../settings/games.ts";
import { discHeroIn, fieldHero, hero } from "./catalogue.ts";
import type { ModelKind } from "./hero-record.ts";
import { ROLES } from "./roles.ts";

export const MOTION_GROUP = { own: "Its own animations", field: "Field", battle: "Battle" } as const;

export type Motion = {
  id: string;
  label: string;
  group: keyof typeof MOTION_GROUP;
  /** Its motion slot in a trainer's battle model. */
  slot?: number;
  /** Its clip in the field model of each game's own hero. */
  field?: Record<GameId, number>;
  /** An imported character's own animation. */
  own?: number;
  /** Lent to an imported character by the game's hero. */
  wes?: true;
  /** All that a character without a skeleton can do. */
  still?: true;
};

const IDLE: Motion = { id: "idle", label: "Standing", group: "field" };
const MOVING = ROLES.filter(({ id }) => id !== IDLE.id);

export const MOTIONS: readonly Motion[] = [
  IDLE,
  ...MOVING.map(({ id, label, slot }): Motion => ({ id, label, group: "field", field: slot })),
  { id: "stance", label: "Battle stance", group: "battle", slot: 0 },
  { id: "throw", label: "Poké Ball throw", group: "battle", slot: 1 },
  { id: "snag", label: "Snag Ball throw", group: "battle", slot: 7 },
  { id: "snagReady", label: "Snag Machine ready", group: "battle", slot: 6 },
  { id: "wide", label: "Wide stance", group: "battle", slot: 2 },
  { id: "lean", label: "Leaning stance", group: "battle", slot: 3 },
  { id: "guard", label: "Guard stance", group: "battle", slot: 4 },
  { id: "tall", label: "Standing tall", group: "battle", slot: 5 },
  // Slot 9 plays this one's clip too.
  { id: "turn", label: "Quick turn", group: "battle", slot: 8 },
  { id: "headDown", label: "Head down", group: "battle", slot: 10 },
];

const lender = (game: GameId) => discHeroIn(fieldHero(game), game)?.stand;

/** The clip of the game's own hero that a motion takes in the field, or -1. */
export const fieldClip = (motion: Motion, game: GameId): number =>
  (motion.field ? motion.field[game] : lender(game)?.idle) ?? -1;

export function motionsOf(id: unknown, game: GameId): Motion[] {
  const found = hero(id);
  const lent = MOTIONS.filter(({ field }) => !field || lender(game));
  if (!found?.imported) return found?.playable === false ? [IDLE] : lent;
  if (!found.joints) return [{ id: "still", label: "Standing still", group: "battle", still: true }];
  return [
    ...found.clips.map(
      ({ name }, own): Motion => ({
        id: `own:${own}`,
        label: name || `Animation ${own + 1}`,
        group: "own",
        own,
      }),
    ),
    ...lent.map((motion): Motion => ({ ...motion, wes: true })),
  ];
}

/** Which of a hero's models a motion plays on. */
export function modelFor(id: unknown, motion: string, game: GameId): ModelKind {
  const found = discHeroIn(id, game);
  const inField = MOTIONS.some((row) => row.id === motion && row.field);
  if (found?.stand && (inField || motion === IDLE.id)) return "stand";
  return found?.field && inField ? "field" : "battle";
}
