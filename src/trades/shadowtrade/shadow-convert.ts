/*
 * Turns a Shadow Pokémon's bytes from one game into the other's. The Shadow part is first lifted
 * out as a state that fits neither game's layout: the gauge as a fraction, with plain experience
 * and friendship. The ordinary fields are then read and fitted to what the receiver takes, a story
 * id is chosen, and both parts are written in the target's layout. Failures are thrown as
 * sentences for the player, which `madeOwn` keeps as the match's `problem`.
 */
import { dataView, s32, u16, u32 } from "../../formats/bytes.ts";
import { loadShadowStory } from "../../generations/data-files.ts";
import { speciesFromColosseum, speciesToColosseum } from "../../generations/numbering.ts";
import { IV_MAX, MOVE_LAST } from "../../rules/team-sets.ts";
import { COLOSSEUM, SIZE, XD } from "../../saves/layouts.ts";
import { STATUS_SHIFT, setShadowId, shadowIdOf, XD_STATUS, xdStatus } from "../../saves/model/shadows.ts";
import { textOfUnits, writeName } from "../../saves/pokemon/names.ts";
import { forReceiver, problems, type TradeReceiver } from "../../saves/pokemon/problems.ts";
import { type PokemonFields, read, write } from "../../saves/pokemon/record.ts";
import type { GameId } from "../../settings/games.ts";

/**
 * A Shadow Pokémon of the other game made this game's. Its Shadow moves, gauge and purification belong to a
 * story id, so it becomes one of this game's story Shadows, with its heart as open as it was.
 */

/** XD keeps the Shadow part in a record beside the Pokémon. */
export type ShadowBytes = { data: Uint8Array; record: Uint8Array | null };

/** `closed` is how full its heart gauge is, 0 to 1. */
type ShadowState = { closed: number; exp: number; friendship: number };
/**
 * A flag that is left out counts as not taken.
 */
export type Takes = Partial<TradeReceiver>;

export const RECEIVED_DAMAGED = "The Pokémon received is damaged.";

/**
 * Twenty bits, which is what fits above the 12 that `EXP_SHIFT` leaves free in XD's 32-bit word.
 */
const POOL_EXP_MAX = 0xfffff;
const POOL_FRIEND_MAX = 0xff;
const EXP_SHIFT = 12;
const BALL_SHIFT = 8;

/**
 * Problems that refuse the Pokémon outright. Those with moves and items are mended in `fitted` by
 * dropping them.
 */
const UNMENDABLE = ["egg", "invalid", "pack", "later-species"];
const LATER_MOVES = [
  { first: 358, last: 470, flag: "laterMoves" },
  { first: 471, last: 624, flag: "gen6Moves" },
  { first: 625, last: 745, flag: "gen7Moves" },
] as const;

/** The story's Shadow of that species (in Colosseum's numbers), else the one nearest its level. */
export function storyIdFor(game: GameId, species: number, level: number): number {
  // `species` is in Colosseum's numbers, so each row's own number is converted before comparing.
  const ranked = Object.entries(loadShadowStory()[game]).map(([id, row]) => ({
    id: Number(id),
    stranger: Number(speciesToColosseum(game, row.species) !== species),
    apart: Math.abs(row.level - level),
  }));
  // A species match outranks any distance in level, and the lower id settles a tie, so the same
  // Pokémon gets the same id each time.
  return ranked.sort((a, b) => a.stranger - b.stranger || a.apart - b.apart || a.id - b.id)[0]!.id;
}

function shadowState(game: GameId, { data, record }: ShadowBytes): ShadowState {
  const full = loadShadowStory()[game][shadowIdOf(game, data)]?.gauge;
  // This also stops a gauge of zero, which `part` would divide by.
  if (!full) throw new Error("The Pokémon received isn't a Shadow Pokémon of the other game's story.");
  // A negative gauge counts as 0 and one above the story's as 1; 1500 of 3000 gives 0.5.
  const part = (gauge: number): number => Math.min(1, Math.max(0, gauge / full));
  if (game === "colosseum") {
    const { heartGauge, bankedExp, bankedFriendship } = COLOSSEUM.at;
    return {
      closed: part(s32(data, heartGauge)),
      exp: u32(data, bankedExp),
      friendship: u16(data, bankedFriendship),
    };
  }
  if (record?.length !== XD.record.size || xdStatus(record) !== XD_STATUS.snagged)
    throw new Error(RECEIVED_DAMAGED);
  const { heartGauge, banked, bankedFriendship } = XD.record;
  // The unsigned shift drops the ball's bits and keeps the top bit from turning the number
  // negative: 0xfffff300 gives 0xfffff.
  return {
    closed: part(s32(record, heartGauge)),
    exp: u32(record, banked) >>> EXP_SHIFT,
    friendship: u16(record, bankedFriendship),
  };
}

