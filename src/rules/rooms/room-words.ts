/** A room's rules in the words of the room list and the Online page. */
import {
  changes,
  FORMATS,
  type FormatId,
  type FormatSettings,
  normalize,
  type RoomRules,
  TIMERS,
} from "../formats.ts";
import { get } from "../mechanics.ts";

type Setting = keyof FormatSettings;

/**
 * Battle rules 3 have no entry, so a lookup can give undefined although the type says string;
 * battleRulesTexts then leaves the name out.
 */
export const RULES_NAMES: Readonly<Record<number, string>> = {
  4: "Diamond and Pearl battle rules",
  6: "X and Y battle rules",
  7: "Sun and Moon battle rules",
};

const FAIRY_TEXT = "Gen 6 types";

/** Changes to a format that have a name of their own. */
const VARIANTS: readonly { name: string; format: FormatId; changes: Partial<FormatSettings> }[] = [
  { name: "Quarn Unlimited", format: "quarn", changes: { pool: "any", soulDew: true } },
  { name: "Quarn Limited", format: "quarn", changes: { level: 50, pool: "legends" } },
  { name: "Hoenn Unlimited", format: "hoenn", changes: { pool: "any", soulDew: true } },
  { name: "Hoenn Limited", format: "hoenn", changes: { level: 50, pool: "legends" } },
];

const POOL_TEXTS = {
  any: "all Pokémon allowed",
  restricted: "no box legendaries or mythical Pokémon",
  legends: "no legendary or mythical Pokémon",
  ou: "no Ubers",
};

const SLEEP_TEXTS = {
  off: "no sleep clause",
  stadium: "sleep clause",
  smogon: "sleep clause (Smogon's: Rest doesn't count)",
};

/**
 * Goes by truthiness: false with "freeze clause" gives "no freeze clause".
 */
const orNo = (on: unknown, text: string): string => (on ? text : `no ${text}`);

/** How each setting's value is said. */
export const DESCRIBE: Readonly<Record<Setting, (rules: FormatSettings) => string>> = {
  level: ({ level }) => `Level ${level}`,
  battle: ({ battle }) => (battle === "double" ? "double battles" : "single battles"),
  // Preview changes the wording: with it a size of 4 reads "bring 6, pick 4", without it a size of
  // 6 reads "6 each".
  size: ({ size, preview }) => (preview ? `bring 6, pick ${size}` : `${size} each`),
  preview: ({ preview }) => orNo(preview, "team preview"),
  pool: ({ pool }) => POOL_TEXTS[pool],
  soulDew: ({ soulDew }) => (soulDew ? "Soul Dew allowed" : "no Soul Dew"),
  speciesClause: ({ speciesClause }) => orNo(speciesClause, "species clause"),
  itemClause: ({ itemClause }) => orNo(itemClause, "item clause"),
  sleep: ({ sleep }) => SLEEP_TEXTS[sleep],
  freeze: ({ freeze }) => orNo(freeze, "freeze clause"),
  selfKO: ({ selfKO }) => orNo(selfKO, "self-KO clause"),
  // Being on means a ban here, as with ohko and evasion below, so orNo would say the reverse.
  lastMon: ({ lastMon }) =>
    lastMon
      ? "no Perish Song or Destiny Bond from a last Pokémon"
      : "Perish Song and Destiny Bond allowed on a last Pokémon",
  hideHp: ({ hideHp }) => (hideHp ? "opponent's HP as a bar" : "opponent's exact HP shown"),
  ohko: ({ ohko }) => (ohko ? "no one-hit KO moves" : "one-hit KO moves allowed"),
  evasion: ({ evasion }) => (evasion ? "no evasion moves or items" : "evasion moves and items allowed"),
  smogonBans: ({ smogonBans }) => (smogonBans ? "Smogon's OU bans" : "none of Smogon's OU bans"),
  legal: ({ legal }) => (legal ? "only legal Pokémon" : "moves and items a Pokémon couldn't have allowed"),
  // A time of 0 means no timer. Turns are counted in seconds, the whole battle in minutes.
  turnTime: ({ turnTime }) => (turnTime ? `${turnTime}-second turn timer` : "no turn timer"),
  battleTime: ({ battleTime }) => (battleTime ? `${battleTime}-minute battle timer` : "no battle timer"),
};

const textsOf = (rules: RoomRules, keys: readonly Setting[]): string[] =>
  keys.map((key) => DESCRIBE[key](rules));

