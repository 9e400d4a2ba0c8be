/*
 * Turns the state of the GBA sockets, and the facts of a save, into the words that the player
 * reads. `standing` tries its cases from nothing chosen to ready, and the first that fits gives
 * the sentence.
 */
import type { FoundSave } from "../found-saves.ts";
import type { GbaStatus } from "../gba-link.ts";

export const saveName = ({
  trainer,
  gameName,
  party,
  playTime,
}: Omit<FoundSave, "path" | "problem">): string =>
  `${trainer || "Trainer"}'s ${gameName}: ${party} Pokémon, ${playTime} played`;

export const TONES = ["good", "warning", "error"] as const;
/**
 * Without a tone the tab takes every tone's class off the sentence.
 */
type Standing = { sentence: string; tone?: (typeof TONES)[number] };

export function standing({ sockets }: GbaStatus): Standing {
  const chosen = Object.values(sockets);
  if (!chosen.length) {
    return { sentence: "Choose your save to link a GBA. Until then the game sees no GBA, as with no cable." };
  }
  // A socket drops out for an error in its save or in its Game Pak. One usable socket is enough
  // for the sentence to pass over the others.
  const usable = chosen.filter(({ save, rom }) => !("error" in save || (rom && "error" in rom)));
  if (!usable.length) return { sentence: "This save can't be used: choose another.", tone: "error" };
  const wrongPak = usable.map(({ rom }) => rom && "problem" in rom && rom.problem).find(Boolean);
  if (wrongPak) return { sentence: `Not the right Game Pak. ${wrongPak}`, tone: "warning" };
  // Empty problems count as none.
  const problem = usable.map(({ save }) => "problem" in save && save.problem).find(Boolean);
  if (problem)
    return { sentence: `The game will see your GBA, but won't link yet. ${problem}`, tone: "warning" };
  const how = usable.some(({ rom }) => rom)
    ? "it starts with your Game Pak and save"
    : "it links with your save";
  return { sentence: `Ready: when the game asks for a Game Boy Advance, ${how}.`, tone: "good" };
}
