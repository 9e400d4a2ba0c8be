import { COLOSSEUM_RULES } from "../generations/numbering.ts";
import { changesFrom, choose, type MechanicChanges } from "./mechanics.ts";
import { GENERATIONS } from "./team-sets.ts";
import { listOf, oneOf, recordOf, wholeWithin } from "./values.ts";

/** What a room's format settles, in the order in which changes to it are listed. */
export type FormatSettings = {
  level: number;
  battle: "single" | "double";
  size: number;
  preview: boolean;
  pool: "any" | "restricted" | "legends" | "ou";
  soulDew: boolean;
  speciesClause: boolean;
  itemClause: boolean;
  sleep: "off" | "stadium" | "smogon";
  freeze: boolean;
  selfKO: boolean;
  lastMon: boolean;
  hideHp: boolean;
  ohko: boolean;
  evasion: boolean;
  smogonBans: boolean;
  legal: boolean;
  /** Seconds for each choice; 0 for no timer. */
  turnTime: number;
  /** Minutes for the whole battle; 0 for no timer. */
  battleTime: number;
};

export type FormatId = "casual" | "quarn" | "hoenn" | "gen3ou";

export type RoomRules = { format: FormatId } & FormatSettings & {
    battleRules: number;
    /** Generation 6's type chart, with the Fairy type. */
    fairy: boolean;
    /** The mechanics turned on or off against the rules' preset; absent when none is. */
    mechanics?: MechanicChanges;
    stage: number;
  };

const CASUAL: FormatSettings = {
  level: 50,
  battle: "single",
  size: 6,
  preview: false,
  pool: "any",
  soulDew: true,
  speciesClause: false,
  itemClause: false,
  sleep: "off",
  freeze: false,
  selfKO: false,
  lastMon: false,
  hideHp: false,
  ohko: false,
  evasion: false,
  smogonBans: false,
  legal: false,
  turnTime: 0,
  battleTime: 0,
};

const STADIUM: FormatSettings = {
  ...CASUAL,
  level: 100,
  size: 3,
  preview: true,
  pool: "restricted",
  soulDew: false,
  speciesClause: true,
  itemClause: true,
  sleep: "stadium",
  freeze: true,
  selfKO: true,
  lastMon: true,
  legal: true,
  turnTime: 60,
  battleTime: 20,
};

export const FORMATS: Readonly<Record<FormatId, { name: string; settings: FormatSettings }>> = {
  casual: { name: "Casual", settings: CASUAL },
  quarn: { name: "Quarn Colosseum", settings: { ...STADIUM, battle: "double", size: 4 } },
  hoenn: { name: "Hoenn Stadium", settings: STADIUM },
  gen3ou: {
    name: "Gen 3 OU",
    settings: {
      ...CASUAL,
      level: 100,
      pool: "ou",
      speciesClause: true,
      sleep: "smogon",
      freeze: true,
      hideHp: true,
      ohko: true,
      evasion: true,
      smogonBans: true,
      legal: true,
      turnTime: 60,
      battleTime: 30,
    },
  },
};

export const FORMAT_IDS: readonly FormatId[] = ["casual", "quarn", "hoenn", "gen3ou"];
const SETTINGS = Object.keys(CASUAL) as (keyof FormatSettings)[];

export const LEVELS = [50, 100];
export const SIZES = { single: [3, 6], double: [4, 6] };
const POOLS = ["any", "restricted", "legends", "ou"] as const;
const SLEEP = ["off", "stadium", "smogon"] as const;
export const BEST_OF = [1, 3, 5];
export const TIMERS = ["turnTime", "battleTime"] as const;
/** What the page offers; a room may have any number within `TIMER_RANGE`. */
export const TURN_TIMES = [0, 15, 30, 45, 60, 75, 90, 99];
export const BATTLE_TIMES = [0, 5, 10, 15, 20, 30, 45, 60];
/** Beside 0, which is no timer. */
const TIMER_RANGE = { turnTime: [10, 99], battleTime: [1, 99] } as const;

