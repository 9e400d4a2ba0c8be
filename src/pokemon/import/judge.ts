/*
 * Decides whether a Pokémon read from a handheld save can enter the receiving game, and lays out
 * its record if it can. judge first puts it in its form, settles its ability and caps its effort
 * values, then runs the save's own checks on the result, so those see the Pokémon as changed.
 * Refusals and notes gather in two lists: a single refusal holds back the bytes, while a note just
 * tells what changes on the way.
 */
import { speciesData } from "../../generations/later-species.ts";
import { gameSpecies, generationOf, numberOf, speciesId } from "../../generations/numbering.ts";
import { hasHidden } from "../../learnsets/learnsets.ts";
import { EV_TOTAL, HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import { writeAbilitySlot } from "../../saves/pokemon/ability.ts";
import { problems, type TradeProblem, type TradeReceiver } from "../../saves/pokemon/problems.ts";
import { type PokemonFields, write } from "../../saves/pokemon/record.ts";
import { finished, type ImportEntry, type LaterAbility } from "./entry.ts";
import { formNumber, isFormMissing } from "./forms.ts";
import { FIRST_GEN6_ITEM, FIRST_GEN7_ITEM } from "./items.ts";

/** A handheld Pokémon as a game would take it: what keeps it from coming, and what changes on the way. */

export type ImportJudgement = {
  /** In the receiving game's layout; null exactly when there are problems. */
  bytes: Uint8Array | null;
  /**
   * Sentences for the player, without repeats.
   */
  problems: string[];
  /** One of the problems ends once a later generation is turned on. */
  needsSetting: boolean;
  notes: string[];
  /**
   * With its form, effort values and item as changed here, even when it is refused; null when the
   * entry had no readable Pokémon.
   */
  pokemon: PokemonFields | null;
  /** It is marked as having its hidden ability. */
  hiddenAbility: boolean;
};

const DAMAGED = "This Pokémon's data is damaged.";
const WITHOUT_ITEM = "It comes without its held item";
const ITEM_LOST = `${WITHOUT_ITEM}: the game doesn't have it.`;
const RULES_PLACE = "Settings → Later generations → Customize rules";
const MEOWSTIC = 678;

/**
 * A code without an entry here falls back to the problem's own text.
 */
const PROBLEM: Partial<Record<TradeProblem["code"], string>> = {
  egg: "Eggs can't come over: hatch it first.",
  invalid: DAMAGED,
  pack: DAMAGED,
  move: "It knows a move the game doesn't have.",
  "no-moves": "It knows no moves.",
};

/**
 * Kept in order of generation, since eraOf picks by position. The era word also builds the
 * receiver's keys, such as gen6Pokemon and gen6Moves. Move ranges include both ends: 470 belongs
 * to the first entry, 471 to the second.
 */
const ERAS = [
  { era: "later", one: "Generation 4", setting: "Generation 4 Pokémon", moves: [358, 470] },
  { era: "gen6", one: "Generation 5 or 6", setting: "Generation 5 and 6 Pokémon", moves: [471, 624] },
  { era: "gen7", one: "Generation 7", setting: "Generation 7 Pokémon", moves: [625, 745] },
] as const;

function eraOf(number: number) {
  const generation = generationOf(number);
  return ERAS[generation <= 4 ? 0 : generation <= 6 ? 1 : 2];
}

const nameOf = (national: number): string => speciesData(national)?.name ?? "It";

/**
 * Returns the Pokémon with the sentences that refuse it. An accepted form swaps in its own species
 * number; a form without such a number passes unchanged and unrefused.
 */
function inItsForm(pokemon: PokemonFields, form: number, receiver: TradeReceiver): [PokemonFields, string[]] {
  const national = numberOf(pokemon.species);
  if (isFormMissing(national, form))
    return [pokemon, [`Only ${nameOf(national)}'s usual form is in the game.`]];
  const number = formNumber(national, form);
  if (!number) return [pokemon, []];
  const { era, setting } = eraOf(number);
  if (receiver[`${era}Pokemon`]) return [finished({ ...pokemon, species: speciesId(number) }), []];
  if (receiver.lacking) return [pokemon, [receiver.lacking]];
  const name = speciesData(number)?.name ?? "form";
  return [pokemon, [`Its ${name} needs ${setting} (Settings → Later generations).`]];
}

type AbilityFate = { note?: string; marked?: boolean };

function abilityFate(
  { name, hidden, missing }: LaterAbility,
  { national, form }: { national: number; form: number },
  { game, hiddenAbilities, lacking }: TradeReceiver,
): AbilityFate {
  const species = nameOf(national);
  if (!hidden)
    return missing ? { note: `It comes with ${missing}: ${species} can't have ${name} in the game.` } : {};
  // formNumber gives 0 for a form without its own number, and the species' national number then
  // serves for the ability lookup.
  const number = formNumber(national, form) || national;
  const first = speciesData(number)?.abilities[0] ?? "its first ability";
  // The game gives both Meowstic the male's hidden ability.
  if (!hasHidden(generationOf(number), gameSpecies(number)) || (national === MEOWSTIC && form)) {
    return {
      note: `Its hidden ability, ${hidden}, isn't one the game gives ${species}: it comes with ${first}.`,
    };
  }
  if (hiddenAbilities) return { marked: true, note: `It keeps its hidden ability, ${hidden}.` };
  // XD keeps the mark beside the choice of two. In Colosseum it takes its place, and would leave no ability at all.
  return game === "xd"
    ? {
        marked: true,
        note: `It keeps its hidden ability, ${hidden}, for when ${lacking ? "XD has later generations (Settings → Later generations)" : `Hidden abilities is on (${RULES_PLACE})`}; until then it has ${first}.`,
      }
    : {
        note: `It comes with ${first}, not its hidden ability ${hidden}: turn on Hidden abilities (${RULES_PLACE}) before you bring it to keep that.`,
      };
}

const isAboutItem = ({ code }: TradeProblem): boolean => ["item", "key-item", "later-item"].includes(code);

/**
 * Tests the higher threshold first, as a Generation 7 item would pass the lower one too.
 */
function itemNote({ code }: TradeProblem, item: number): string {
  if (code !== "later-item") return ITEM_LOST;
  if (item >= FIRST_GEN7_ITEM) return `${WITHOUT_ITEM}: a Generation 7 item needs Sun and Moon battle rules.`;
  return item >= FIRST_GEN6_ITEM
    ? `${WITHOUT_ITEM}: a Generation 5 or 6 item needs X and Y battle rules.`
    : `${WITHOUT_ITEM}: a Generation 4 item needs Diamond and Pearl battle rules.`;
}

/**
 * One later-move problem can give several sentences, one for each era that is off: moves 400 and
 * 500 with everything off name both Generation 4 and Generation 5 or 6.
 */
function sentencesOf(
  { code, text }: TradeProblem,
  pokemon: PokemonFields,
  receiver: TradeReceiver,
): string[] {
  if (code === "later-species") {
    const { one, setting } = eraOf(numberOf(pokemon.species));
    return [`It's a ${one} Pokémon: turn on ${setting} to bring it.`];
  }
  if (code !== "later-move") return [PROBLEM[code] ?? text];
  return ERAS.filter(
    ({ era, moves: [first, last] }) =>
      !receiver[`${era}Moves`] && pokemon.moves.some(({ id }) => id >= first && id <= last),
  ).map(({ one, setting }) => `It knows a ${one} move: turn on ${setting} to bring it.`);
}

function laidOut(pokemon: PokemonFields, { game }: TradeReceiver, marked: boolean): Uint8Array {
  const bytes = write(game, pokemon);
  // The mark goes into the finished record, so it has to follow write, which makes the array.
  if (marked) writeAbilitySlot(game, bytes, HIDDEN_ABILITY);
  return bytes;
}

export function judge(entry: ImportEntry, receiver: TradeReceiver): ImportJudgement {
  if (!entry.pokemon)
    return {
      bytes: null,
      problems: [DAMAGED],
      needsSetting: false,
      notes: [],
      pokemon: null,
      hiddenAbility: false,
    };
  let [pokemon, refusals] = inItsForm(entry.pokemon, entry.form, receiver);
  // A new array, so that later pushes don't reach the entry's own notes.
  const notes = [...(entry.notes ?? []), ...(entry.heldLost ? [ITEM_LOST] : [])];

  // Taken from the entry and not from pokemon, whose species may by now be the form's own number.
  const who = { national: numberOf(entry.pokemon.species), form: entry.form };
  // A refused form with its own number can come once its generation is on; for one without a
  // number no setting helps.
  let needsSetting = refusals.length > 0 && formNumber(who.national, who.form) > 0;
  const { note, marked = false } = entry.ability ? abilityFate(entry.ability, who, receiver) : {};
  if (note) notes.push(note);

  const total = pokemon.evs.reduce((sum, ev) => sum + ev, 0);
  if (total > EV_TOTAL) {
    // Scales each value by the same share and rounds down, so the sum can't pass the cap: six
    // values of 100 make 600, and each becomes floor(100 × 510 / 600) = 85. It runs before the
    // checks below, which then judge the lowered values.
    pokemon = finished({ ...pokemon, evs: pokemon.evs.map((ev) => Math.floor((ev * EV_TOTAL) / total)) });
    notes.push(
      `Its effort values add up to ${total}, more than the 510 the games allow: they're lowered to 510, and its stats with them.`,
    );
  }

  for (const problem of problems(pokemon, receiver)) {
    const lacking = problem.remedy && receiver.lacking;
    if (isAboutItem(problem)) {
      // The note is made before the item is cleared, because itemNote reads its number to tell the
      // generation.
      notes.push(lacking ? `${WITHOUT_ITEM}. ${lacking}` : itemNote(problem, pokemon.item));
      // An item problem costs the item and doesn't refuse the Pokémon.
      pokemon = { ...pokemon, item: 0 };
      continue;
    }
    refusals.push(...(lacking ? [lacking] : sentencesOf(problem, pokemon, receiver)));
    needsSetting ||= problem.remedy !== undefined;
  }
  const bytes = refusals.length ? null : laidOut(pokemon, receiver, marked);
  // The same lacking sentence may have been pushed for several problems, so the set keeps one.
  // While the receiver lacks something, needsSetting stays false, as a setting alone wouldn't do.
  return {
    bytes,
    problems: [...new Set(refusals)],
    needsSetting: needsSetting && !receiver.lacking,
    notes,
    pokemon,
    hiddenAbility: marked && bytes !== null,
  };
}
