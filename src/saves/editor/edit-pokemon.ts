import { copy, dataView, u16 } from "../../formats/bytes.ts";
import { itemFromColosseum, moveFromColosseum, speciesFromColosseum } from "../../generations/numbering.ts";
import { expAt } from "../../rules/experience.ts";
import { cleanNickname, genderOf, NATURES, shinyFor, stats } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { EDITED_FLAG, layoutOf, MOVE_SLOTS } from "../layouts.ts";
import { abilitySlotOf, writeAbilitySlot } from "../pokemon/ability.ts";
import { writeName } from "../pokemon/names.ts";
import { read } from "../pokemon/record.ts";
import { variantOf, writeVariant } from "../pokemon/variant.ts";
import { type EditSpecies, type EditTables, type EditValues, UNKNOWN_SPECIES } from "./edit-values.ts";
import { personalityFor } from "./personality.ts";

/** One Pokémon changed in its own bytes: what an edit doesn't name stays, stray bytes included. */

function speciesIn(tables: EditTables, id: number): EditSpecies {
  const species = tables.species(id);
  if (!species) throw new Error(UNKNOWN_SPECIES);
  return species;
}

/** Fails for a species that the tables don't have. */
export function valuesOf(game: GameId, bytes: Uint8Array, tables: EditTables): EditValues {
  const { species, nicknameText, level, rnd, otId, item, friendship, moves, ivs, evs } = read(game, bytes);
  const facts = speciesIn(tables, species);
  const ability = abilitySlotOf(game, bytes);
  return {
    species,
    nickname: nicknameText,
    level,
    nature: rnd % NATURES.length,
    ability: facts.abilitySlots.includes(ability) ? ability : 0,
    gender: genderOf(rnd, facts.gender),
    shiny: shinyFor(otId, rnd),
    item,
    friendship,
    moves: moves.filter(({ shadow }) => !shadow).map(({ id }) => id),
    ivs,
    evs,
    variant: variantOf(game, bytes),
  };
}

/** A move that it knew keeps its PP and PP Ups, wherever it goes. */
function writeMoves(game: GameId, bytes: Uint8Array, moves: number[], tables: EditTables): void {
  const known = read(game, bytes).moves;
  for (let slot = 0; slot < MOVE_SLOTS; slot++) {
    const at = layoutOf(game).at.moves + slot * 4;
    const id = moves[slot] ?? 0;
    const { pp, ppUps } = known.find((move) => move.id === id) ?? { pp: id && tables.move(id)?.pp, ppUps: 0 };
    dataView(bytes).setUint16(at, moveFromColosseum(game, id));
    bytes.set([pp ?? 0, ppUps], at + 2);
  }
}

/** It keeps the damage it had, and neither faints nor wakes up by an edit. */
function writeStats(game: GameId, bytes: Uint8Array, base: readonly number[], values: EditValues): void {
  const { at } = layoutOf(game);
  const data = dataView(bytes);
  const hp = u16(bytes, at.hp);
  const damage = Math.max(0, u16(bytes, at.stats) - hp);
  for (const [stat, value] of stats(base, values, values.level).entries()) {
    data.setUint16(at.stats + stat * 2, value);
    data.setUint16(at.evs + stat * 2, values.evs[stat]!);
    if (game === "xd") data.setUint8(at.ivs + stat, values.ivs[stat]!);
    else data.setUint16(at.ivs + stat * 2, values.ivs[stat]!);
  }
  data.setUint16(at.hp, hp && Math.max(1, u16(bytes, at.stats) - damage));
}

/** A Pokémon's bytes with changes that `checkedChanges` gave, its stats worked out afresh, marked as edited. */
export function editPokemon(
  game: GameId,
  before: Uint8Array,
  changes: Partial<EditValues>,
  tables: EditTables,
): Uint8Array {
  const bytes = copy(before);
  if (!Object.keys(changes).length) return bytes;
  const { at } = layoutOf(game);
  const data = dataView(bytes);
  const was = read(game, before);
  const values = { ...valuesOf(game, before, tables), ...changes };
  const newSpecies = values.species !== was.species;
  const from = speciesIn(tables, was.species);
  const to = newSpecies ? speciesIn(tables, values.species) : from;

  data.setUint16(at.species, speciesFromColosseum(game, values.species));
  const gender = newSpecies ? changes.gender : values.gender;
  data.setUint32(at.rnd, personalityFor(was.rnd, { ...values, gender, ratio: to.gender, trainer: was.otId }));
  // No nickname means its species' name.
  const name = changes.nickname === "" ? cleanNickname(to.name.toUpperCase()) : values.nickname;
  if (name !== was.nicknameText)
    for (const room of [at.nickname, at.nicknameOrg]) writeName(bytes, room, name);
  if (values.level !== was.level || to.growthRate !== from.growthRate) {
    data.setUint8(at.level, values.level);
    data.setUint32(at.exp, expAt(to.growthRate, values.level));
  }
  const ability = newSpecies || "ability" in changes ? values.ability : abilitySlotOf(game, before);
  // Written every time: on a Pokémon that is marked as edited, what the game left there could read as a hidden one.
  writeAbilitySlot(game, bytes, newSpecies && !to.abilitySlots.includes(ability) ? 0 : ability);
  if (newSpecies || "variant" in changes) writeVariant(game, bytes, changes.variant ?? null);
  if (changes.item !== undefined) data.setUint16(at.item, itemFromColosseum(game, changes.item));
  if (changes.moves) writeMoves(game, bytes, changes.moves, tables);
  data.setUint16(at.friendship, values.friendship);
  writeStats(game, bytes, to.stats, values);
  data.setUint8(at.flagAmari, was.flagAmari | EDITED_FLAG);
  return bytes;
}
