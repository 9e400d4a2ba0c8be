/**
 * The battle mechanics: each one change that a later generation made to how a battle plays. Each
 * generation's rules bring a preset of them, and settings and rooms keep only what differs from it.
 */
import { recordOf } from "./values.ts";

/**
 * Two fields decide when a mechanic is on, and they are independent: `generation` says which
 * presets include it, and `engine` bars it under rules below 4 even if the player asks for it. A
 * player may thus turn on something newer than the rules, such as `zMoves` under rules 6, and an
 * entry without `engine`, such as `gen7Stats`, even under rules 3.
 */
type Mechanic = {
  /**
   * Also the key under which a player's change is kept, and the string other modules look for
   * (`gen6Stats` and `hiddenAbilities` when species rows are changed). After a rename, a change
   * kept under the old id is silently ignored by `choose`, so the preset applies again.
   */
  id: string;
  /** Its bit in the feature word the game reads; absent for what the launcher itself writes into the tables. */
  bit?: number;
  /** The generation that brought the change. */
  generation: number;
  /** Only the later battle engine plays it, which needs rules of generation 4 or later. */
  engine?: true;
  /**
   * Neither this nor the note affects a choice: presets go by `generation`, `choose` also by `id`
   * and `engine`, and the feature word by `bit`.
   */
  name: string;
  note: string;
};

/**
 * Keyed by mechanic id: true turns one on over the preset, false turns one off, and an id that is
 * absent follows the preset. Under rules 6, `{ sleep: false, zMoves: true }` means the preset
 * without the shorter sleep and with Z-Moves.
 */
export type MechanicChanges = Record<string, boolean>;

/**
 * The order here is the order in which `preset`, `choose` and `changesFrom` give their results,
 * whatever order the input had. Bits don't follow from position: an entry may be moved, but its
 * bit must stay what the game's code tests for it, and a new entry needs an id and a bit that no
 * other has. Two entries sharing a bit couldn't be told apart in the feature word.
 */
