/** The spoiler log, in which the game tells what a run made of each starter, gift and Shadow Pokémon. */
import type { GameId } from "../../settings/games.ts";
import { GENERATIONS, OPTIONS, PACKS, type Run } from "../../settings/randomizer.ts";

/** Added to the row of a pack's Pokémon, which may share its base's National number. */
export const PACK_SPECIES = 0x10000;

const SPOILER_TEXT: Record<GameId, { title: string; starter: string; gift: string }> = {
  colosseum: { title: "Pokémon Colosseum randomizer", starter: "Starters", gift: "Gifts" },
  xd: { title: "Pokémon XD: Gale of Darkness randomizer", starter: "Starter", gift: "Gifts and trades" },
};

const linesOf = (log: string): string[][] =>
  log
    .trim()
    .split("\n")
    .map((line) => line.trim().split(" "));

/** An older game gives the seed alone, which then stands for any run of it. */
export function spoilerMatches(log: string, run: Run | null): boolean {
  // The pattern is tied to the very start and to capital letters, and the log isn't trimmed first.
  // If the options part doesn't fit, both numbers stay undefined and the seed alone decides.
  const [, seed, options, generations] =
    /^seed ([0-9A-F]{8})(?: options (\d+) generations (\d+))?/.exec(log) ?? [];
  if (!run || seed !== run.seed) return false;
  return (
    options === undefined || (Number(options) === run.options && Number(generations) === run.generations)
  );
}

/** What each of the story's Shadow ids became. */
export function parseSpoilerShadows(log: string): Map<number, number> {
  // The third word, what it was before, is skipped: "shadow 1 296 252 snagged" gives 1 → 252.
  const pairs = linesOf(log).flatMap(([kind, id, , now]) =>
    kind === "shadow" ? [[Number(id), Number(now)] as const] : [],
  );
  // Missing or unreadable numbers become NaN and are dropped, as are zeros. If an id is logged
  // twice, the later line wins.
  return new Map(pairs.filter((pair) => pair.every((number) => Number.isInteger(number) && number > 0)));
}

export type SpoilerNames = {
  species: readonly { national: number; name: string }[];
  packs: readonly { packId: number; name: string }[];
};

export function spoilerText(log: string, { species, packs }: SpoilerNames, game: GameId): string {
  const words = SPOILER_TEXT[game];
  const nameOf = (logged: string): string => {
    const number = Number(logged);
    // Below the pack mark it is a National number, shown as "#808" when no name is known. From the
    // mark up, the rest is the pack's id: 65601 is 65536 + 65.
    if (number < PACK_SPECIES)
      return species.find(({ national }) => national === number)?.name ?? `#${number}`;
    return (
      packs.find(({ packId }) => packId === number - PACK_SPECIES)?.name ??
      "a Pokémon of a pack that isn't here now"
    );
  };
  const lines = linesOf(log);
  const section = (title: string, kind: string, hasId: boolean): string[] => {
    const items = lines.flatMap(([first, ...fields]) => {
      // Lines of Shadow Pokémon have an id before the pair, which is cut off here; starters and
      // gifts begin with the pair itself.
      const [was, now, mark] = fields.slice(Number(hasId));
      if (first !== kind || !was || !now) return [];
      // An extra Shadow Pokémon may keep its species, and then "is now" would say nothing.
      const change = kind === "extra" && was === now ? nameOf(now) : `${nameOf(was)} is now ${nameOf(now)}`;
      return `  ${change}${hasId && mark === "snagged" ? " (snagged)" : ""}`;
    });
    // The empty last item puts a blank line between sections, and a section without items leaves
    // out its title too.
    return items.length ? [title, ...items, ""] : [];
  };
  return [
    `${words.title}: seed ${lines[0]?.[1]}`,
    "",
    ...section(words.starter, "starter", false),
    ...section(words.gift, "gift", false),
    ...section("Shadow Pokémon", "shadow", true),
    ...section("Extra Shadow Pokémon", "extra", true),
  ].join("\n");
}

export function runSummary(run: Run | null, game: GameId): string {
  if (!run) return "Normal game";
  // The filter makes a new array, so sorting doesn't reorder the shared OPTIONS. Only the packs
  // option moves, to the end; the others keep their order.
  const options = OPTIONS.filter(({ bit }) => run.options & bit)
    .sort((a, b) => Number(a.bit === PACKS) - Number(b.bit === PACKS))
    .map(({ key, name }) => (key === "randomizerStarters" ? SPOILER_TEXT[game].starter : name));
  const generations = GENERATIONS.filter(({ bit }) => run.generations & bit).map(({ name }) => name);
  // Empty parts are dropped, so a run without options or generations leaves no stray dot.
  return [`Seed ${run.seed}`, options.join(", "), generations.join(", ")].filter(Boolean).join(" · ");
}
