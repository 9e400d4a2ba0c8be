/** A Pokémon's evolution family. */
import type { Way } from "../../rules/evolution-ways.ts";
import type { Look } from "../entries.ts";
import { type Entry, isFormRow } from "./catalogue.ts";

export type Branch = { entry: Entry; into: { way: Way | undefined; branch: Branch }[] };
export type Family = { own: Entry; first: Branch; notes: string[] };

export const familyName = (entry: Entry): string => entry.formName ?? entry.name;

function formRowOf(entry: Entry, look: Look | undefined, all: readonly Entry[]): Entry | undefined {
  // A pack's entry and a form row stand for themselves, and a look without a note is no form of
  // its own.
  if (!look?.note || entry.status.kind === "pack" || isFormRow(entry)) return undefined;
  return all.find(
    (row) =>
      isFormRow(row) &&
      row.formOf === entry.national &&
      [row.formLook, `${row.formLook}:shiny`].includes(look.id),
  );
}

/**
 * Climbs from parent to parent. The loop also visits what is added to the set on the way, and
 * adding a known stage changes nothing, so a circle ends: from D, with D and E evolving into each
 * other, it stops at E.
 */
function firstStage(own: Entry, all: readonly Entry[]): Entry {
  const met = new Set([own]);
  let first = own;
  for (const stage of met) {
    first = stage;
    const parent = all.find((other) => other !== stage && other.evolutions.includes(stage.key));
    if (parent) met.add(parent);
  }
  return first;
}

/**
 * `entry` has to be one of the objects in `all`, not a copy such as `seenIn` makes, because stages
 * are compared by identity.
 */
export function familyOf(entry: Entry, look: Look | undefined, all: readonly Entry[]): Family {
  const own = formRowOf(entry, look, all) ?? entry;
  const drawn = new Set<Entry>();
  const notes: { source: Entry; targets: Entry[]; note: string }[] = [];

  // A note begins only with a way from or to the family's own entry. Once begun, it takes in every
  // later target with the same source and text.
  function addNote(source: Entry, target: Entry, note: string): void {
    const started = notes.find((other) => other.source === source && other.note === note);
    if (started) started.targets.push(target);
    else if (source === own || target === own) notes.push({ source, targets: [target], note });
  }

  function branchOf(source: Entry): Branch {
    // Marked before its evolutions are followed, or a circle would recurse without end.
    drawn.add(source);
    const into = source.evolutions.flatMap((key, at) => {
      const target = all.find((other) => other.key === key);
      if (!target || drawn.has(target)) return [];
      // `at` counts skipped keys too, so each way stays with its own evolution.
      const way = source.evolutionWays[at];
      if (way?.note) addNote(source, target, way.note);
      return [{ way, branch: branchOf(target) }];
    });
    return { entry: source, into };
  }

  const first = branchOf(firstStage(own, all));
  const told = notes.map(
    ({ source, targets, note }) =>
      `${familyName(source)} to ${targets.map(familyName).join(" or ")}: ${note}`,
  );
  return { own, first, notes: told };
}

/** What a press on a family's stage shows: a form row is its base in that form's look, where that look is made. */
export function stageTarget(stage: Entry, all: readonly Entry[]): { entry: Entry; look?: string | null } {
  const base =
    isFormRow(stage) &&
    all.find(
      ({ national, status, forms }) =>
        national === stage.formOf && status.kind !== "pack" && forms.some(({ id }) => id === stage.formLook),
    );
  return base ? { entry: base, look: stage.formLook } : { entry: stage };
}
