import type { SaveAccess } from "../saves/access/save-access.ts";
import type { SaveContext } from "../saves/model/context.ts";
import { allPlaces, bytesAt, holds, isOccupied } from "../saves/model/places.ts";
import { copyAbility } from "../saves/pokemon/ability.ts";
import { identityOf, type PokemonIdentity } from "../saves/pokemon/identity.ts";
import { convert, type TradeReceiver } from "../saves/pokemon/problems.ts";
import type { GameId } from "../settings/games.ts";

/** What all trades do alike with a Pokémon on its way. */

export const identityOnly = ({ species, rnd, trainer }: PokemonIdentity): PokemonIdentity => ({
  species,
  rnd,
  trainer,
});

/** The same one whatever it has become: an evolution and a change of form keep these two. */
export const samePokemon = (a: PokemonIdentity, b: PokemonIdentity): boolean =>
  a.rnd >>> 0 === b.rnd >>> 0 && a.trainer >>> 0 === b.trainer >>> 0;

/** Every Pokémon of a save that this one could be or have become, wherever it lies. */
export const alikeIn = (ctx: SaveContext, identity: PokemonIdentity): PokemonIdentity[] =>
  allPlaces(ctx)
    .filter(isOccupied)
    .map((spot) => identityOf(ctx.game, bytesAt(ctx, spot)))
    .filter((one) => samePokemon(one, identity));

/** The species of those that share its personality and trainer, as a Shedinja does with its Ninjask. */
export const relativesIn = (ctx: SaveContext, identity: PokemonIdentity): number[] =>
  alikeIn(ctx, identity).flatMap(({ species }) => (species === identity.species ? [] : species));

/**
 * Whether a save has a Pokémon, which may have evolved while a take or give of it was in doubt: one relative more
 * than then is the Pokémon itself. `relatives` is the count to write down.
 */
export function lookFor(
  access: SaveAccess,
  identity: PokemonIdentity,
  doubt: { relatives: number } | null,
): { there: boolean; relatives: number; saveTrainer?: number } {
  const save = access.read();
  // `has` fails for a game's picture that can't be trusted, but would only read a card a second time.
  const asItWas = save && access.mode === "card" ? holds(save.ctx, identity) : access.has(identity);
  const now = save ? relativesIn(save.ctx, identity).length : 0;
  const before = doubt?.relatives ?? now;
  return {
    there: asItWas || now > before,
    relatives: Math.min(now, before),
    saveTrainer: save?.model.trainerId,
  };
}

/** A game with every later generation turned on. */
export const takingAll = (game: GameId): TradeReceiver => ({
  game,
  laterPokemon: true,
  laterMoves: true,
  laterItems: true,
  gen6Pokemon: true,
  gen6Moves: true,
  gen6Items: true,
  gen7Pokemon: true,
  gen7Moves: true,
  gen7Items: true,
  hiddenAbilities: true,
});

/** A save's own Pokémon to put back, whatever the settings. Laid out afresh: its Shadow entry may be another's by now. */
export function homecoming(game: GameId, bytes: Uint8Array): Uint8Array {
  const afresh = convert(game, bytes, takingAll(game)).bytes;
  if (!afresh) return bytes;
  copyAbility(game, bytes, afresh);
  return afresh;
}
