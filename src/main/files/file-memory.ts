import { statSync } from "node:fs";
import { attempt, stateOf } from "./files.ts";

/**
 * Remembers what was made of each file until its size or time changes. A failure or null isn't remembered: the file may
 * only have been in use.
 */
export function fileMemory<Made>(): (file: string, make: () => Made) => Made {
  const known = new Map<string, { state: string; made: Made }>();
  return (file, make) => {
    const found = attempt(() => statSync(file));
    const before = known.get(file);
    if (found && before?.state === stateOf(found)) return before.made;
    known.delete(file);
    const made = make();
    // The state from before the reading: what changed meanwhile is read again.
    if (found && made !== null) known.set(file, { state: stateOf(found), made });
    return made;
  };
}
