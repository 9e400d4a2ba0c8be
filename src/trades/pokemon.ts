import type { CommandResult, SaveAccess } from "../saves/access/save-access.ts";
import type { SaveContext } from "../saves/model/context.ts";
import { abilitySlotOf, writeAbilitySlot } from "../saves/pokemon/ability.ts";
import type { PokemonIdentity } from "../saves/pokemon/identity.ts";
import { convert, type TradeReceiver } from "../saves/pokemon/problems.ts";
import { variantOf, writeVariant } from "../saves/pokemon/variant.ts";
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
});

/** A save's own Pokémon to put back, whatever the settings. Laid out afresh: its Shadow entry may be another's by now. */
export function homecoming(game: GameId, bytes: Uint8Array): Uint8Array {
  const afresh = convert(game, bytes, takingAll(game)).bytes;
  if (!afresh) return bytes;
  // The common record knows neither a hidden ability nor a forced look.
  writeAbilitySlot(game, afresh, abilitySlotOf(game, bytes));
  writeVariant(game, afresh, variantOf(game, bytes));
  return afresh;
}

/**
 * A running game may play on for minutes before it takes a Pokémon. `note` gets every picture of its save
 * meanwhile, so that the journal has the Pokémon as it left.
 */
export async function whileTaking(
  access: SaveAccess,
  take: () => Promise<CommandResult>,
  note: (ctx: SaveContext) => Promise<void>,
): Promise<CommandResult> {
  // A journal that can't be written now fails the write that follows the take.
  const seen = (ctx: SaveContext): void => void note(ctx).catch(() => {});
  const stop = access.watch?.(seen);
  // The journal's write may have taken a while.
  const now = stop && access.read();
  if (now) seen(now.ctx);
  try {
    return await take();
  } finally {
    stop?.();
  }
}
