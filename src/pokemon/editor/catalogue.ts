/** What the editor offers: what the chosen game has with the player's settings and packs, by Colosseum's numbers. */
import { join } from "node:path";
import { u8 } from "../../formats/bytes.ts";
import { displayName } from "../../formats/disc/messages.ts";
import { load } from "../../generations/data-files.ts";
import { GROWTH_RATES } from "../../generations/data-types.ts";
import {
  COLOSSEUM_RULES,
  FIRST_LATER_ROW,
  speciesToColosseum,
  TYPE_NAMES,
} from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { config } from "../../main/preferences.ts";
import { inTurns } from "../../main/tasks/give-way.ts";
import type { Rows } from "../../packs/folder/kept-rows.ts";
import { generationPokemon } from "../../packs/generation-pokemon.ts";
import { madeForms } from "../../packs/models/form-looks.ts";
import { madeLooks } from "../../packs/models/made-looks.ts";
import { type ModelSources, modelLooks, usumModels } from "../../packs/models/sources.ts";
import { FORM_FEMALE, type PackPokemon } from "../../packs/pack-pokemon.ts";
import { applyBuiltToPokedex } from "../../packs/pokedex-entries.ts";
import { type LoadedPacks, readPokemonPacks } from "../../packs/pokemon-packs.ts";
import { ROW } from "../../packs/rows/row-layout.ts";
import { partyDisc, teamDisc } from "../../port/team-disc.ts";
import { rowOf } from "../../rules/form-rows.ts";
import type { Built } from "../../rules/later/build.ts";
import { ownRows, rowLevelUp, type TableSpecies } from "../../rules/later/game-tables.ts";
import type { EditTables } from "../../saves/editor/edit-values.ts";
import type { GameId } from "../../settings/games.ts";
import { loadBattleData } from "../../teams/battle-data/battle-data.ts";
import { fairyData } from "../../teams/battle-data/fairy-data.ts";
import { listDiscPokemon, listPackPokemon } from "../../teams/battle-data/generation-dex.ts";
import { abilitiesUnder, abilityBook, buildingFor, laterNames } from "../../teams/battle-data/later-offer.ts";
import { atLevel } from "../../teams/battle-data/learning.ts";
import {
  type BattleData,
  type BattleMove,
  type HeldItem,
  type Learned,
  type ListedPokemon,
  laterOffers,
  type Named,
  type SpeciesFacts,
} from "../../teams/battle-data/offers.ts";
import { rulesSpecies } from "../../teams/battle-data/rules-species.ts";
import { tradeReceiver } from "../../trades/trade-access.ts";

/** One that a save can force on a Pokémon. */
type ForcedLook = { variant: number; label: string };

/**
 * The abilities of the listing are dropped in favour of those in the species facts.
 */
export type CatalogueSpecies = Omit<ListedPokemon, "abilities"> &
  SpeciesFacts & {
    /** As the game calls it, for a form too. */
    ownName: string;
    growthRate: string;
    looks: ForcedLook[];
  };

export type Catalogue = {
  /** Whose learnsets it has. */
  generation: number;
  battleRules: number;
  species: CatalogueSpecies[];
  moves: BattleMove[];
  items: HeldItem[];
  /** Only to name what a Pokémon carries already. */
  otherItems: Named[];
  /** What other settings would bring: a Pokémon keeps it when they are turned off. */
  turnedOff: { moves: Named[]; items: Named[] };
};

const FEMALE_VARIANT = 0x80;
const LATEST = 7;

/**
 * The ids come from the disc's moves and the built ones, and the details from the first source
 * that knows an id. An id that no source knows is left out, and a type that the built rules change
 * replaces the source's own.
 */
function movesUnder(battle: BattleData, built: Built, fairyMoves: readonly BattleMove[]): BattleMove[] {
  const ruled = (battle.generations[built.rules?.generation ?? COLOSSEUM_RULES] ?? battle).moves;
  const sources = [ruled, ...laterOffers(battle).map(({ moves }) => moves), fairyMoves];
  // A Map keeps the last entry for an id, so the reversal makes the first source win: the battle
  // rules' moves over the later offers, and those over the fairy moves.
  const known = new Map(sources.reverse().flatMap((moves) => moves.map((move) => [move.id, move] as const)));
  const retyped = new Map(built.types?.moves.map(({ id, type }) => [id, TYPE_NAMES[type]]));
  return [...battle.moves, ...built.moves].flatMap(({ id }) => {
    const move = known.get(id);
    return move ? [{ ...move, type: retyped.get(id) ?? move.type }] : [];
  });
}

