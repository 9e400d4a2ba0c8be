import { speciesToColosseum } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { chosenDisc } from "../../pokedex/chosen-disc.ts";
import type { DiscEntry, PackEntry } from "../../pokedex/entries.ts";
import { pokedexList } from "../../pokedex/list/pokedex-list.ts";
import { partyDisc } from "../../port/team-disc.ts";
import { read } from "../../saves/pokemon/record.ts";
import type { GameId } from "../../settings/games.ts";
import { battleData } from "../../teams/battle-data/battle-data.ts";
import { laterOffers } from "../../teams/battle-data/offers.ts";
import { fromBase64 } from "../journal.ts";
import { summary } from "../summary.ts";
import { arrivalArt } from "./arrival-art.ts";
import { arrivalLines, type CardNames } from "./arrival-show.ts";
import type { Arrival, ArrivalCard } from "./arrivals.ts";

/** An arrival's card, with names and sprites from the player's discs. */

/** By the species number in the game's saves. */
type Dex = ReadonlyMap<number, DiscEntry | PackEntry>;

/** The last list that could be read: the other game may be chosen by now, or the disc be out of reach. */
let last: { game: GameId; dex: Dex } | null = null;

async function dexOf(game: GameId): Promise<Dex> {
  if (game === config.game) {
    try {
      const { species, packs } = await pokedexList(chosenDisc());
      const dex = new Map<number, DiscEntry | PackEntry>(packs.map((entry) => [entry.speciesId, entry]));
      for (const entry of species) dex.set(entry.id, entry);
      last = { game, dex };
    } catch (error) {
      log(`Trades: no Pokédex for the game's card (${asError(error).message}).`);
    }
  }
  return last?.game === game ? last.dex : new Map();
}

/** Species by the game's numbers; moves and items by Colosseum's, as the discs' tables have them. */
function namesFor(game: GameId, dex: Dex): CardNames {
  const battle = attempt(() => battleData(partyDisc()));
  const offers = battle ? [battle, ...laterOffers(battle)] : [];
  const items = [
    ...offers.flatMap(({ items }) => items),
    ...(battle?.balls ?? []),
    ...(battle?.otherItems ?? []),
  ];
  return {
    species(number) {
      const entry = dex.get(number);
      const facts = offers.flatMap(({ species }) => species[speciesToColosseum(game, number)] ?? []);
      // The disc's record lacks the abilities that later generations gave its Pokémon.
      const abilities = facts.flatMap((known) => known.abilities);
      return entry && { ...entry, gender: facts[0]?.gender, abilities };
    },
    move: (number) => offers.flatMap(({ moves }) => moves).find(({ id }) => id === number),
    item: (number) => items.find(({ id }) => id === number)?.name,
  };
}

export async function describeArrival({
  game,
  data,
  kind,
  from,
  evolvesInto,
}: Arrival): Promise<ArrivalCard> {
  const bytes = fromBase64(data);
  if (!bytes.length) return { lines: [], art: [] };
  const dex = await dexOf(game);
  const { moves, item } = summary(game, bytes, "colosseum");
  const shown = { ...summary(game, bytes), moves, item };
  const shadow = read(game, bytes).shadowNow;
  const pictured = evolvesInto ? [shown.species, evolvesInto] : [shown.species];
  return {
    lines: arrivalLines({ summary: shown, names: namesFor(game, dex), kind, from, evolvesInto, shadow }),
    art: await Promise.all(pictured.map((species) => arrivalArt(dex.get(species)?.sprite))),
  };
}
