import { speciesToColosseum } from "../../generations/numbering.ts";
import type { GameId } from "../../settings/games.ts";
import { freeEntry } from "./changes.ts";
import type { SaveContext } from "./context.ts";
import { everyPokemon, type ModelPokemon, type SaveModel } from "./save-model.ts";
import { COLOSSEUM_STORY_IDS, tradableIds, XD_LAST_STORY_ID, XD_LUGIA_ID } from "./shadows.ts";

/** What may leave a save, and which Shadow Pokémon it can take. */

export type ShadowtradeKind = "base" | "later" | "gen6" | "gen7";

/** In Colosseum's numbering. */
const KINDS = [
  ["base", 1, 251],
  ["base", 277, 411],
  ["later", 413, 519],
  ["gen6", 520, 791],
  ["gen7", 792, 887],
] as const;
const XD_OWN_SPECIES = [413, 414];

/** Null for a Pokémon pack's species. */
export function shadowtradeKind(game: GameId, species: number): ShadowtradeKind | null {
  if (game === "xd" && XD_OWN_SPECIES.includes(species)) return "base";
  const common = speciesToColosseum(game, species);
  return KINDS.find(([, first, last]) => common >= first && common <= last)?.[0] ?? null;
}

const NOBODY = "There is no Pokémon there.";
const EGG = "Eggs can't be traded.";
const NOT_THE_STORYS = "This Shadow Pokémon isn't one of the story's.";

/** Its copy would pass for it: a take would seem not to have happened, and coming back it would count as given. */
const COPIED =
  "That Pokémon has an exact copy in the same save. A trade can't tell the two apart, and could lose one.";

/** What keeps any Pokémon from leaving. */
function stayProblem({ party }: SaveModel, { area, slot, copied }: ModelPokemon): string | null {
  const anotherCanBattle = party.some((other) => other && other.slot !== slot && !other.egg && other.hp > 0);
  if (area === "party" && !anotherCanBattle) {
    return "You can't trade your last Pokémon that can battle: keep one in your party.";
  }
  return copied ? COPIED : null;
}

function storyProblem(model: SaveModel, { shadowId, traded, snagged }: ModelPokemon): string | null {
  if (traded) return null;
  if (model.game === "colosseum") return COLOSSEUM_STORY_IDS.includes(shadowId) ? null : NOT_THE_STORYS;
  if (shadowId === XD_LUGIA_ID) return "XD-001 can't be traded: the Purification Chamber needs it.";
  if (shadowId > XD_LAST_STORY_ID) return NOT_THE_STORYS;
  if (!snagged) return "Only a snagged Shadow Pokémon can be traded.";
  const shared = everyPokemon(model).filter((other) => other.shadowId === shadowId).length > 1;
  return shared ? "Another Pokémon in this save shares this one's Shadow, so neither can be traded." : null;
}

/** Why a Pokémon can't go to Shadowtrade. */
export function offerProblem(model: SaveModel, pokemon: ModelPokemon | null | undefined): string | null {
  if (!pokemon) return NOBODY;
  if (pokemon.egg) return EGG;
  if (!pokemon.shadow) return "Only Shadow Pokémon can go to Shadowtrade.";
  if (pokemon.edited) return "Edited Pokémon can't go to Shadowtrade.";
  if (!shadowtradeKind(model.game, pokemon.species)) {
    return "Pokémon pack Shadow Pokémon can't go to Shadowtrade: each launcher numbers them its own way.";
  }
  return storyProblem(model, pokemon) ?? stayProblem(model, pokemon);
}

/** Why a Pokémon can't go to an Online Trade, or to the player's other game. */
export function tradeProblem(model: SaveModel, pokemon: ModelPokemon | null | undefined): string | null {
  if (!pokemon) return NOBODY;
  if (pokemon.egg) return EGG;
  if (pokemon.shadow) {
    return "A Shadow Pokémon can't be traded until it's purified. Shadowtrade trades Shadow Pokémon.";
  }
  return stayProblem(model, pokemon);
}

/** The story's Shadow ids that a save can take a Pokémon of. */
export const shadowAccepts = ({ game }: SaveModel, ctx: SaveContext): number[] =>
  freeEntry(ctx) === null ? [] : tradableIds(game);

/** The same once a Pokémon has left, and with it freed its entry if it had one. */
export const acceptsAfterTaking = (model: SaveModel, ctx: SaveContext, leaving: ModelPokemon): number[] =>
  leaving.traded ? tradableIds(model.game) : shadowAccepts(model, ctx);