/** Of its other models, those that aren't a species of their own. */
function forcedLooks({ id, national }: TableSpecies, forms: PackPokemon["forms"]): ForcedLook[] {
  // The labels are looked up only when there are forms to name; a form without one is shown as
  // "Form 3", say.
  const named = forms.length ? madeForms(join(usumModels(), String(national))) : [];
  // A form with a row of its own is offered as a species instead, so it would otherwise be there
  // twice. The female look stays either way.
  return forms
    .filter(({ form }) => form === FORM_FEMALE || !rowOf(id, form))
    .map(({ form }) =>
      form === FORM_FEMALE
        ? { variant: FEMALE_VARIANT, label: "Female" }
        : { variant: form, label: named.find((one) => one.form === form)?.label ?? `Form ${form}` },
    );
}

/** XD has Bonsly and Munchlax whatever the settings say. */
async function xdOwn(
  { tables, generationPokemon: there }: LoadedPacks,
  sources?: ModelSources,
): Promise<PackPokemon[]> {
  // The two rows are in XD's numbers, while the built species are in Colosseum's.
  const ids = [FIRST_LATER_ROW, FIRST_LATER_ROW + 1].map((id) => speciesToColosseum("xd", id));
  const built = await inTurns(buildingFor(tables, 4));
  // One that the settings have already brought is skipped, so that the caller doesn't list it
  // twice.
  const species = built.species.filter(({ id }) => ids.includes(id) && !there.some((one) => one.id === id));
  return generationPokemon(tables, { ...built, species }, { sources, listing: true }).pokemon;
}

type Offered = Omit<Catalogue, "turnedOff">;

/**
 * Adds the names of later moves and items that the offer lacks. Items are compared with the other
 * items too, since those can be named already; without that a ball could count as turned off.
 */
function withTurnedOff(offered: Offered): Catalogue {
  const all = laterNames();
  const missing = (named: readonly Named[], there: readonly Named[]) => {
    const ids = new Set(there.map(({ id }) => id));
    return named.filter(({ id }) => !ids.has(id));
  };
  const { moves, items, otherItems } = offered;
  const turnedOff = {
    moves: missing(all.moves, moves),
    items: missing(all.items, [...items, ...otherItems]),
  };
  return { ...offered, turnedOff };
}

const otherItemsOf = ({ balls, otherItems }: BattleData): Named[] =>
  [...balls, ...otherItems].map(({ id, name }) => ({ id, name }));

/** Without Colosseum's disc XD has neither packs nor later generations, whatever the settings say. */
async function ownCatalogue(rom: string): Promise<Catalogue> {
  const battle = await loadBattleData(rom);
  const listed = await listDiscPokemon(rom);
  return withTurnedOff({
    generation: COLOSSEUM_RULES,
    battleRules: COLOSSEUM_RULES,
    species: listed.flatMap((one) => {
      // The listing has XD's numbers but the battle data is keyed by Colosseum's, so the id is
      // translated before the facts are looked up. A species without facts is left out, and the
      // translated id replaces the listed one.
      const id = speciesToColosseum("xd", one.id);
      const facts = battle.species[id];
      return facts ? [{ ...one, ...facts, id, ownName: one.name, looks: [] }] : [];
    }),
    moves: battle.moves,
    items: battle.items,
    otherItems: otherItemsOf(battle),
  });
}

