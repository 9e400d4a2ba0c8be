/*
 * Decides which randomizer controls are out of the player's hands and writes the notes that
 * explain it. The answers come from two sources: the current record, which tells what the chosen
 * game can do, and the switches as they stand on the page. RANDOMIZER_LOCKS keeps its conditions
 * as functions, to be asked again at each use, and renderRandomizer sets texts and visibility from
 * the same conditions, so a lock and its note agree.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { element, setText, setVisible } from "../dom.ts";
import { current, gameHas } from "../record.ts";
import { isOn, noteOf, titleOf } from "./settings-controls.ts";
import type { SettingKey, SwitchKey } from "./settings-keys.ts";

/** What the randomizer can't use for now, and what it takes out of the player's hands. */

type Capability = Extract<keyof StateRecord, `randomizer${string}`>;

/** Only a game that is there can be too old. */
function gameLacks(capability: Capability): boolean {
  // Without a record, before the binary is ready, or with a capability left undefined, nothing
  // counts as lacking. Only an explicit false locks a control.
  const record = current();
  return record?.binaryReady === true && record[capability] === false;
}

/** Options that came with later versions of the game, and why one of them is off. */
const OPTIONS = {
  randomizerPacks: "Update your game to have your Pokémon packs' Pokémon in a randomized run.",
  randomizerNoRepeats: "Update your game to keep evolution families from repeating in a randomized run.",
  randomizerBaseForms: "Update your game to start from first forms in a randomized run.",
} as const;
type Option = keyof typeof OPTIONS;
const OPTION_KEYS = Object.keys(OPTIONS) as Option[];
/**
 * Read once as the module loads, before renderRandomizer can overwrite a note. It is the only copy
 * of the words that an update text replaces.
 */
const ownNotes = Object.fromEntries(OPTION_KEYS.map((key) => [key, noteOf(key)?.textContent ?? ""]));

/**
 * Boxes that share one note and one condition. The pokemon switch must be on and the game must
 * have the capability; off and lacking are the texts for the first and the second of these
 * failing.
 */
type Generations = {
  note: string;
  boxes: readonly SwitchKey[];
  pokemon: SwitchKey;
  capability: Capability;
  off: string;
  lacking: string;
};
const GENERATIONS: readonly Generations[] = [
  {
    note: "randomizer-gen4-note",
    boxes: ["randomizerGen4"],
    pokemon: "generation4Pokemon",
    capability: "randomizerGenerations",
    off: "Gen 4 counts once you turn on Generation 4 Pokémon, under Later generations.",
    lacking: "Update your game to have Gen 4 Pokémon in a randomized run.",
  },
  {
    note: "randomizer-gen6-note",
    boxes: ["randomizerGen5", "randomizerGen6"],
    pokemon: "generation6Pokemon",
    capability: "randomizerGen6",
    off: "Gen 5 and 6 count once you turn on Generation 5 and 6 Pokémon, under Later generations.",
    lacking: "Update your game to have Gen 5 and 6 Pokémon in a randomized run.",
  },
  {
    note: "randomizer-gen7-note",
    boxes: ["randomizerGen7"],
    pokemon: "generation7Pokemon",
    capability: "randomizerGen7",
    off: "Gen 7 counts once you turn on Generation 7 Pokémon, under Later generations.",
    lacking: "Update your game to have Gen 7 Pokémon in a randomized run.",
  },
];
/**
 * With generation4Pokemon on but randomizerGenerations false for a ready game, the Gen 4 box still
 * doesn't count.
 */
const counts = ({ pokemon, capability }: Generations): boolean => isOn(pokemon) && !gameLacks(capability);

/** What a run changes, and the generations that every game has. */
const PARTS = ["randomizerStarters", "randomizerShadow", "randomizerTrainers", "randomizerGifts"] as const;
const OWN_GENERATIONS = ["randomizerGen1", "randomizerGen2", "randomizerGen3"] as const;

/**
 * The starters switch can stay on while the randomizer itself is off, and then chooseStarters must
 * stay free.
 */
const choosesStarters = (): boolean =>
  gameHas(current(), "randomizer") && isOn("randomizer") && isOn("randomizerStarters");

/** Why the player can't choose the starters, in the chosen game's words. */
export function startersLockedText(): string {
  // A title of exactly "Starter" gives "Turn off its Starter to pick yours yourself."; any other
  // title takes "them".
  const starters = titleOf("randomizerStarters")?.textContent ?? "";
  const them = starters === "Starter" ? "yours" : "them";
  return `Your randomizer chooses your ${starters.toLowerCase()}. Turn off its ${starters} to pick ${them} yourself.`;
}

/** The controls that the randomizer locks, each with when. */
export const RANDOMIZER_LOCKS: Partial<Record<SettingKey, () => boolean>> = {
  chooseStarters: choosesStarters,
  ...Object.fromEntries(OPTION_KEYS.map((key) => [key, () => gameLacks(key)])),
  ...Object.fromEntries(
    GENERATIONS.flatMap((generations) => generations.boxes.map((box) => [box, () => !counts(generations)])),
  ),
};

/** Says why they are locked. */
export function renderRandomizer(): void {
  setVisible(element("randomizer-options"), isOn("randomizer"));
  setVisible(element("starters-lock"), choosesStarters());
  setText(element("starters-lock"), startersLockedText());
  for (const key of OPTION_KEYS) setText(noteOf(key), gameLacks(key) ? OPTIONS[key] : (ownNotes[key] ?? ""));
  for (const generations of GENERATIONS) {
    const note = element(generations.note);
    // Shown only for a box ticked in vain. With Gen 5 on and generation6Pokemon off it appears
    // with the off text; with both boxes off it stays hidden.
    setVisible(note, generations.boxes.some(isOn) && !counts(generations));
    setText(note, isOn(generations.pokemon) ? generations.lacking : generations.off);
  }
  setVisible(element("randomizer-no-part"), !PARTS.some(isOn));
  // A ticked box that doesn't count must not silence the warning: with only randomizerGen4 on and
  // generation4Pokemon off, someCounts is false and it shows.
  const someCounts = GENERATIONS.some((generations) => generations.boxes.some(isOn) && counts(generations));
  setVisible(element("randomizer-no-generation"), !OWN_GENERATIONS.some(isOn) && !someCounts);
}
