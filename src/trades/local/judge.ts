import { speciesFromColosseum, speciesToColosseum } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { shortGameName } from "../../port/running/game-note.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { findPokemon, holds } from "../../saves/model/places.ts";
import { pokemonAt, type SaveModel } from "../../saves/model/save-model.ts";
import { tradeProblem } from "../../saves/model/trade-rules.ts";
import type { PokemonIdentity, PokemonPlace } from "../../saves/pokemon/identity.ts";
import { convert, forReceiver, type TradeReceiver } from "../../saves/pokemon/problems.ts";
import { tradeEvolution } from "../evolutions.ts";
import { toBase64 } from "../journal.ts";
import { DAMAGED } from "../surroundings.ts";
import { otherGame } from "./entry.ts";

type Judgement = { problems: string[]; bytes: Uint8Array | null; evolvesInto: number };

/** What the receiving game makes of a Pokémon of the other one, for which it gives `partner`. */
export function judge(receiver: TradeReceiver, bytes: Uint8Array, partner?: Uint8Array | null): Judgement {
  const made = attempt(() => convert(otherGame(receiver.game), bytes, receiver));
  return {
    problems: made ? made.problems.map(forReceiver) : [DAMAGED],
    bytes: made?.bytes ?? null,
    evolvesInto: made?.bytes ? tradeEvolution(receiver.game, made.bytes, partner) : 0,
  };
}

/** One that the receiving save has already, as after an import into both games, would count as given and be gone. */
export function twinProblem(receiving: SaveContext, sent: PokemonIdentity): string | null {
  const { game } = receiving;
  const species = speciesFromColosseum(game, speciesToColosseum(otherGame(game), sent.species));
  return holds(receiving, { ...sent, species })
    ? `${shortGameName(game)} can't take it: that save has this very Pokémon already.`
    : null;
}

/** A picked Pokémon as it is in its save now, and why it can't go so; null when it isn't there. */
export function asItIsNow(
  { model, ctx }: { model: SaveModel; ctx: SaveContext },
  { identity, place }: { identity: PokemonIdentity; place: PokemonPlace },
  receiver: TradeReceiver,
): { data: string; problem: string | null } | null {
  const found = findPokemon(ctx, identity, place);
  if (!found) return null;
  const [refusal] = judge(receiver, found.bytes).problems;
  const unwanted = refusal ? `${shortGameName(receiver.game)} can't take it: ${refusal}` : null;
  const problem = tradeProblem(model, pokemonAt(model, found)) ?? unwanted;
  return { data: toBase64(found.bytes), problem };
}