/** `rows` are those of the packs' Pokémon in it. */
export async function editorCatalogue(game: GameId): Promise<{ catalog: Catalogue; rows: Rows }> {
  const reader = "The Pokémon editor reads its Pokémon";
  // XD takes the full path below when Colosseum's disc can be had, and otherwise falls back on its
  // own disc with no rows to keep.
  if (game === "xd" && !attempt(() => teamDisc()))
    return { catalog: await ownCatalogue(partyDisc(reader)), rows: new Map() };
  const rom = teamDisc(reader);
  const battle = await loadBattleData(rom);
  const loaded = await readPokemonPacks(rom, config.settings, { listing: true });
  const { tables, built } = loaded;
  const { sources } = modelLooks();
  const added = [
    ...loaded.generationPokemon,
    ...(game === "xd" ? await xdOwn(loaded, sources) : []),
    ...loaded.pokemon,
  ];

  const disc = await listDiscPokemon(rom);
  // The id is also kept as packId before the lists are handed on. The result of the next call
  // isn't used: what it does has to show in the two lists themselves, from which the species are
  // made further down.
  const later = listPackPokemon(added, tables, disc).map((entry) => ({ ...entry, packId: entry.id }));
  applyBuiltToPokedex(disc, later, loaded);

  const rules = built.rules?.generation ?? COLOSSEUM_RULES;
  const receiver = tradeReceiver(game);
  // Without built types this is undefined, so neither fairy moves nor fairy learnsets are added
  // below.
  const fairy = built.types && fairyData();
  // The latest generation's data is loaded only when the rules are later than Colosseum's or there
  // are added Pokémon to describe.
  const describe = abilityBook(battle, rules > COLOSSEUM_RULES || added.length ? load(LATEST) : null);
  // Added Pokémon come last, so their row replaces one of the game's own with the same id.
  const rows = new Map<number, TableSpecies & Partial<PackPokemon>>(
    [...ownRows(tables), ...added].map((row) => [row.id, row]),
  );

  // Joins a listed Pokémon with the facts from its row. It returns a list so that flatMap drops
  // one that has no row.
  function withFacts(listed: ListedPokemon): CatalogueSpecies[] {
    const species = rows.get(listed.id);
    if (!species) return [];
    const { id, national, row, more } = species;
    // A pack's Pokémon that belongs to no generation has no learnset in the rules. It gets the
    // level-up moves of its row and the pack's additional ones, whose pairs are turned round from
    // level and move to move and level.
    const own = species.pack && !species.generation ? null : rulesSpecies(battle, rules, receiver, id);
    const learnset: Learned[] =
      own?.learnset ??
      [...rowLevelUp(row), ...(more?.moves ?? [])].map(([level, move]) => [move, atLevel(level)]);
    // Forms that the Pokémon brings itself come first, even when that list is empty; the model
    // sources are asked only when it has none at all.
    const forms = species.forms ?? (sources && madeLooks(sources, national)?.forms) ?? [];
    return [
      {
        ...listed,
        ownName: species.name ?? listed.name,
        gender: u8(row, ROW.gender),
        growthRate: String(GROWTH_RATES[u8(row, ROW.growthRate)]),
        abilities: abilitiesUnder(built, species, describe),
        learnset: [...learnset, ...(fairy?.learnsets[id] ?? [])],
        looks: forcedLooks(species, forms),
      },
    ];
  }

  const { gen7Moves, gen6Moves, laterMoves, hiddenAbilities } = receiver;
  // The highest generation that the receiving game can take decides. Hidden abilities alone are
  // enough for 6, even when gen6Moves is off, and with none of these the learnsets are
  // Colosseum's.
  const catalog = withTurnedOff({
    generation: gen7Moves ? 7 : gen6Moves || hiddenAbilities ? 6 : laterMoves ? 4 : COLOSSEUM_RULES,
    battleRules: rules,
    species: [...disc, ...later].flatMap(withFacts),
    moves: movesUnder(battle, built, fairy?.moves ?? []),
    items: (battle.generations[rules] ?? battle).items,
    otherItems: otherItemsOf(battle),
  });
  return { catalog, rows: loaded.rows };
}

/** What an edit is checked against: exactly what was offered. */
export function tablesOf({ species, moves, items }: Catalogue): EditTables {
  // The name here is the species' own, as the game calls it, and not the one shown in the listing,
  // which may differ for a form.
  const byId = new Map(
    species.map((one) => [
      one.id,
      { ...one, name: displayName(one.ownName), abilitySlots: one.abilities.map(({ slot }) => slot) },
    ]),
  );
  return {
    // A species that wasn't offered gives undefined.
    species: (id) => byId.get(id),
    move: (id) => moves.find((move) => move.id === id),
    // Items that are turned off or merely nameable answer false here, although the catalogue can
    // name them.
    hasItem: (id) => items.some((item) => item.id === id),
  };
}
