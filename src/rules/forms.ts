/** Change form: what the later games' items do to a Pokémon, which the story has no way to get. */
import { dataView } from "../formats/bytes.ts";
import { load } from "../generations/data-files.ts";
import { type GenerationFile, type SpeciesEntry, STAT_KEYS } from "../generations/data-types.ts";
import {
  colosseumMove,
  gameSpecies,
  moveFromColosseum,
  moveToColosseum,
  numberOf,
  speciesFromColosseum,
  speciesToColosseum,
} from "../generations/numbering.ts";
import { HIDDEN_ABILITY, stats } from "./team-sets.ts";

type FormData = Pick<GenerationFile, "species">;

/** The item that changes a form, and the forms' numbers, the base's first. */
export type Changer = { by: string; forms: readonly number[] };

const ROTOM = 479;

/** By the base's National number. */
const CHANGERS: Readonly<Record<number, Changer>> = {
  386: { by: "Meteorite", forms: [386, 10748, 10749, 10750] },
  479: { by: "Rotom Catalog", forms: [479, 10753, 10754, 10755, 10756, 10757] },
  487: { by: "Griseous Orb", forms: [487, 10758] },
  492: { by: "Gracidea", forms: [492, 10759] },
  641: { by: "Reveal Glass", forms: [641, 10761] },
  642: { by: "Reveal Glass", forms: [642, 10762] },
  645: { by: "Reveal Glass", forms: [645, 10763] },
  646: { by: "DNA Splicers", forms: [646, 10764, 10765] },
  720: { by: "Prison Bottle", forms: [720, 10773] },
};

/** Overheat, Hydro Pump, Blizzard, Air Slash and Leaf Storm, by Rotom's form. */
const APPLIANCE_MOVES: Readonly<Record<number, number>> = {
  10753: 315,
  10754: 56,
  10755: 59,
  10756: 403,
  10757: 437,
};
const THUNDER_SHOCK = 84;

/** A form's own move, and its base's move that it takes the place of. */
const OWN_MOVES = [
  { form: 10764, own: 553, base: 549 }, // Freeze Shock for Glaciate
  { form: 10764, own: 559, base: 184 }, // Fusion Bolt for Scary Face
  { form: 10765, own: 554, base: 549 }, // Ice Burn for Glaciate
  { form: 10765, own: 558, base: 184 }, // Fusion Flare for Scary Face
  { form: 10773, own: 621, base: 593 }, // Hyperspace Fury for Hyperspace Hole
];

const SLOTS = [0, 1, 2, 3];
const SLOT_SIZE = 4;
/** The player fills a new move's PP at a Pokémon Center. */
const NEW_MOVE_PP = 5;

type Layout = Record<
  "personality" | "level" | "moves" | "hp" | "stats" | "evs" | "ivs" | "ivSize",
  number
> & { ability?: number };

const LAYOUT: Readonly<Record<string, Layout>> = {
  colosseum: {
    personality: 0x04,
    level: 0x60,
    moves: 0x78,
    hp: 0x8a,
    stats: 0x8c,
    evs: 0x98,
    ivs: 0xa4,
    ivSize: 2,
    ability: 0xcc,
  },
  xd: { personality: 0x28, level: 0x11, moves: 0x80, hp: 0x04, stats: 0x90, evs: 0x9c, ivs: 0xa8, ivSize: 1 },
};

export const changerOf = (number: number, data: FormData = load(6)): Changer | undefined =>
  CHANGERS[data.species[number]?.formOf ?? number];

/** The four slots without one of them; the moves after it move up. */
const without = (moves: readonly number[], slot: number): number[] =>
  slot < 0 ? [...moves] : [...moves.toSpliced(slot, 1), 0];

function rotomMoves(known: readonly number[], old: number | undefined, wanted: number | undefined): number[] {
  const slot = old === undefined ? -1 : known.indexOf(old);
  if (wanted !== undefined && !known.includes(wanted)) {
    // A full list has no empty slot, and -1 is its last.
    return known.with(slot >= 0 ? slot : known.indexOf(0), wanted);
  }
  const moves = without(known, slot);
  return slot < 0 || moves.some(Boolean) ? moves : moves.with(0, THUNDER_SHOCK);
}

