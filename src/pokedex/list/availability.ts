/** Whether the player can have a Pokémon: by the story, by evolving what the story gives, or by their settings. */
import { generationOf } from "../../generations/numbering.ts";
import { evolveNote } from "../disc/classify.ts";
import { type DiscEntry, evolutionKey, type PackEntry, type Status } from "../entries.ts";

/**
 * What the settings alone can do, for Pokémon that the story doesn't give. A null `randomizer`
 * means that it gives none.
 */
export type SettingsWays = {
  starters: boolean;
  /** XD begins with one. */
  oneStarter?: boolean;
  /** Bit g − 1 of `generations` stands for generation g. */
  randomizer: { generations: number; packs: boolean; noLegendaries: boolean } | null;
};

const STORY: readonly Status["kind"][] = ["shadow", "gift", "wild", "evolve"];
/**
 * Higher National numbers are never given to `generationOf`; `waysOf` treats them as being in no
 * generation.
 */
const LAST_NUMBER = 809;
const RANDOMIZER = "Your randomizer can give it as a starter, a Shadow Pokémon or a gift";
const NO_LEGENDARIES = ", unless it's a legendary one (No legendaries is on)";
const STARTERS = "With Choose starters on, it can be one of your starters when you begin a new game.";
const STARTER = "With Choose starter on, it can be your starter when you begin a new game.";
const NO_WAY = "Nothing in the story gives it with your settings.";

export const withSentence = (note: string | undefined, sentence: string): string =>
  note ? `${note} ${sentence}` : sentence;

/**
 * One sentence for each way the settings open, so an empty list means that there is none.
 */
function waysOf(
  { national, status }: DiscEntry | PackEntry,
  { starters, oneStarter, randomizer }: SettingsWays,
): string[] {
  const ways: string[] = [];
  if (randomizer) {
    const generation = national > LAST_NUMBER ? 0 : generationOf(national);
    // With `generations` 6, bits 1 and 2 are set: a Pokémon of generation 3 tests 1 << 2 = 4 and
    // is in the run, one of generation 1 tests 1 and isn't.
    const inRun = generation > 0 && (randomizer.generations & (1 << (generation - 1))) !== 0;
    if (status.kind === "pack" ? randomizer.packs : inRun) {
      ways.push(`${RANDOMIZER}${randomizer.noLegendaries ? NO_LEGENDARIES : ""}.`);
    }
  }
  if (starters) ways.push(oneStarter ? STARTER : STARTERS);
  return ways;
}

export function availability(
  discEntries: readonly DiscEntry[],
  packEntries: readonly PackEntry[],
  ways: SettingsWays,
): { species: DiscEntry[]; packs: PackEntry[] } {
  // The status is copied because its note and lock are written below, which must not reach the
  // caller's entries. A `story` already in it wins over the one worked out from its kind.
  const own = <Entry extends DiscEntry | PackEntry>(entry: Entry): Entry => ({
    ...entry,
    status: { story: STORY.includes(entry.status.kind), ...entry.status },
  });
  const [species, packs] = [discEntries.map(own), packEntries.map(own)];
  const all = [...species, ...packs];
  const byKey = new Map(all.map((entry) => ["key" in entry ? entry.key : String(entry.national), entry]));

  // A Set's loop also visits what is added while it runs, so a whole family follows from its first
  // member. Targets already in it are skipped, which also ends any circle.
  const story = new Set(all.filter(({ status }) => status.story));
  for (const { name, evolutions, evolutionWays } of story) {
    for (const [at, into] of evolutions.entries()) {
      const target = byKey.get(evolutionKey(into));
      if (!target || story.has(target) || evolutionWays[at]?.blocked) continue;
      story.add(target);
      const { note } = target.status;
      const told = note.includes(evolveNote(name)) ? note : withSentence(note, evolveNote(name));
      target.status = { ...target.status, story: true, locked: false, note: told };
    }
  }

  for (const entry of all.filter((one) => !story.has(one))) {
    const sentences = waysOf(entry, ways);
    // Decided before NO_WAY joins the sentences, or a pack's Pokémon that nothing gives would
    // count as unlocked.
    entry.status.locked = !sentences.length;
    if (!sentences.length && "key" in entry) sentences.push(NO_WAY);
    entry.status.note = sentences.reduce(withSentence, entry.status.note);
  }
  return { species, packs };
}
