import { attempt } from "../main/files/files.ts";
import { partyDisc } from "../port/team-disc.ts";
import { loadBattleData } from "../teams/battle-data/battle-data.ts";

/** By then the page has drawn its first record and all that it asks for at once. */
const IDLE_AFTER_MS = 5000;

let begun = false;

/** Reads what the first visit to the Pokémon page and the team builder would wait for, while nobody does. */
export function readAhead(): void {
  if (begun) return;
  begun = true;
  const read = () => {
    const disc = attempt(partyDisc);
    if (disc) loadBattleData(disc).catch(() => {});
    else begun = false;
  };
  setTimeout(read, IDLE_AFTER_MS).unref();
}
