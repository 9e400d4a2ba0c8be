/** The story's motions that an imported character may play with animations of its own. */
import { isRecord, listOf, numberOf, recordOf, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import type { ImportedHero, RoleId, Roles } from "./hero-record.ts";

export type Role = {
  id: RoleId;
  label: string;
  /** The field model's clip that it stands for. */
  slot: Record<GameId, number>;
  /** The animations' names that suggest it; each only where none before it finds one. */
  names: readonly RegExp[];
  /** Paced to the length of the game hero's own clip. */
  paced: boolean;
};

export const ROLES: readonly Role[] = [
  {
    id: "idle",
    label: "Standing",
    slot: { colosseum: 1, xd: 3 },
    // What stands before an underscore may tell of a drawn weapon, a chair or a leap, so such names come last.
    names: [
      /\b(idle|stand|standing|breath|breathe|breathing)\b/i,
      /\bidle_(neutral|loop|a)\b/i,
      /_(idle|stand|standing|breath|breathe|breathing)\b/i,
      /(?<![a-z\d])(idle|breathing)(?!_?\d|_to_|[a-z])/i,
    ],
    paced: false,
  },
  { id: "walk", label: "Walking", slot: { colosseum: 2, xd: 5 }, names: [/walk/i], paced: true },
  { id: "run", label: "Running", slot: { colosseum: 3, xd: 8 }, names: [/run|jog|sprint/i], paced: true },
];

export const clipsOf = (entry: unknown): ImportedHero["clips"] =>
  listOf(recordOf(entry).clips)
    .map(recordOf)
    .map(({ name, frames }) => ({ name: textOf(name), frames: numberOf(frames) || 0 }));

/** What the player picked, or, if they never did, what the animations' names suggest. */
export function rolesOf(entry: unknown): Roles {
  const clips = clipsOf(entry);
  const picked = recordOf(entry).roles;
  const roles: Roles = { idle: null, walk: null, run: null };
  for (const { id, names } of ROLES) {
    const found = isRecord(picked)
      ? [clips.findIndex((_, at) => at === picked[id])]
      : names.map((like) => clips.findIndex(({ name, frames }) => frames > 1 && like.test(name)));
    roles[id] = found.find((index) => index >= 0) ?? null;
  }
  return roles;
}
