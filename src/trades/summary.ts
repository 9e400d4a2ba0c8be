import { u16 } from "../formats/bytes.ts";
import { itemFromColosseum, moveFromColosseum, speciesFromColosseum } from "../generations/numbering.ts";
import { NATURES, shinyFor } from "../rules/team-sets.ts";
import { EDITED_FLAG } from "../saves/layouts.ts";
import { abilitySlotOf } from "../saves/pokemon/ability.ts";
import { textOfUnits } from "../saves/pokemon/names.ts";
import { read } from "../saves/pokemon/record.ts";
import type { GameId } from "../settings/games.ts";
import { tradeEvolution } from "./evolutions.ts";

/**
 * One Pokémon as every window shows it, in the numbers of the viewer's game. The `data…` numbers are
 * Colosseum's, which the battle data goes by.
 */
export type TradeSummary = {
  /** The game whose layout it was read from. */
  game: GameId;
  species: number;
  dataSpecies: number;
  nickname: string;
  level: number;
  exp: number;
  /** 0 for none, and for a key item. */
  item: number;
  dataItem: number;
  heldKeyItem: boolean;
  /** Without its Shadow moves. */
  moves: { id: number; dataId: number; pp: number; ppUps: number }[];
  personality: number;
  shiny: boolean;
  nature: number;
  /** 2 is the hidden ability; a species that has none in this slot has its first. */
  abilitySlot: number;
  ball: number;
  hp: number;
  maxHp: number;
  /** HP, Attack, Defense, Sp. Atk, Sp. Def, Speed. */
  stats: number[];
  ivs: number[];
  evs: number[];
  friendship: number;
  otName: string;
  /** The 16 bits that the games show. */
  otId: number;
  otGender: number;
  ribbons: boolean[];
  contest: number[];
  contestRanks: number[];
  sheen: number;
  pokerus: number;
  markings: number;
  metLevel: number;
  origin: number;
  language: number;
  event: boolean;
  edited: boolean;
  /** What it becomes when traded, whoever for; 0 too for a viewer of the other game. */
  evolvesInto: number;
};

export function summary(game: GameId, bytes: Uint8Array, viewerGame: GameId = game): TradeSummary {
  const pokemon = read(game, bytes);
  const dataItem = Math.max(0, pokemon.item);
  return {
    game,
    species: speciesFromColosseum(viewerGame, pokemon.species),
    dataSpecies: pokemon.species,
    nickname: pokemon.nicknameText,
    level: pokemon.level,
    exp: pokemon.exp,
    item: itemFromColosseum(viewerGame, dataItem),
    dataItem,
    heldKeyItem: pokemon.item < 0,
    moves: pokemon.moves
      .filter(({ shadow }) => !shadow)
      .map(({ id, pp, ppUps }) => ({ id: moveFromColosseum(viewerGame, id), dataId: id, pp, ppUps })),
    personality: pokemon.rnd,
    shiny: shinyFor(pokemon.otId, pokemon.rnd),
    nature: pokemon.rnd % NATURES.length,
    abilitySlot: abilitySlotOf(game, bytes),
    ball: pokemon.ball,
    hp: pokemon.hp,
    maxHp: pokemon.stats[0]!,
    stats: pokemon.stats,
    ivs: pokemon.ivs,
    evs: pokemon.evs,
    friendship: pokemon.friendship,
    otName: textOfUnits(pokemon.otName),
    otId: pokemon.otId & 0xffff,
    otGender: pokemon.otGender,
    ribbons: pokemon.ribbons,
    contest: pokemon.contest,
    contestRanks: pokemon.ranks,
    sheen: pokemon.sheen,
    pokerus: pokemon.pokerus,
    markings: pokemon.markings,
    metLevel: pokemon.metLevel,
    origin: pokemon.attest[0]!,
    language: pokemon.attest[3]!,
    event: pokemon.event,
    edited: (pokemon.flagAmari & EDITED_FLAG) !== 0,
    evolvesInto: viewerGame === game ? tradeEvolution(game, bytes) : 0,
  };
}

/** In its own game's numbers; the species comes first in both. */
export const speciesOf = (bytes?: Uint8Array | null): number =>
  bytes && bytes.length >= 2 ? u16(bytes, 0) : 0;