export const MECHANICS: readonly Mechanic[] = [
  {
    id: "physicalSpecialSplit",
    bit: 0,
    generation: 4,
    name: "Physical/special split",
    note: "Each move is physical or special by itself, not by its type.",
  },
  {
    id: "sandstormRockSpecialDefense",
    bit: 1,
    generation: 4,
    name: "Sandstorm boosts Rock types",
    note: "A sandstorm raises Rock types' Sp. Def by half.",
  },
  {
    id: "gen6Types",
    generation: 6,
    name: "Gen 6 types",
    note: "The Fairy type and generation 6's type chart, the Pokémon and moves it made Fairy types, and the Fairy moves.",
  },
  {
    id: "gen6Stats",
    generation: 6,
    name: "Gen 6 base stats",
    note: "Generation 6's higher base stats for Pikachu, Butterfree, Beedrill, Clefable and the others it changed.",
  },
  {
    id: "criticalHits",
    bit: 2,
    generation: 6,
    engine: true,
    name: "Gen 6 critical hits",
    note: "A critical hit does 1.5 times the damage, not twice, and a raised critical-hit ratio rises faster.",
  },
  {
    id: "sleep",
    bit: 3,
    generation: 5,
    engine: true,
    name: "Shorter sleep",
    note: "Sleep lasts 1 to 3 turns, not 1 to 4.",
  },
  {
    id: "electricParalysis",
    bit: 4,
    generation: 6,
    engine: true,
    name: "Electric types can't be paralyzed",
    note: "Electric-type Pokémon can't be paralyzed.",
  },
  {
    id: "powder",
    bit: 5,
    generation: 6,
    engine: true,
    name: "Powder immunity",
    note: "Grass types aren't affected by powder and spore moves: Spore, Sleep Powder, Stun Spore, Poison Powder and Cotton Spore.",
  },
  {
    id: "ghostTrapping",
    bit: 6,
    generation: 6,
    engine: true,
    name: "Ghost types escape traps",
    note: "Ghost-type Pokémon can always switch out: Mean Look, Block, Shadow Tag, Arena Trap and binding moves don't hold them.",
  },
  {
    id: "weatherTurns",
    bit: 7,
    generation: 6,
    engine: true,
    name: "Weather abilities last 5 turns",
    note: "Drizzle, Drought, Sand Stream and Snow Warning's weather lasts 5 turns (8 with its rock), not until it's replaced.",
  },
  {
    id: "protect",
    bit: 8,
    generation: 6,
    engine: true,
    name: "Gen 6 Protect",
    note: "Each Protect, Detect or Endure in a row is a third as likely to work, not half.",
  },
  {
    id: "multiHit",
    bit: 9,
    generation: 5,
    engine: true,
    name: "Gen 5 multi-hit moves",
    note: "Moves that hit 2 to 5 times hit 2 or 3 times more often (35% each) and 4 or 5 times less (15% each).",
  },
  {
    id: "damage",
    bit: 10,
    generation: 5,
    engine: true,
    name: "Gen 5 damage",
    note: "Damage is worked out as generations 5 and 6 do it: its boosts in 4096ths, in their order, rounded as they round.",
  },
  {
    id: "soundSubstitute",
    bit: 11,
    generation: 6,
    engine: true,
    name: "Sound moves pass substitutes",
    note: "Sound moves such as Hyper Voice hit through a substitute.",
  },
  {
    id: "moves",
    bit: 12,
    generation: 6,
    engine: true,
    name: "Gen 6 move effects",
    note: "X and Y battle rules bring every move of generations 5 and 6, from Hone Claws to Hyperspace Fury. With this on, old moves work as they do there too: Knock Off does half again to a Pokémon holding an item, Hidden Power is always 60, Toxic never misses when a Poison type uses it, Defog clears hazards from both sides, Wring Out and Crush Grip go by the HP as generation 5 works it, Disable, Encore and Taunt last generation 6's turns, and binding moves last 4 or 5 turns (7 with Grip Claw) and hurt an eighth.",
  },
  {
    id: "abilities",
    bit: 13,
    generation: 6,
    engine: true,
    name: "Gen 6 abilities",
    note: "X and Y battle rules bring every ability of generations 5 and 6, from Pickpocket to Delta Stream. With this on, old abilities work as they do there too: Sturdy survives a hit from full HP with 1 HP left, Lightning Rod and Storm Drain take their type's moves and raise Sp. Atk, Effect Spore doesn't affect Grass types, Keen Eye ignores the target's raised evasion, Frisk shows every foe's item, Oblivious stops Taunt, and Stench may make the target flinch.",
  },
  {
    id: "items",
    bit: 14,
    generation: 6,
    engine: true,
    name: "Gen 6 items",
    note: "The held items of generations 5 and 6 can be held, in the team builder and online: Assault Vest, Eviolite, Rocky Helmet, Weakness Policy, Air Balloon, Red Card, Eject Button, Safety Goggles, the Roseli, Kee and Maranga Berries and the rest. Mental Herb also cures Taunt, Encore, Torment and Disable.",
  },
  {
    id: "hiddenAbilities",
    bit: 15,
    generation: 5,
    engine: true,
    name: "Hidden abilities",
    note: "A Pokémon can have its hidden ability, where it's one the game has (Ninetales' Drought), in the team builder and online.",
  },
  {
    id: "megaEvolution",
    bit: 16,
    generation: 6,
    engine: true,
    name: "Mega Evolution",
    note: "A Pokémon holding its Mega Stone can Mega Evolve once a battle, as it uses a move: in the move window, press Up to the MEGA EVOLUTION tab beside its name and A to switch it on (or press R). Groudon holding the Red Orb and Kyogre holding the Blue Orb undergo Primal Reversion as they come out, and Rayquaza knowing Dragon Ascent Mega Evolves too. The Mega Stones and orbs can be held in the team builder and online.",
  },
  {
    id: "zMoves",
    bit: 17,
    generation: 7,
    engine: true,
    name: "Z-Moves",
    note: "Generation 7's Z-Moves: a Pokémon holding a Z-Crystal can turn a move of its type into a Z-Move once a battle (in the move window, press Up to the Z-MOVE tab beside its name and A, or press R), a status move gaining its Z-Power. Pikachu, Eevee, Snorlax and Mew have their own: Catastropika, Extreme Evoboost, Pulverizing Pancake and Genesis Supernova. On under Sun and Moon battle rules.",
  },
  {
    id: "gen7Stats",
    generation: 7,
    name: "Gen 7 base stats",
    note: "Generation 7's base stats and abilities for the Pokémon it changed: Arbok, Dugtrio, Noctowl, Corsola and the others it raised, Gengar without Levitate, Pelipper's Drizzle, Torkoal's Drought.",
  },
  {
    id: "burn",
    bit: 18,
    generation: 7,
    engine: true,
    name: "Gen 7 burn",
    note: "A burn hurts a sixteenth of the Pokémon's HP each turn, not an eighth.",
  },
  {
    id: "paralysis",
    bit: 19,
    generation: 7,
    engine: true,
    name: "Gen 7 paralysis",
    note: "Paralysis halves the Pokémon's Speed, not quarters it.",
  },
  {
    id: "confusion",
    bit: 20,
    generation: 7,
    engine: true,
    name: "Gen 7 confusion",
    note: "A confused Pokémon hurts itself a third of the time, not half.",
  },
  {
    id: "gen7Moves",
    bit: 21,
    generation: 7,
    engine: true,
    name: "Gen 7 move effects",
    note: "Sun and Moon battle rules bring every move of generation 7, from Shore Up to Photon Geyser. With this on, old moves work as they do there too: Leech Life is 80 power, Sucker Punch 70, Thunder Wave and Dark Void miss more, Fell Stinger raises Attack by three, Parting Shot fails against a Pokémon that can't lose stats, and the moves that call others can't call the new ones that shouldn't be called.",
  },
  {
    id: "gen7Abilities",
    bit: 22,
    generation: 7,
    engine: true,
    name: "Gen 7 abilities",
    note: "Sun and Moon battle rules bring every ability of generation 7, from Stamina to Neuroforce. With this on, old abilities work as they do there too: Prankster's raised moves fail against Dark types, Gale Wings works only at full HP, Aerilate, Pixilate and Refrigerate boost by 1.2 times, Parental Bond's second hit does a quarter, and Stance Change, Weak Armor and Magic Guard work as generation 7 has them.",
  },
  {
    id: "gen7Items",
    bit: 23,
    generation: 7,
    engine: true,
    name: "Gen 7 items",
    note: "The held items of generation 7 can be held, in the team builder and online: the Terrain Seeds, Terrain Extender, Protective Pads, Adrenaline Orb and Silvally's Memories. Figy, Wiki, Mago, Aguav and Iapapa Berries restore half the HP at a quarter, and Soul Dew boosts Latias and Latios' Psychic and Dragon moves.",
  },
  {
    id: "megaSpeed",
    bit: 24,
    generation: 7,
    engine: true,
    name: "Mega Evolution speed at once",
    note: "A Pokémon that Mega Evolves moves at its new Speed in the same turn, as in generation 7.",
  },
];

