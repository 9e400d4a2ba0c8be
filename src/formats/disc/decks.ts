/** XD's decks: the files of deck_archive.fsys that hold its trainers and their Pokémon. */
import { latin1, u32 } from "../bytes.ts";

export const DECK_ARCHIVE = "deck_archive.fsys";
export const STORY_DECK = "DeckData_Story.bin";
export const SHADOW_DECK = "DeckData_DarkPokemon.bin";
/** The decks whose Pokémon are battled. */
export const PLAYED_DECKS = [
  STORY_DECK,
  "DeckData_Hundred.bin",
  "DeckData_Colosseum.bin",
  "DeckData_Virtual.bin",
  "DeckData_Imasugu.bin",
] as const;

/** A trainer's Pokémon. */
export const DPKM_ROW = 0x20;
/** A Shadow Pokémon, and where it names its row of the story deck's DPKM. */
export const DDPK_ROW = 0x18;
export const DDPK_STORY_ROW = 0x06;

const HEAD = 0x10;

/** `rows` is a view of the deck, from `at` on; `count` is what the section claims. */
export type DeckSection = { at: number; count: number; rows: Uint8Array };

export function deckSections(deck: Uint8Array): Map<string, DeckSection> {
  const sections = new Map<string, DeckSection>();
  for (let at = HEAD; at + HEAD <= deck.length; ) {
    const tag = latin1(deck, at, at + 4);
    const size = u32(deck, at + 4);
    if (!/^D[A-Z]{3}$/.test(tag) || size < HEAD) break;
    sections.set(tag, { at: at + HEAD, count: u32(deck, at + 8), rows: deck.subarray(at + HEAD, at + size) });
    at += size;
  }
  return sections;
}
