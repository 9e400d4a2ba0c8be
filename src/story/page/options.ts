/** The long lists that the fields offer, made once for each load. */
import type { ListField, ListRow } from "../../page/parts/list-field.ts";
import { searchKey } from "../../rules/search-key.ts";
import type { ItemGroup, StoryView } from "../story-data.ts";
import type { AnyItem } from "./catalogue.ts";
import { story } from "./editor.ts";
import { gameIsOld } from "./pieces.ts";

/**
 * The headings stand in the item lists in the order of these keys. Each `needs` ends a phrase such
 * as "held with …" or "Sold with …", so it stays a phrase without a full stop.
 */
const ITEM_GROUPS: Record<ItemGroup, { heading: string; needs: string }> = {
  gen4: { heading: "Generation 4 items", needs: "Diamond and Pearl (Gen 4) battle rules or later" },
  gen6: {
    heading: "Generation 5 and 6 items",
    needs: "X and Y (Gen 6) battle rules or later, or the Gen 6 items rule",
  },
  mega: {
    heading: "Mega Stones",
    needs: "X and Y (Gen 6) battle rules or later, or the Mega Evolution rule",
  },
  z: { heading: "Z-Crystals", needs: "Sun and Moon (Gen 7) battle rules, or the Z-Moves rule" },
  gen7: {
    heading: "Generation 7 items",
    needs: "Sun and Moon (Gen 7) battle rules, or the Gen 7 items rule",
  },
};
/**
 * The first value is compared with === to a species' generation. Each generation that the data
 * uses therefore needs a row of its own here, or its species appear in no list.
 */
const SPECIES_GROUPS = [
  [4, "Generation 4 Pokémon"],
  [6, "Generation 5 and 6 Pokémon"],
  [7, "Generation 7 Pokémon"],
  [null, "Pokémon packs"],
] as const;

export const NO_MOVE = "—";
export const NO_ITEM = "No item";

/** What a later item needs before the game has it; empty when it has. */
function itemNeeds(item: AnyItem | undefined): string {
  // An item without a group needs nothing, and neither does an unknown one. An old game is told
  // before the rest, because no disc or setting helps until it is updated.
  if (!item?.group || item.available) return "";
  if (gameIsOld()) return "an update of the game (Play page)";
  return story().later.needsDisc ? "your Pokémon Colosseum disc" : ITEM_GROUPS[item.group].needs;
}

/** The same, with where it is turned on. */
export function itemNeedsWhere(item: AnyItem | undefined): string {
  // The text for an old game already names the Play page, so no place is added to it. A Mega Stone
  // otherwise ends in "or the Mega Evolution rule (Settings → Later generations)".
  const needs = itemNeeds(item);
  if (!needs || gameIsOld()) return needs;
  return `${needs} (${story().later.needsDisc ? "set up on the Play page" : "Settings → Later generations"})`;
}

type Named = { id: number; name: string };
/**
 * Extract keeps the rows that have a numeric value, which leaves out the heading rows.
 */
type Choice = Extract<ListRow, { value: number }> & { name: string };
type Group = { heading: string; choices: Choice[] };
const collator = new Intl.Collator();

/**
 * Sorting makes a new array, so the story's own order stays as it is. The name is the first cell,
 * and `more` adds the cells after it.
 */
const byName = <Entry extends Named>(
  entries: readonly Entry[],
  more: (entry: Entry) => string[] = () => [],
) =>
  entries
    .toSorted((a, b) => collator.compare(a.name, b.name))
    .map((entry): Choice => ({ value: entry.id, name: entry.name, cells: [entry.name, ...more(entry)] }));

/** The disc's own get a heading only beside others. */
function grouped(own: Group, others: Group[], none?: string): ListField["rows"] {
  // Empty groups go before any search. A heading thus depends on how many groups have choices at
  // all, and stays when a search finds something in just one of them.
  const groups = [own, ...others].filter(({ choices }) => choices.length);
  const first: Choice[] = none ? [{ value: 0, name: none, cells: [none] }] : [];
  // `search` must already be in the form that searchKey gives, since it is looked for in such
  // keys. The row for none, with value 0, is offered only while the search is empty.
  return (search) => [
    ...(search ? [] : first),
    ...groups.flatMap(({ heading, choices }) => {
      const found = choices.filter(({ name }) => searchKey(name).includes(search));
      return found.length && groups.length > 1 ? [{ heading }, ...found] : found;
    }),
  ];
}

function makeOptions({ game, species, moves, items, later }: StoryView) {
  const whose = game === "xd" ? "XD's" : "Colosseum's";
  const itemList = (verb: string, more?: (item: AnyItem) => string[], none?: string) =>
    grouped(
      { heading: `${whose} items`, choices: byName<AnyItem>(items, more) },
      Object.entries(ITEM_GROUPS).map(([group, { heading }]) => {
        const list = later.items.filter((item) => item.group === group);
        // This also holds for an empty list, where list[0] is undefined and itemNeeds gives "".
        // That heading is never seen, because grouped drops a group without choices.
        const off = list.every(({ available }) => !available);
        return {
          heading: off ? `${heading} (${verb} with ${itemNeeds(list[0])})` : heading,
          choices: byName<AnyItem>(list, more),
        };
      }),
      none,
    );
  const moveList = (list: readonly Named[]) => grouped({ heading: "", choices: byName(list) }, [], NO_MOVE);
  // Later moves and species are listed only when available, while later items are all listed and
  // their heading tells what they need.
  const laterMoves = later.moves.filter(({ available }) => available);
  return {
    species: grouped(
      { heading: `${whose} Pokémon`, choices: byName(species) },
      SPECIES_GROUPS.map(([generation, heading]) => ({
        heading,
        choices: byName(later.species.filter((one) => one.available && one.generation === generation)),
      })),
    ),
    moves: moveList([...moves.filter(({ shadow }) => !shadow), ...laterMoves]),
    allMoves: moveList([...moves, ...laterMoves]),
    shadowMoves: moveList(moves.filter(({ shadow }) => shadow)),
    items: itemList("held", undefined, NO_ITEM),
    shopItems: itemList("sold", ({ price }) => [`₽${price}`]),
  };
}

let made: { data: StoryView; lists: ReturnType<typeof makeOptions> } | null = null;

export function options(): ReturnType<typeof makeOptions> {
  // The lists are kept for as long as story() gives the same object. A change made inside that
  // object would not be noticed here; a load has to bring a new one.
  if (made?.data !== story()) made = { data: story(), lists: makeOptions(story()) };
  return made.lists;
}
