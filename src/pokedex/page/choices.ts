/** What the stage's menus offer of a Pokémon. */
import type { ModelData, MotionKind } from "../../formats/models/model-data.ts";
import type { Look } from "../entries.ts";
import type { Entry } from "./catalogue.ts";

export type LookChoice = Look & { shiny: Look | undefined };

const shinyLabel = ({ label }: Look): string => (label === "Normal" ? "Shiny" : `Shiny ${label}`);

/** A look that is another's shiny one is reached by the Shiny switch alone. */
export function lookChoices(looks: readonly Look[]): LookChoice[] {
  // Holds the label that each look's shiny one would have. A shiny look without its plain one is
  // not in it, and so stays in the menu instead of being out of reach.
  const shinyLabels = new Set(looks.map(shinyLabel));
  return looks
    .filter(({ label }) => !shinyLabels.has(label))
    .map((look) => ({ ...look, shiny: looks.find(({ label }) => label === shinyLabel(look)) }));
}

/** The entry as a look that changes what the Pokémon is shows it. */
export function seenIn(entry: Entry, look: Look | undefined): Entry {
  // Only a look with a note changes the facts; for others the very same entry comes back.
  if (!look?.note) return entry;
  const { types, stats, abilities, height, weight } = look.info ?? {};
  return {
    ...entry,
    types: types ?? entry.types,
    stats: stats ?? entry.stats,
    abilities: abilities ?? entry.abilities,
    hiddenAbility: abilities ? undefined : entry.hiddenAbility,
    height: height ?? entry.height,
    weight: weight ?? entry.weight,
    status: { kind: "form", label: look.title ?? look.label, note: look.note, locked: false },
  };
}

const MOTION_LABEL: Record<MotionKind, string> = {
  idle: "Idle",
  physical: "Physical move",
  special: "Special move",
  hit: "Hit",
  faint: "Faint",
  extra: "Extra",
};
/**
 * In frames. Shorter animations are not offered when the model names no motions.
 */
const SHORTEST_MOTION = 20;

export type Motion = { index: number; label: string; blinks: boolean };

export function motionsOf({ motions, animations }: Pick<ModelData, "motions" | "animations">): Motion[] {
  if (!motions.length) {
    // `index` is taken before the short ones drop out, so it still points into `animations`, while
    // the label counts only those offered.
    return animations
      .flatMap((frames, index) => (frames >= SHORTEST_MOTION ? [index] : []))
      .map((index, at) => ({ index, label: `Motion ${at + 1}`, blinks: at === 0 }));
  }
  return motions.map((motion) => {
    // A number is added only if the kind occurs more than once. `indexOf` goes by identity, so
    // each motion finds its own place.
    const alike = motions.filter(({ kind }) => kind === motion.kind);
    const count = alike.length > 1 ? ` ${alike.indexOf(motion) + 1}` : "";
    return { index: motion.index, label: MOTION_LABEL[motion.kind] + count, blinks: motion.kind === "idle" };
  });
}
