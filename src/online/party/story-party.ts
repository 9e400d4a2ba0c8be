import { statSync } from "node:fs";
import { join } from "node:path";
import {
  isPackSpecies,
  itemToColosseum,
  moveToColosseum,
  speciesToColosseum,
} from "../../generations/numbering.ts";
import { MOVE_LAST, shinyFor } from "../../rules/team-sets.ts";
import { type MemberFields, wireOf } from "../../rules/wire-member.ts";
import { cardFileName } from "../../saves/files/card-files.ts";
import { damageOf, newestCopy } from "../../saves/model/card.ts";
import { party } from "../../saves/model/party.ts";
import type { GameId } from "../../settings/games.ts";

/** The party of the player's own save, to battle online with. All numbers are Colosseum's. */

export type StoryMember = MemberFields & {
  level: number;
  shiny: boolean;
  /** The look that the save forces on it. */
  variant: number | null;
};

export type StoryParty = {
  trainer: string;
  members: StoryMember[];
  /** Shadow Pokémon stay home: their moves and heart gauge belong to their save. */
  leftOut: number;
  /** So do the Pokémon of packs, which the other game doesn't have. */
  packsLeftOut: number;
  modified: number;
};

const LAST_XD_SHADOW_MOVE = 374;
/** Vibrava and Flygon: the games have Levitate as their second ability too, and later rules only as their first. */
const LEVITATE_TWICE = [333, 334];

export const wireMember = (member: StoryMember) => wireOf(member);

function memberOf(game: GameId, own: ReturnType<typeof party>["party"][number]): StoryMember {
  const moves = own.moves.map(([move, ppUps]): [number, number] =>
    game === "xd" && (!move || (move > MOVE_LAST && move <= LAST_XD_SHADOW_MOVE))
      ? [0, 0]
      : [moveToColosseum(game, move), ppUps],
  );
  const species = speciesToColosseum(game, own.species);
  return {
    ...own,
    species,
    moves,
    ability: LEVITATE_TWICE.includes(species) ? 0 : own.ability,
    item: itemToColosseum(game, own.item),
    shiny: shinyFor(own.trainer, own.rnd),
  };
}

/** Null while there is no save; fails with the sentence for one that can't be read. */
export function readStoryParty(saveDir: string, game: GameId = "colosseum"): StoryParty | null {
  const file = join(saveDir, cardFileName(game));
  const modified = statSync(file, { throwIfNoEntry: false })?.mtimeMs;
  if (modified === undefined) return null;
  const copy = newestCopy(saveDir, game);
  if (!copy) {
    const damage = damageOf(saveDir, game);
    if (damage) throw new Error(damage);
    return null;
  }
  const saved = party(copy.ctx);
  const hatched = saved.party.filter(({ egg }) => !egg);
  const pure = hatched.filter(({ shadow }) => !shadow).map((own) => memberOf(game, own));
  const members = pure.filter(({ species }) => !isPackSpecies(species));
  const [leftOut, packsLeftOut] = [hatched.length - pure.length, pure.length - members.length];
  return { trainer: saved.trainer, members, leftOut, packsLeftOut, modified };
}
