import { attempt } from "../main/files/files.ts";
import { busy } from "../main/tasks/task-slots.ts";
import { teamDisc } from "../port/team-disc.ts";
import { loadBattleData } from "../teams/battle-data/battle-data.ts";

/** By then the first record is drawn, and who came only to play has pressed Play. */
const QUIET_MS = 3000;

let begun = false;

/** Once, while nobody waits: what the first opening of the Pokémon page would spend most of its time on. */
export function readAhead(): void {
  if (begun) return;
  begun = true;
  const read = () => {
    const disc = busy() ? null : attempt(() => teamDisc());
    // A disc that can't be read is told of to those who ask for it.
    if (disc) loadBattleData(disc).catch(() => {});
  };
  setTimeout(read, QUIET_MS).unref();
}
