/** The Pokédex list as the page holds it: one list, every entry under its key. */
import { FIRST_FORM } from "../../generations/numbering.ts";
import { searchKey } from "../../rules/search-key.ts";
import { type DiscEntry, evolutionKey, type PackEntry, type PokedexList } from "../entries.ts";

/**
 * Disc and pack entries in one shape. The pack fields are optional because a disc entry has none
 * of them.
 */
export type Entry = Omit<DiscEntry, "id" | "evolutions"> &
  Partial<Pick<PackEntry, "pack" | "formOf" | "formLook" | "formName">> & {
    key: string;
    searchName: string;
    /**
     * Keys of other entries, in the order of `evolutionWays`: the way to a stage is looked up by
     * the same index.
     */
    evolutions: string[];
  };

const GENERATION_KEY = "pack:generation:";

export const threeDigits = (national: number): string => String(national).padStart(3, "0");

/** A form with a game row of its own is never listed: it is one of its base's looks. */
export const isFormRow = ({ status, national }: Entry): boolean =>
  status.kind === "generation" && national >= FIRST_FORM;

/** Whoever the game has can, of a later generation too. */
export const canBecomePack = ({ status }: Entry): boolean => status.kind !== "pack";

/** Each disc Pokémon with those based on it, then all others by number. */
export function combine({ species, packs }: Pick<PokedexList, "species" | "packs">): Entry[] {
  // A disc entry has no key, so its number serves as one: 25 becomes "25".
  const keyed = (entry: DiscEntry | PackEntry): Entry => ({
    ...entry,
    key: "key" in entry ? entry.key : String(entry.national),
    searchName: searchKey(entry.name),
    evolutions: entry.evolutions.map(evolutionKey),
  });
  // Packs of these numbers already follow their disc Pokémon, so the second half of the list must
  // leave them out.
  const onDisc = new Set(species.map(({ national }) => national));
  // Under one number the later generation's own entry goes before the packs based on it.
  const rank = ({ key }: PackEntry) => (key.startsWith(GENERATION_KEY) ? 0 : 1);
  return [
    ...species.flatMap((entry) => [entry, ...packs.filter(({ national }) => national === entry.national)]),
    ...packs
      .filter(({ national }) => !onDisc.has(national))
      .sort((a, b) => a.national - b.national || rank(a) - rank(b)),
  ].map(keyed);
}

/**
 * With `onlyWithAny`, the filter is offered only while at least one entry matches it.
 */
export type Filter = { label: string; matches(entry: Entry): boolean; onlyWithAny?: boolean };

const ofKind =
  (kind: Entry["status"]["kind"]) =>
  ({ status }: Entry) =>
    status.kind === kind;

export const ALL: Filter = { label: "All", matches: () => true };
const FILTERS: readonly Filter[] = [
  ALL,
  { label: "Obtainable", matches: ({ status }) => !status.locked },
  { label: "Battle only", matches: ofKind("battle") },
  { label: "Hidden on disc", matches: ofKind("hidden") },
  { label: "Packs", matches: ofKind("pack"), onlyWithAny: true },
  { label: "Later generations", matches: ofKind("generation"), onlyWithAny: true },
];

export const offeredFilters = (entries: readonly Entry[]): Filter[] =>
  FILTERS.filter(({ matches, onlyWithAny }) => !onlyWithAny || entries.some(matches));

/**
 * Matches by name or by any part of the padded number. An empty search key must not count as a
 * name match, since every name contains the empty text; an empty box still shows all, through the
 * number.
 */
export function searchFor(typed: string): (entry: Entry) => boolean {
  const search = searchKey(typed);
  const digits = typed.trim().replace(/^#/, "");
  return ({ searchName, national }) =>
    (search !== "" && searchName.includes(search)) || threeDigits(national).includes(digits);
}

/**
 * `had - story` is what the settings add, which relies on story entries not being locked. When
 * nothing is locked the line says so without a number.
 */
export function summary(listed: readonly Entry[]): string {
  const count = (matches: (entry: Entry) => unknown) => listed.filter(matches).length;
  const [later, packs] = [count(ofKind("generation")), count(ofKind("pack"))];
  const story = count(({ status }) => status.story);
  const had = count(({ status }) => !status.locked);
  const sources = [
    `${count(({ pack }) => !pack)} on your disc`,
    ...(later ? [`${later} from later generations`] : []),
    ...(packs ? [`${packs} from your Pokémon packs`] : []),
  ];
  // The last source is taken off so that "and" can stand before it: three read "a, b and c", and
  // one stands alone. The disc's count is there even at 0, so there is a last one.
  const last = sources.pop();
  const joined = sources.length ? `${sources.join(", ")} and ${last}` : last;
  const line = `${listed.length} Pokémon: ${joined}. ${story} can be had in the story.`;
  if (had === listed.length) return had > story ? `${line} Your settings give you every other one.` : line;
  return had > story
    ? `${line} Your settings give you ${had - story} more; the rest are locked away.`
    : `${line} The rest are locked away.`;
}