/** The four moves after a change of form, in a game's own numbers; 0 is an empty slot. None is known twice. */
export function newMoves(from: number, to: number, known: readonly number[], game = "colosseum"): number[] {
  const inGame = (move: number) => moveFromColosseum(game, colosseumMove(move));
  if (CHANGERS[ROTOM]!.forms.includes(to)) {
    const [old, wanted] = [from, to].map((form) => APPLIANCE_MOVES[form]).map((move) => move && inGame(move));
    return rotomMoves(known, old, wanted);
  }

  const moves = [...known];
  const replace = (old: number, wanted: number) => {
    const slot = moves.indexOf(inGame(old));
    if (slot >= 0) moves[slot] = inGame(wanted);
  };
  for (const { form, own, base } of OWN_MOVES) if (form === from) replace(own, base);
  for (const { form, own, base } of OWN_MOVES) if (form === to) replace(base, own);
  const keeps = (move: number) => moves.some((other, slot) => other === move && known[slot] === move);
  const kept = moves.filter((move, slot) => move === known[slot] || !keeps(move));
  return SLOTS.map((slot) => kept[slot] ?? 0);
}

function writeStats(view: DataView, at: Layout, species: number, entry: SpeciesEntry): void {
  const each = (read: (stat: number) => number) => STAT_KEYS.map((_, stat) => read(stat));
  const training = {
    species,
    nature: view.getUint32(at.personality) % 25,
    ivs: each((stat) => view.getUint8(at.ivs + (stat + 1) * at.ivSize - 1) & 0x1f),
    evs: each((stat) => view.getUint16(at.evs + stat * 2)),
  };
  const worked = stats(
    STAT_KEYS.map((key) => entry.stats[key]),
    training,
    view.getUint8(at.level),
  );
  const [hp, oldMost, most] = [view.getUint16(at.hp), view.getUint16(at.stats), worked[0]!];
  for (const [stat, value] of worked.entries()) view.setUint16(at.stats + stat * 2, value);
  view.setUint16(at.hp, hp && oldMost && Math.min(most, Math.max(1, Math.round((hp * most) / oldMost))));
}

/** A move that stays keeps its PP and PP Ups. Gives the moves that are new. */
function writeMoves(view: DataView, at: number, change: (known: number[]) => number[]): number[] {
  const slots = SLOTS.map((slot) => view.getUint32(at + slot * SLOT_SIZE));
  const known = slots.map((slot) => slot >>> 16);
  const moves = change(known);
  for (const [slot, move] of moves.entries()) {
    view.setUint32(
      at + slot * SLOT_SIZE,
      move && (slots[known.indexOf(move)] ?? (move << 16) | (NEW_MOVE_PP << 8)),
    );
  }
  return moves.filter((move) => move && !known.includes(move));
}

export type FormChange = {
  /** National or form numbers. */
  from: number;
  to: number;
  name: string;
  by: string;
  /** What it learned, in Colosseum's numbers. */
  moves: number[];
};

/** Changes a Pokémon's bytes in place, as the launcher reads them: a form is its own row. */
export function changeForm(
  bytes: Uint8Array,
  game: string,
  to: number,
  data: FormData = load(6),
): FormChange {
  const at = Object.hasOwn(LAYOUT, game) && LAYOUT[game];
  if (!at) throw new Error("That isn't a Pokémon of this game.");
  const view = dataView(bytes);
  const from = numberOf(speciesToColosseum(game, view.getUint16(0)));
  const changer = changerOf(from, data);
  if (!changer?.forms.includes(to) || to === from)
    throw new Error("That Pokémon can't change into that form.");
  const entry = data.species[to];
  if (!entry) throw new Error("The game has no such form.");

  view.setUint16(0, speciesFromColosseum(game, gameSpecies(to)));
  writeStats(view, at, gameSpecies(to), entry);
  const learned = writeMoves(view, at.moves, (known) => newMoves(from, to, known, game));
  if (at.ability !== undefined) {
    const slot = bytes[at.ability];
    if ((slot === 1 && entry.abilities.length < 2) || (slot === HIDDEN_ABILITY && !entry.hidden))
      bytes[at.ability] = 0;
  }
  return {
    from,
    to,
    name: entry.name,
    by: changer.by,
    moves: learned.map((move) => moveToColosseum(game, move)),
  };
}
