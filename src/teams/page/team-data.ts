/** The Pokémon, moves and items of the disc that parties are made from, read once for the page's run. */
import type { TemplateResult } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { pokedexList } from "../../page/dex.ts";
import { errorText } from "../../page/errors.ts";
import { type Sprite, sprite } from "../../page/parts/sprite-tile.ts";
import { current } from "../../page/record.ts";
import { validSpecies } from "../../rules/team-sets.ts";
import {
  type BattleMove,
  type BuilderData,
  type ListedPokemon,
  laterOffers,
  type Named,
} from "../battle-data/offers.ts";

let disc: readonly ListedPokemon[] | null = null;
let battle: BuilderData | null = null;
let failure = "";
let loading: Promise<void> | null = null;
/** What the data was read under. */
let readUnder = "";

let species = new Map<number, ListedPokemon>();
let moves = new Map<number, BattleMove>();
let laterSpecies = new Map<number, Named>();
let laterMoves = new Map<number, Named>();
let items = new Map<number, Named & { doc?: string }>();

/** Of two with one number, the last. */
const byId = <Entry extends Named>(lists: readonly (readonly Entry[])[]) =>
  new Map(lists.flat().map((entry) => [entry.id, entry]));

async function readBattle(): Promise<BuilderData> {
  const [data, ...offers] = (await teko.battleData()).map((text) => JSON.parse(text));
  return { ...data, generations: Object.fromEntries(offers.map((offer) => [offer.generation, offer])) };
}

async function readMissing(): Promise<void> {
  const under = readUnder;
  const [list, data] = await Promise.allSettled([disc ?? readSpecies(), battle ?? readBattle()]);
  if (under !== readUnder) return loadTeamData();
  if (list.status === "fulfilled") disc = list.value;
  if (data.status === "fulfilled") battle = data.value;
  const failed = [list, data].find((result) => result.status === "rejected");
  failure = failed ? errorText(failed.reason) : "";
  const later = battle ? laterOffers(battle) : [];
  const offers = battle ? [battle, ...later].reverse() : [];
  species = byId([disc ?? [], ...later.map(({ dex }) => dex)]);
  moves = byId(offers.map((offer) => offer.moves));
  const names = battle?.laterNames;
  laterSpecies = byId([names?.species ?? []]);
  laterMoves = byId([names?.moves ?? []]);
  items = byId<Named & { doc?: string }>([
    names?.items ?? [],
    battle?.otherItems ?? [],
    ...offers.map((offer) => offer.items),
  ]);
  if (failed) loading = null;
}

/** XD's list ends with its Bonsly and Munchlax, whose numbers are other Pokémon's in a party. */
const readSpecies = async (): Promise<ListedPokemon[]> =>
  (await pokedexList()).species.filter(({ id }) => validSpecies(id));

/** The rules in the settings, the discs and the built game all have a say in what there is. */
function circumstances(): string {
  const record = current();
  return JSON.stringify([record?.pokedexKey, record?.binaryReady, record?.game.installedVersion]);
}

/** Never fails: what couldn't be read is asked for again the next time. */
export function loadTeamData(): Promise<void> {
  const now = circumstances();
  if (now !== readUnder) [disc, battle, loading] = [null, null, null];
  readUnder = now;
  loading ??= readMissing();
  return loading;
}

export const teamData = (): BuilderData | null => battle;
export const discPokemon = (): readonly ListedPokemon[] => disc ?? [];
/** Empty unless the last load failed. */
export const loadFailure = (): string => failure;

export const listedPokemon = (id: number): ListedPokemon | undefined => species.get(id);
export const speciesName = (id: number): string =>
  (species.get(id) ?? laterSpecies.get(id))?.name ?? `#${id}`;
export const moveOf = (id: number): BattleMove | undefined => moves.get(id);
export const itemOf = (id: number): (Named & { doc?: string }) | undefined => items.get(id);
export const moveName = (id: number): string | undefined => (moveOf(id) ?? laterMoves.get(id))?.name;
export const itemName = (id: number): string | undefined => itemOf(id)?.name;

export const speciesSprite = (id: number, size?: Sprite["size"]): TemplateResult =>
  sprite({ src: species.get(id)?.sprite, size });
