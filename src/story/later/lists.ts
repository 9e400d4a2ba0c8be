/** The later generations' and the packs' Pokémon, moves, items and abilities, in one game's numbers. */
import { load, loadItemPrices, loadItems } from "../../generations/data-files.ts";
import {
  COLOSSEUM_RULES,
  FIRST_LATER_ITEM,
  FIRST_PACK_ROW,
  itemFromColosseum,
  moveFromColosseum,
  moveNumber,
  speciesFromColosseum,
  speciesToColosseum,
} from "../../generations/numbering.ts";
import { keyOf } from "../../packs/folder/read-packs.ts";
import { formOf, wholeName } from "../../packs/pokedex-entries.ts";
import { readPokemonPacks } from "../../packs/pokemon-packs.ts";
import { listImageUrl } from "../../pokedex/list-images.ts";
import { type GenerationSettings, LATER_GENERATIONS } from "../../rules/generations.ts";
import { ownRows, rowAbilities, rowLevelUp } from "../../rules/later/game-tables.ts";
import { HIDDEN_ABILITY, speciesGeneration } from "../../rules/team-sets.ts";
import type { GameId } from "../../settings/games.ts";
import { loadBattleData } from "../../teams/battle-data/battle-data.ts";
import { abilitiesUnder, abilityBook, laterNames } from "../../teams/battle-data/later-offer.ts";
import { rulesSpecies } from "../../teams/battle-data/rules-species.ts";
import { tradeReceiver } from "../../trades/trade-access.ts";
import type { AbilityChoice, DiscStory, ItemGroup, Later, LaterItem, LaterSpecies } from "../story-data.ts";
import { setKey } from "./competitive-sets.ts";

/**
 * Spread over the chosen settings to list every later generation, whichever ones the player has
 * on.
 */
const STORY_ALL_GENERATIONS = { battleRules: 7, generationPokemon: [...LATER_GENERATIONS] };
/** Bonsly's and Munchlax's, before the later rows. */
const XD_OWN_ROWS = 2;

/** From the last to the first, by Colosseum's numbers; held by a save that takes them, or with the mechanic on. */
const ITEM_GROUPS: {
  group: ItemGroup;
  first: number;
  /**
   * The flag to look up in the game's trade receiver; several groups can share one.
   */
  takes: "laterItems" | "gen6Items" | "gen7Items";
  /**
   * Left out for gen4, which therefore counts as held by the receiver's flag alone.
   */
  mechanic?: string;
}[] = [
  { group: "gen7", first: 0x2f8, takes: "gen7Items", mechanic: "gen7Items" },
  { group: "z", first: 0x2d6, takes: "gen6Items", mechanic: "zMoves" },
  { group: "mega", first: 0x2a5, takes: "gen6Items", mechanic: "megaEvolution" },
  { group: "gen6", first: 0x28a, takes: "gen6Items", mechanic: "items" },
  { group: "gen4", first: FIRST_LATER_ITEM, takes: "laterItems" },
];

/** In XD's story tables the packs' rows move on too. */
const storySpecies = (game: GameId, id: number): number =>
  game === "xd" && id >= FIRST_PACK_ROW ? id + XD_OWN_ROWS : speciesFromColosseum(game, id);

