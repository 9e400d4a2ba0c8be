/*
 * Builds the import page's keys and sentences from plain values, keeping no state. The results of
 * a bring become status lines in a fixed order: arrivals together in one line, then a line for
 * each refusal, then a count of those without a result.
 */
import type { PokemonPlace } from "../../../saves/pokemon/identity.ts";
import { ALREADY, type FileView, type ImportResult, type PlaceView } from "../import-view.ts";

export const placeKey = ({ area, box, slot }: PokemonPlace): string => `${area}:${box}:${slot}`;

export const saveOf = ({ trainer, gameName }: FileView, your: "Your" | "your"): string =>
  `${trainer ? `${trainer}'s` : your} ${gameName} save`;

/**
 * ALREADY leads the list, ahead of the other problems.
 */
export const reasonsOf = ({ already, problems }: PlaceView): string[] =>
  already ? [ALREADY, ...problems] : problems;

export const KICKERS = {
  gba: "IMPORT FROM A GBA SAVE",
  ds: "IMPORT FROM A DS SAVE",
  bw: "IMPORT FROM A DS SAVE",
  "3ds": "IMPORT FROM A 3DS SAVE",
};

export function copyNote(from: string, into: string, isLive: boolean): string {
  const how = isLive
    ? `${into} is running, so it takes each one itself and saves.`
    : `Your ${into} save is backed up first.`;
  return `A copy comes over: it stays in your ${from} save too, and that file isn't changed. ${how}`;
}

export type StatusLine = { text: string; failed?: boolean };

/** What came of bringing `sent` Pokémon into a game's save. */
export function outcome(
  results: ImportResult[],
  sent: number,
  into: string,
  nameOf: (result: ImportResult) => string,
): StatusLine[] {
  const lines: StatusLine[] = [];
  const came = results.filter((result) => result.ok);
  if (came.length) {
    const who = came.length === 1 ? `${nameOf(came[0]!)} is` : `${came.length} Pokémon are`;
    // Boxes count from 0 in the results and from 1 for the player, so box 2 reads "box 3".
    const places = came.map(
      (one) => `${nameOf(one)} in ${one.area === "box" ? `box ${(one.box ?? 0) + 1}` : "your party"}`,
    );
    lines.push({ text: `${who} in your ${into} save: ${places.join(", ")}.` });
  }
  for (const result of results) {
    if (!result.ok) lines.push({ text: `${nameOf(result)} didn't come: ${result.message}`, failed: true });
  }
  // A bring that stops early leaves fewer results than were sent: 3 sent with 2 results is 1
  // untried. With a result for each one sent, no line is added.
  const untried = sent - results.length;
  if (untried > 0)
    lines.push({ text: `${untried} more ${untried === 1 ? "wasn't" : "weren't"} tried.`, failed: true });
  return lines;
}