/**
 * Built once, when the module loads. With a repeated id the last entry would win here, while the
 * list itself would still hold both.
 */
const byId = new Map(MECHANICS.map((mechanic) => [mechanic.id, mechanic]));

/**
 * Undefined for an id that isn't in the list, so callers can pass ids from outside and must handle
 * the miss.
 */
export const get = (id: string): Mechanic | undefined => byId.get(id);

/**
 * Takes any value, so settings that haven't been checked can be asked directly: whatever isn't an
 * array has no mechanics. The id is compared exactly and isn't looked up in the list.
 */
export const has = (chosen: unknown, id: string): boolean => Array.isArray(chosen) && chosen.includes(id);

/**
 * Every list of ids made through this is in the order of `MECHANICS`, without repeats or unknown
 * ids, because it filters that list and not the caller's.
 */
const idsWhere = (keep: (mechanic: Mechanic) => boolean): string[] =>
  MECHANICS.filter(keep).map((mechanic) => mechanic.id);

/** The mechanics that a generation's rules bring. */
export const preset = (generation: number): string[] =>
  generation < 4 ? [] : idsWhere((mechanic) => mechanic.generation <= generation);

/** The mechanics on under a generation's rules with the player's changes on top. */
export function choose(generation: number, changes?: unknown): string[] {
  // A set, so that turning on what the preset already has, or turning off what it lacks, does
  // nothing.
  const chosen = new Set(preset(generation));
  // The changes may come from saved or received data, hence the unknown type; ids aren't checked
  // in the loop, as the last step drops those the list lacks.
  for (const [id, on] of Object.entries(recordOf(changes))) {
    // Strictly the two booleans: a value such as 1 or "false" leaves the preset's choice standing,
    // and isn't read as on or off by its truthiness.
    if (on === true) chosen.add(id);
    else if (on === false) chosen.delete(id);
  }
  // The engine rule comes last so that it also overrules the player's changes. With rules 3 and
  // both `criticalHits` and `gen6Types` set to true, the result is just `["gen6Types"]`; the same
  // changes under rules 4 keep both, beside the two mechanics of that preset.
  return idsWhere((mechanic) => chosen.has(mechanic.id) && !(mechanic.engine && generation < 4));
}

/** What turns the preset of a generation's rules into these mechanics. */
export function changesFrom(generation: number, chosen: readonly string[]): MechanicChanges {
  // The preset must be that of the rules the changes will be applied to: the same mechanics give
  // different changes under other rules. `zMoves` among them is a change under rules 6 and none
  // under rules 7.
  const own = new Set(preset(generation));
  const wanted = new Set(chosen);
  // Keeps an id that is in exactly one of the two sets. Ids the list doesn't know are lost here,
  // since it is the list that gets filtered.
  const changed = MECHANICS.filter(({ id }) => own.has(id) !== wanted.has(id));
  // An id that differs from the preset is either wanted and missing there, giving true, or there
  // and unwanted, giving false. Passing the result to `choose` with the same generation gives the
  // same mechanics back in list order, provided that under rules below 4 none of them needs the
  // engine. When nothing differs the object is empty.
  return Object.fromEntries(changed.map(({ id }) => [id, wanted.has(id)]));
}

/** The feature word the game's battle code tests. */
export function features(chosen: readonly string[]): number {
  // Compared with undefined and not tested for truth, because bit 0 belongs to
  // `physicalSpecialSplit` and would be lost. Unknown ids and mechanics without a bit drop out
  // together.
  const bits = chosen.map((id) => byId.get(id)?.bit).filter((bit) => bit !== undefined);
  // Combining with OR makes order and repeats harmless: bits 0 and 1 give 1 | 2 = 3, and no
  // mechanics give 0. JavaScript shifts work on signed 32-bit numbers, so the final `>>> 0` would
  // keep the word positive if bit 31 were used. Bits have to stay within 0 to 31, as a shift by 32
  // wraps round to bit 0.
  return bits.reduce((word, bit) => word | (1 << bit), 0) >>> 0;
}