const SWITCHES = SETTINGS.filter((key) => typeof CASUAL[key] === "boolean") as {
  [Key in keyof FormatSettings]: FormatSettings[Key] extends boolean ? Key : never;
}[keyof FormatSettings][];

/** A room's rules from whatever a host, a saved file or the room list gives; nothing is refused. */
export function normalize(input: unknown): RoomRules {
  const asked = recordOf(input);
  const format = oneOf(FORMAT_IDS, asked.format, "casual");
  const own = FORMATS[format].settings;
  const rules: RoomRules = { format, ...own, battleRules: COLOSSEUM_RULES, fairy: false, stage: 0 };

  rules.level = oneOf(LEVELS, asked.level, own.level);
  // Casual is plain single battles, whatever a host asks for.
  if (format !== "casual") {
    rules.battle = oneOf(["single", "double"], asked.battle, own.battle);
    rules.pool = oneOf(POOLS, asked.pool, own.pool);
    rules.sleep = oneOf(SLEEP, asked.sleep, own.sleep);
    for (const key of SWITCHES) rules[key] = oneOf([true, false], asked[key], own[key]);
  }
  const sizes = SIZES[rules.battle];
  rules.size = oneOf(sizes, asked.size, oneOf(sizes, own.size, sizes[0] as number));
  for (const key of TIMERS) {
    const [low, high] = TIMER_RANGE[key];
    rules[key] = asked[key] === 0 ? 0 : wholeWithin(asked[key], low, high, own[key]);
  }

  rules.battleRules = oneOf(GENERATIONS, asked.battleRules, COLOSSEUM_RULES);
  rules.fairy = asked.fairy === true || (rules.battleRules >= 6 && asked.fairy !== false);
  const chosen = choose(rules.battleRules, asked.mechanics);
  const { gen6Types: _, ...mechanics } = changesFrom(rules.battleRules, chosen);
  if (Object.keys(mechanics).length > 0) rules.mechanics = mechanics;
  rules.stage = wholeWithin(asked.stage, 0, Number.MAX_SAFE_INTEGER, 0);
  return rules;
}

/** The settings that differ from the format's own. */
export function changes(rules: RoomRules): (keyof FormatSettings)[] {
  const own = FORMATS[oneOf(FORMAT_IDS, rules.format, "casual")].settings;
  return SETTINGS.filter((key) => rules[key] !== own[key]);
}

/** The rules as a game from before timers plays them. */
export const withoutTimers = (input: unknown): RoomRules => ({
  ...normalize(input),
  turnTime: 0,
  battleTime: 0,
});

/** The ids of the mechanics a room plays. */
export function chosenMechanics(input: unknown): string[] {
  const { battleRules, mechanics, fairy } = normalize(input);
  return choose(battleRules, { ...mechanics, gen6Types: fairy });
}

/** What the game enforces itself, as its Battle Mode rules; null when that is nothing. */
export function rulesLine(input: unknown): string | null {
  const rules = normalize(input);
  const values = Object.entries({
    double: Number(rules.battle === "double"),
    sleep: SLEEP.indexOf(rules.sleep),
    freeze: Number(rules.freeze),
    selfko: Number(rules.selfKO),
    lastmon: Number(rules.lastMon),
    hp: Number(rules.hideHp),
    turn: rules.turnTime,
    battle: rules.battleTime,
  });
  if (values.every(([, value]) => value === 0)) return null;
  return ["rules", ...values.map(([key, value]) => `${key}=${value}`)].join(" ");
}

/** A player's team preview picks, when they are `size` different slots that hold a Pokémon. */
export function validPick(order: unknown, party: unknown, size: number): number[] | null {
  if (!Array.isArray(order) || order.length !== size) return null;
  const slots = new Set<number>(order.filter((slot) => Number.isInteger(slot) && listOf(party)[slot]));
  return slots.size === size ? [...slots] : null;
}

export const bestOf = (value: unknown): number => oneOf(BEST_OF, value, 1);