/** The first of each number that the disc doesn't have. */
function newOnes<Entry extends { id: number }>(
  entries: readonly Entry[],
  own: readonly { id: number }[],
): Entry[] {
  // Starts with the disc's own numbers and grows while filtering: add returns the set, which is
  // truthy, so a new number is kept and noted in one go. With 1 and 2 on the disc, entries 2, 5, 5
  // leave a single 5.
  const seen = new Set(own.map(({ id }) => id));
  return entries.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/**
 * Items are listed whether or not they can be had; `available` tells the difference, and needs
 * both a game that takes them and a way to hold them.
 */
function laterItems(game: GameId, { mechanics }: GenerationSettings, takes: boolean): LaterItem[] {
  const receiver = tradeReceiver(game);
  return LATER_GENERATIONS.flatMap((generation) => loadItems(generation).items).flatMap(({ id, name }) => {
    // The first match wins, so the table has to run from high to low. 0x2b0 is under 0x2f8 and
    // 0x2d6 but not under 0x2a5, which makes it mega; in rising order it would stop at gen4.
    const kind = ITEM_GROUPS.find(({ first }) => id >= first);
    // Numbers before the first later item belong to no group and are dropped.
    if (!kind) return [];
    const held = Boolean(receiver[kind.takes]) || mechanics.includes(kind.mechanic ?? "");
    // The group and the price are looked up by Colosseum's number, and the id alone is turned into
    // this game's. An item without a listed price costs 0.
    return {
      id: itemFromColosseum(game, id),
      name,
      price: loadItemPrices()[id] ?? 0,
      coupons: 0,
      group: kind.group,
      available: takes && held,
    };
  });
}

type Lists = Pick<Later, "species" | "moves" | "items" | "faulty">;

/**
 * The entries must already be in the game's own numbers, since they are compared with the story's.
 * `faulty` passes through as it is.
 */
const withoutOwn = (story: DiscStory, { species, moves, items, ...lists }: Lists): Lists => ({
  ...lists,
  species: newOnes(species, story.species),
  moves: newOnes(moves, story.moves),
  items: newOnes(items, story.items),
});

/** The names alone, for XD without Colosseum's disc, which has none of them. */
export function namedLists(story: DiscStory, chosen: GenerationSettings): Lists {
  const { game } = story;
  const { species, moves } = laterNames();
  // Fills the fields that need a disc to read, so that these entries have the same shape as the
  // full ones.
  const nothingMore = { abilities: [], learnset: [], sprite: null, pack: null, setKey: 0, available: false };
  // The generation is worked out from Colosseum's number, before the id is moved to the game's.
  return withoutOwn(story, {
    species: species.map(({ id, name }) => ({
      ...nothingMore,
      id: storySpecies(game, id),
      name,
      generation: speciesGeneration(id),
    })),
    moves: moves.map(({ id, name }) => ({ id: moveFromColosseum(game, id), name, available: false })),
    items: laterItems(game, chosen, false),
  });
}

/** `disc` is Colosseum's; `takes`: the installed game plays such additions. */
export async function storyLaterLists(
  story: DiscStory,
  disc: string,
  { chosen, takes, root }: { chosen: GenerationSettings; takes: boolean; root: string },
): Promise<Lists> {
  const { game } = story;
  // Two readings: this one has every generation and no packs, and gives what could be listed. The
  // next follows the settings, packs included, and gives what is there now.
  const all = await readPokemonPacks(
    disc,
    { ...chosen, ...STORY_ALL_GENERATIONS },
    { respectBinary: false, listing: true, packs: false, root },
  );
  const now = await readPokemonPacks(disc, chosen, { respectBinary: false, listing: true, root });
  // Keyed by Colosseum's numbers, like the listed Pokémon below; the game's numbers come in when
  // an entry is made.
  const pokemonNow = new Map([...now.pokemon, ...now.generationPokemon].map((one) => [one.id, one]));
  const movesNow = new Set(now.built.moves.map(({ id }) => id));
  // The built abilities are pairs of name and number, turned round here to find a name by number.
  const laterAbilities = new Map(all.built.abilities.map(([name, id]) => [id, name]));
  // The disc's own name goes first, then a later one, so an unknown number still shows as
  // something readable.
  const abilityName = (id: number) => story.abilityNames[id] ?? laterAbilities.get(id) ?? `Ability #${id}`;

  // Generation Pokémon come from the full reading and pack Pokémon from the present one, so a
  // generation that is switched off stays listed as unavailable, while a pack that isn't read has
  // no entry.
  const species = [...all.generationPokemon, ...now.pokemon].map((listed): LaterSpecies => {
    // Its moves and abilities depend on the settings.
    const one = pokemonNow.get(listed.id) ?? listed;
    // The number is the same in both readings, but the row may differ, and with it the abilities
    // and the learnset.
    const { id, key, form, national, generation, row, images } = one;
    // An entry has either a generation and a moveset key, or a pack key with 0 for the movesets.
    return {
      id: storySpecies(game, id),
      name: formOf(one).formName ?? wholeName(one) + (form ? ` (${form})` : ""),
      generation: generation ?? null,
      pack: generation ? null : key,
      abilities: rowAbilities(row).filter(Boolean).map(abilityName),
      setKey: generation ? setKey(id, national) : 0,
      learnset: rowLevelUp(row).map(([level, move]) => [level, moveFromColosseum(game, move)]),
      sprite: listImageUrl(images.body),
      available: takes && pokemonNow.has(id),
    };
  });
  // The game's own names for them are cut to twelve letters: Precip.Blade.
  const { moves: known } = load(7);
  // The full name is looked up by move number, and the built one stays when there is none.
  const moves = all.built.moves.map(({ id, name }) => ({
    id: moveFromColosseum(game, id),
    name: known[moveNumber(id)]?.name ?? name,
    available: takes && movesNow.has(id),
  }));
  // Problems that name no entry concern no single Pokémon and are left out.
  const faulty = now.problems.flatMap(({ pack, entry }) => (entry ? keyOf(pack, entry) : []));
  return withoutOwn(story, { species, moves, items: laterItems(game, chosen, takes), faulty });
}

/** What the game gives with these settings; a Pokémon that they leave out has its own generation's. */
export async function storyAbilities(
  story: DiscStory,
  disc: string,
  later: readonly LaterSpecies[],
  chosen: GenerationSettings,
): Promise<Later["abilities"]> {
  const battle = await loadBattleData(disc);
  // Read without packs, which is why pack Pokémon are filtered out at the end.
  const { built, tables, generationPokemon } = await readPokemonPacks(disc, chosen, {
    respectBinary: false,
    packs: false,
  });
  // Later entries replace earlier ones in a Map, so a generation's row wins over the game's own
  // row of the same number.
  const rows = new Map([...ownRows(tables), ...generationPokemon].map((row) => [row.id, row]));
  const describe = abilityBook(battle, load(7));
  const isHidden = ({ slot, name }: AbilityChoice) => slot === HIDDEN_ABILITY && name !== "";
  const choicesOf = (id: number): AbilityChoice[] => {
    const row = rows.get(id);
    // With a row, the abilities are those built under the settings. Without one they come from
    // Colosseum's rules, less any hidden ability, which is added again below as switched off.
    const list = row
      ? abilitiesUnder(built, row, describe)
      : (rulesSpecies(battle, COLOSSEUM_RULES, null, id)?.abilities ?? []).filter((one) => !isHidden(one));
    // Generation 7's entry is preferred, with generation 6's for a species that 7 lacks.
    const latest = battle.generations[7]?.species[id] ?? battle.generations[6]?.species[id];
    // Looked for when the list has no hidden ability yet, so that none is offered twice.
    const kept = list.some(isHidden) ? undefined : (latest?.abilities.find(isHidden) ?? latest?.hidden);
    // Two ordinary abilities and a hidden one that the settings leave out give three choices, the
    // last marked `off`.
    return [...list, ...(kept ? [{ ...kept, slot: HIDDEN_ABILITY, hidden: true, off: true } as const] : [])];
  };
  // The result is keyed by the game's numbers, though each lookup uses Colosseum's. A Pokémon
  // without choices gets no key, so readers must expect gaps.
  return Object.fromEntries(
    [...story.species, ...later.filter(({ pack }) => !pack)]
      .map(({ id }) => [id, choicesOf(speciesToColosseum(story.game, id))] as const)
      .filter(([, choices]) => choices.length),
  );
}