/** The server has matched it already, so a move or item that this game lacks is left behind. */
function fitted(pokemon: PokemonFields, receiver: Takes): PokemonFields {
  // Taking a generation's Pokémon implies taking its moves. Later items are refused whatever the
  // receiver says, so they are dropped below.
  const takes: Takes = {
    ...receiver,
    laterMoves: receiver.laterMoves || receiver.laterPokemon,
    gen6Moves: receiver.gen6Moves || receiver.gen6Pokemon,
    gen7Moves: receiver.gen7Moves || receiver.gen7Pokemon,
    laterItems: false,
  };
  const found = problems(pokemon, takes);
  const refusal = found.find(({ code }) => UNMENDABLE.includes(code));
  if (refusal) throw new Error(forReceiver(refusal).replace("This Pokémon", "The Pokémon received"));

  const has = (...codes: string[]): boolean => found.some(({ code }) => codes.includes(code));
  const known = (id: number): boolean =>
    id <= MOVE_LAST || LATER_MOVES.some(({ first, last, flag }) => id >= first && id <= last && takes[flag]);
  // Used only when a move was found at fault. Should nothing be left, the first move stays even
  // though it is unknown, so that the Pokémon has one.
  const kept = pokemon.moves.filter(({ id, shadow }) => !shadow && known(id));
  return {
    ...pokemon,
    ...(has("later-move", "move") && { moves: kept.length ? kept : pokemon.moves.slice(0, 1) }),
    ...(has("key-item", "item", "later-item") && { item: 0 }),
  };
}

/** As a snag would leave it. */
function xdRecordFor(
  pokemon: PokemonFields,
  id: number,
  { closed, exp, friendship }: ShadowState,
): Uint8Array {
  const at = XD.record;
  const { gauge, revers = 0 } = loadShadowStory().xd[id]!;
  const record = new Uint8Array(at.size);
  const data = dataView(record);
  data.setUint32(at.state, XD_STATUS.snagged << STATUS_SHIFT);
  // The shift can give a negative number, but `setUint32` stores its 32 bits as they are.
  data.setUint32(at.banked, (Math.min(exp, POOL_EXP_MAX) << EXP_SHIFT) | ((pokemon.ball & 15) << BALL_SHIFT));
  record.set(
    pokemon.ivs.map((iv) => iv & IV_MAX),
    at.ivs,
  );
  data.setUint16(at.bankedFriendship, Math.min(friendship, POOL_FRIEND_MAX));
  // The fields carry Colosseum's number, while the record needs XD's own.
  data.setUint16(at.species, speciesFromColosseum("xd", pokemon.species));
  data.setUint32(at.rnd, pokemon.rnd);
  data.setInt32(at.heartGauge, Math.round(closed * gauge));
  writeName(record, at.trainerName, textOfUnits(pokemon.otName));
  data.setUint16(at.id, id);
  record[at.revers] = revers;
  return record;
}

export function shadowFor(
  fromGame: GameId,
  received: ShadowBytes,
  toGame: GameId,
  receiver: Takes,
): ShadowBytes & { storyId: number } {
  // The size comes first, as everything below reads at fixed offsets.
  if (received.data.length !== SIZE[fromGame]) throw new Error(RECEIVED_DAMAGED);
  const state = shadowState(fromGame, received);
  const pokemon = fitted(read(fromGame, received.data), receiver);
  const storyId = storyIdFor(toGame, pokemon.species, pokemon.level);
  const data = write(toGame, pokemon);
  setShadowId(toGame, data, storyId);
  if (toGame === "xd") return { data, record: xdRecordFor(pokemon, storyId, state), storyId };

  const { heartGauge, bankedExp, bankedFriendship } = COLOSSEUM.at;
  const view = dataView(data);
  view.setInt32(heartGauge, Math.round(state.closed * loadShadowStory().colosseum[storyId]!.gauge));
  // Colosseum has a whole word for the experience, so it isn't capped here as it is for XD.
  view.setUint32(bankedExp, state.exp);
  view.setUint16(bankedFriendship, Math.min(state.friendship, POOL_FRIEND_MAX));
  return { data, record: null, storyId };
}
