/*
 * Tells for each species how the player can get it, as a kind, a label, a note and whether it is
 * locked. The evolutions are walked once, when the lookup is made; each call then tests the disc's
 * sources in a fixed order and takes the first that fits.
 */
import type { DiscKind, Status } from "../entries.ts";
import type { Sources } from "./sources.ts";

type Species = { id: number; name: string; evolutions: readonly { into: number }[] };

const LABELS: Record<DiscKind, string> = {
  shadow: "Shadow",
  gift: "Gift",
  wild: "Poké Spot",
  evolve: "Evolution",
  battle: "Battle only",
  hidden: "Hidden on disc",
};
const SHADOW_NOTE = "A Shadow Pokémon: snag it from a trainer in the story.";
const HIDDEN_NOTE = "Its model and data are on the disc, but nothing in the game uses it.";
const GBA_NOTE = "It could only arrive by trade from a Game Boy Advance game.";
/** XD's Bonsly and Munchlax come after it. */
const LAST_ON_GBA = 412;

export const evolveNote = (name: string): string => `Evolve ${name} to get it.`;

/** The name of what each Pokémon that is only reached by evolving comes from. */
function evolvedFrom(species: readonly Species[], { shadow, gifts, spots }: Sources): Map<number, string> {
  const byId = new Map(species.map((one) => [one.id, one]));
  const from = new Map<number, string>();
  // A set's walk also meets what is added on the way.
  const had = new Set([...shadow, ...gifts.keys(), ...spots.keys()]);
  // If 1 can be had and evolves into 2, and 2 into 3, the walk adds 2 and then 3, and 3 is noted
  // as coming from 2. The check on what is already had ends loops and keeps the first source
  // found.
  for (const id of had) {
    const source = byId.get(id);
    if (!source) continue;
    for (const { into } of source.evolutions) {
      if (had.has(into)) continue;
      had.add(into);
      from.set(into, source.name);
    }
  }
  return from;
}

/** A lookup of how each species can be had. */
export function classify(species: readonly Species[], sources: Sources): (id: number) => Status {
  const from = evolvedFrom(species, sources);
  function kindOf(id: number): [DiscKind, string] {
    // The order decides when several fit: a Shadow Pokémon that is also a gift is shown as Shadow.
    const [gift, spot, source] = [sources.gifts.get(id), sources.spots.get(id), from.get(id)];
    if (sources.shadow.has(id)) return ["shadow", SHADOW_NOTE];
    if (gift) return ["gift", gift];
    if (spot) return ["wild", `Found at the ${spot}, with Poké Snack laid out.`];
    if (source) return ["evolve", evolveNote(source)];
    if (sources.seen.has(id)) return ["battle", sources.battleNote];
    // Number 412 still gets the trade note, 413 doesn't.
    return ["hidden", id > LAST_ON_GBA ? HIDDEN_NOTE : `${HIDDEN_NOTE} ${GBA_NOTE}`];
  }
  return (id) => {
    const [kind, note] = kindOf(id);
    const locked = kind === "battle" || kind === "hidden";
    // A note from the sources replaces only the text; kind and lock stay.
    return { kind, label: LABELS[kind], locked, note: sources.notes.get(id) ?? note };
  };
}