/**
 * Suits switches and timers, where off is false or 0. The "off" of sleep and the "any" of pool are
 * non-empty strings and would pass as on, so rulesText compares those two by value.
 */
const textsWhereOn = (rules: RoomRules, keys: readonly Setting[]): string[] =>
  textsOf(
    rules,
    keys.filter((key) => rules[key]),
  );

const casualTexts = (rules: RoomRules): string[] => [DESCRIBE.level(rules), `${rules.size} Pokémon each`];

/** The battle rules' name, and each mechanic turned on or off against them. */
function battleRulesTexts({ battleRules, mechanics = {} }: RoomRules): string[] {
  const name = RULES_NAMES[battleRules];
  // A mechanic that get doesn't know is shown by its bare id.
  const changed = Object.entries(mechanics).map(([id, on]) => orNo(on, get(id)?.name ?? id));
  return name ? [name, ...changed] : changed;
}

/**
 * When custom is false, changes is empty, even for a named variant.
 */
export type RulesDescription = { name: string; custom: boolean; changes: string[]; summary: string };

function describeFormat(rules: RoomRules): RulesDescription {
  const plain = (name: string, summary = name) => ({ name, custom: false, changes: [], summary });
  const { name } = FORMATS[rules.format];
  // Casual returns before changes is asked, so it is never marked custom; its level, size and
  // running timers are spelled out in the summary instead.
  if (rules.format === "casual")
    return plain(name, [...casualTexts(rules), ...textsWhereOn(rules, TIMERS)].join(", "));

  const changed = changes(rules);
  if (!changed.length) return plain(name);
  // The count has to match as well as the values. Quarn with only level 50 has one change against
  // Limited's two, so it stays custom; without the count, extra settings in a variant would go
  // unnoticed.
  const variant = VARIANTS.find(
    ({ format, changes: own }) =>
      format === rules.format &&
      Object.keys(own).length === changed.length &&
      changed.every((key) => own[key] === rules[key]),
  );
  if (variant) return plain(variant.name);
  const texts = textsOf(rules, changed);
  return {
    name: `${name}*`,
    custom: true,
    changes: texts,
    summary: `${name}* (custom): ${texts.join(", ")}`,
  };
}

/** How the room list names the rules. */
export function describe(input: unknown): RulesDescription {
  const rules = normalize(input);
  const described = describeFormat(rules);
  // The Fairy type is expected from battle rules 6 on, and only a departure from that is said:
  // rules 6 without it add "no Gen 6 types", rules 3 with it add "Gen 6 types".
  const usualFairy = rules.battleRules >= 6;
  const fairy = rules.fairy === usualFairy ? [] : [orNo(rules.fairy, FAIRY_TEXT)];
  // Battle rules, mechanics and the Fairy type reach the summary alone. They leave name, custom
  // and changes as describeFormat set them, so a Gen 3 OU room with Z-Moves is still "Gen 3 OU"
  // without a star.
  return { ...described, summary: [described.summary, ...battleRulesTexts(rules), ...fairy].join(" · ") };
}

/** Every rule of a room, for the page to list. */
export function rulesText(input: unknown): string[] {
  const rules = normalize(input);
  // Unlike describe, this says the Fairy type whenever it is on, even where the battle rules bring
  // it.
  const anyFormat = [
    ...battleRulesTexts(rules),
    ...(rules.fairy ? [FAIRY_TEXT] : []),
    ...textsWhereOn(rules, TIMERS),
  ];
  if (rules.format === "casual") return [...casualTexts(rules), "no clauses", ...anyFormat];

  const when = (said: boolean, key: Setting) => (said ? [DESCRIBE[key](rules)] : []);
  // The order here is the order on the page. Level, battle and size are always said; most other
  // settings appear only when they restrict something. A missing preview is said only at size 6,
  // and a present one already shows in the size text.
  return [
    ...textsOf(rules, ["level", "battle", "size"]),
    ...anyFormat,
    ...when(!rules.preview && rules.size === 6, "preview"),
    ...when(rules.pool !== "any", "pool"),
    ...when(!rules.soulDew, "soulDew"),
    ...textsWhereOn(rules, ["speciesClause", "itemClause"]),
    ...when(rules.sleep !== "off", "sleep"),
    ...textsWhereOn(rules, [
      "freeze",
      "selfKO",
      "lastMon",
      "hideHp",
      "ohko",
      "evasion",
      "smogonBans",
      "legal",
    ]),
  ];
}
