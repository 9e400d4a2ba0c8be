/** Where each game hands out its Pokémon, by species number. */
import { u8, u16, u32 } from "../../formats/bytes.ts";
import {
  DDPK_ROW,
  DDPK_STORY_ROW,
  DECK_ARCHIVE,
  type DeckSection,
  DPKM_ROW,
  deckSections,
  PLAYED_DECKS,
  SHADOW_DECK,
  STORY_DECK,
} from "../../formats/disc/decks.ts";
import type { Disc } from "../../formats/disc/disc.ts";
import { entries } from "../../formats/disc/fsys.ts";

/** The order within `shadow`, `gifts` and `spots` decides which Pokémon an evolution is said to come from. */
export type Sources = {
  /** What trainers bring. */
  seen: ReadonlySet<number>;
  /**
   * A set keeps the order in which species were added: that of the trainers' teams in Colosseum,
   * and of the shadow deck's rows in XD.
   */
  shadow: ReadonlySet<number>;
  /** With their notes. */
  gifts: ReadonlyMap<number, string>;
  /** With their Poké Spots' names. */
  spots: ReadonlyMap<number, string>;
  /** Notes that stand in for any other. */
  notes: ReadonlyMap<number, string>;
  /**
   * For a species that trainers use and nothing gives, unless `notes` has words of its own for it.
   */
  battleNote: string;
};

const PARTNER = "Your partner from the very start of the game.";
const TRADED = "Traded to you in the story.";
const JOHTO_STARTER = "A reward from Mt. Battle: one of Chikorita, Cyndaquil and Totodile.";

/**
 * Keys are species numbers, like those read from the teams, and not National ones. The two agree
 * up to 251 and differ after it, as for 353.
 */
const GIFTS = new Map([
  [196, PARTNER],
  [197, PARTNER],
  [250, "A reward from Mt. Battle."],
  [353, "A gift from Duking in the story."],
]);
/**
 * These go into `notes` and not into `gifts`, so they explain a species without making it count as
 * one that the game gives.
 */
const BONUS_DISC_GIFTS = new Map([
  [25, "Trainers use it. The only way to get one here is a gift held for the Japanese bonus disc."],
  [
    251,
    "Its model and data are on the disc. The only way to get one here is a gift held for the Japanese bonus disc, or a trade from a Game Boy Advance game.",
  ],
]);
const XD_GIFTS = new Map([
  [133, PARTNER],
  [152, JOHTO_STARTER],
  [155, JOHTO_STARTER],
  [158, JOHTO_STARTER],
  [213, TRADED],
  [239, "Traded to you in the story, for a Togepi or Togetic."],
  [246, TRADED],
  [356, TRADED],
]);

/**
 * `team` holds the row in TRAINER_POKEMON where the trainer's team begins, not an offset in bytes.
 */
const TRAINERS = { offset: 0x91684, count: 820, size: 0x34, team: 0x04 };
const TRAINER_POKEMON = { offset: 0x9e5dc, count: 5510, size: 0x50, shadow: 0x03, species: 0x0a };
const TEAM_SIZE = 6;

const SPOTS = [
  { place: "Rock Poké Spot", offset: 0x12fc, count: 0xa62f8 },
  { place: "Oasis Poké Spot", offset: 0x1320, count: 0xa6304 },
  { place: "Cave Poké Spot", offset: 0x1344, count: 0xa6310 },
];
/**
 * `most` bounds the loop when the count on the disc is absurd.
 */
const SPOT_ROW = { size: 12, species: 2, most: 16 };

function readTeams(data: Uint8Array): Pick<Sources, "seen" | "shadow"> {
  const seen = new Set<number>();
  const shadow = new Set<number>();
  for (let trainer = 0; trainer < TRAINERS.count; trainer++) {
    const first = u16(data, TRAINERS.offset + trainer * TRAINERS.size + TRAINERS.team);
    // Stops at the table's end: a team that begins at row 5508 gives rows 5508 and 5509, and one
    // that begins past the end gives none.
    for (let row = first; row < Math.min(first + TEAM_SIZE, TRAINER_POKEMON.count); row++) {
      const at = TRAINER_POKEMON.offset + row * TRAINER_POKEMON.size;
      const species = u16(data, at + TRAINER_POKEMON.species);
      if (species) seen.add(species);
      // A shadow Pokémon is in `seen` as well. Species 0 is an empty place and goes into neither
      // set.
      if (species && u8(data, at + TRAINER_POKEMON.shadow)) shadow.add(species);
    }
  }
  return { seen, shadow };
}

/** One u16 field of each row that the section really holds. */
function column(section: DeckSection | undefined, size: number, field: number): number[] {
  if (!section) return [];
  // The count in the section may promise more than its bytes hold. If it says 4 but there are 80
  // bytes of rows of 24, three are read.
  const length = Math.min(section.count, Math.floor(section.rows.length / size));
  return Array.from({ length }, (_, row) => u16(section.rows, row * size + field));
}

function readDecks(disc: Disc): Pick<Sources, "seen" | "shadow"> {
  // A disc without the archive gives two empty sets, not an error.
  const decks = disc.files.has(DECK_ARCHIVE) ? entries(disc.file(DECK_ARCHIVE)) : [];
  const section = (name: string, tag: string) => {
    const deck = decks.findLast((entry) => entry.name === name);
    return deck && deckSections(deck.data()).get(tag);
  };
  // Zeros stay in these columns, because the shadow deck points to the story deck by row. Dropping
  // them here would shift each row after them.
  const played = new Map<string, number[]>(
    PLAYED_DECKS.map((name) => [name, column(section(name, "DPKM"), DPKM_ROW, 0)]),
  );
  // The first row is passed over, and a story row of 0 means that there is none. A row past the
  // story deck's end becomes 0 below and is dropped too.
  const storyRows = column(section(SHADOW_DECK, "DDPK"), DDPK_ROW, DDPK_STORY_ROW).slice(1).filter(Boolean);
  return {
    seen: new Set([...played.values()].flat().filter(Boolean)),
    shadow: new Set(storyRows.map((row) => played.get(STORY_DECK)?.[row] ?? 0).filter(Boolean)),
  };
}

function readSpots(data: Uint8Array): Map<number, string> {
  const spots = new Map<number, string>();
  for (const { place, offset, count } of SPOTS) {
    for (let row = 0; row < Math.min(u32(data, count), SPOT_ROW.most); row++) {
      const species = u16(data, offset + row * SPOT_ROW.size + SPOT_ROW.species);
      // The first spot to name a species keeps it, so the order of SPOTS decides which place is
      // shown.
      if (species && !spots.has(species)) spots.set(species, place);
    }
  }
  return spots;
}

export const colosseumSources = (data: Uint8Array): Sources => ({
  ...readTeams(data),
  gifts: GIFTS,
  spots: new Map(),
  notes: BONUS_DISC_GIFTS,
  battleNote: "Trainers use it, but this game has no way to catch one.",
});

/**
 * Unlike Colosseum's, XD's teams come from the deck archive on the disc; `data` serves only for
 * the Poké Spots.
 */
export const xdSources = (disc: Disc, data: Uint8Array): Sources => ({
  ...readDecks(disc),
  gifts: XD_GIFTS,
  spots: readSpots(data),
  notes: new Map(),
  battleNote: "Trainers use it, but XD has no way to catch one.",
});
