/*
 * Rewrites the words on the Settings page that depend on the chosen game. Fixed texts are swapped:
 * the first pass remembers what the page said, so that leaving XD can put it back. Texts that name
 * the game or depend on what it offers are composed anew from the record each time. Nothing here
 * is saved, so it has to run again whenever the chosen game or the settings it reads change.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { element, setText, setVisible } from "../dom.ts";
import { chosenGame, gameHas, lacksTeamDisc } from "../record.ts";
import { controlOf, noteOf, titleOf } from "./settings-controls.ts";
import type { SettingKey } from "./settings-keys.ts";

/** Where XD's words differ from the page's own, which are Colosseum's. */
const XD_TITLES: Partial<Record<SettingKey, string>> = {
  chooseStarters: "Choose starter",
  partnerPass: "Walk through Jovi",
  randomizerStarters: "Starter",
};
/**
 * A setting without an entry here is skipped by the swap and keeps its note under XD too. The same
 * holds for the titles above.
 */
const XD_NOTES: Partial<Record<SettingKey, string>> = {
  shinyShadow:
    "A Shadow Pokémon can be shiny, at the Shiny odds below, and looks it in battle before you snag it. The original XD never makes them shiny. Each one's chance is decided when you first meet it in battle.",
  shinyOdds:
    "How likely a Pokémon you can get is to be shiny; 1 in 8192 is the original game's odds. It counts for your starter, Poké Spot Pokémon (decided as one arrives at the spot) and, with Show shiny Shadow Pokémon on, Shadow Pokémon (decided when you first meet one in battle). Munchlax, Bonsly and the Pokémon you're given that are never shiny stay that way.",
  chooseStarters:
    "After you enter your name for a New Game, the game asks whether to begin with Eevee. Say No to pick any Pokémon instead, at level 10. A randomized game that randomizes the starter doesn't ask.",
  partnerPass:
    "Michael walks straight through Jovi, or whoever is following him, instead of getting stuck behind her, as on narrow stairs. She still follows him as before.",
  randomizerStarters: "Your first Pokémon, instead of Eevee.",
  randomizerShadow:
    "Every Shadow Pokémon you can snag. Each is a different species, and keeps its trainer and its level. Lugia and the Shadow Togepi you're given stay as they are.",
  randomizerTrainers:
    "Everything else trainers send out, in the story and on Mt. Battle. Quick Battle and the battle CDs stay as they are.",
  randomizerGifts:
    "The Pokémon traded to you in the story, and Mt. Battle's Chikorita, Cyndaquil and Totodile. Poké Spot Pokémon stay as they are.",
};
const XD_GBA =
  "Link your Pokémon Ruby, Sapphire, Emerald, FireRed or LeafGreen save to XD, as the GCN-GBA cable did, and trade at the Trade Center in a Pokémon Center's basement. Use socket 2. Choose the save your emulator keeps: the game reads it, and writes trades back into it, with a backup first. Save in a Pokémon Center on the GBA first.";

/**
 * Each element's text from before its first swap. The key is the element itself, so an element
 * that is replaced starts over with whatever text it then has.
 */
const own = new Map<Element, string>();

/** Writes XD's words, or the page's own again. */
function setGameText(target: Element | null, xdText: string, isXd: boolean): void {
  if (!target) return;
  // Has to come before the write below, and only the first time: storing again on a later XD
  // render would keep XD's words as the page's own, and Colosseum's would be lost.
  if (!own.has(target)) own.set(target, target.textContent ?? "");
  setText(target, isXd ? xdText : (own.get(target) ?? ""));
}

function renderPokemonText(isXd: boolean): void {
  // Object.entries widens the keys to plain strings, hence the casts. A setting whose row has no
  // title or note gives null, which setGameText passes over.
  for (const [key, text] of Object.entries(XD_TITLES)) setGameText(titleOf(key as SettingKey), text, isXd);
  for (const [key, text] of Object.entries(XD_NOTES)) setGameText(noteOf(key as SettingKey), text, isXd);
  setVisible(element("randomizer-packs-row"), !isXd);
}

/** Only XD has Michael to walk as. */
function renderPlayerTwo(isXd: boolean): void {
  const list = controlOf("coopHero") as HTMLSelectElement;
  const michael = list.querySelector<HTMLOptionElement>('option[value="michael"]');
  if (michael) michael.hidden = michael.disabled = !isXd;
  // Hiding an option doesn't deselect it, so a Michael chosen under XD would stay selected for the
  // other game. Setting the value from code fires no change event.
  if (!isXd && list.value === "michael") list.value = "auto";
}

/**
 * Keyed by the number in battleRules. Values without an entry, such as 3, get the sentence about
 * the game's own rules.
 */
const RULES_NOTES: Record<number, string> = {
  4: "Moves are physical or special by themselves, as in Diamond and Pearl.",
  6: "X and Y's damage, critical hits and status, hidden abilities and the Fairy type.",
  7: "Sun and Moon's moves, abilities, items and Z-Moves, with X and Y's on top of them.",
};

function renderRulesNote(record: StateRecord): void {
  const { shortName } = chosenGame(record);
  // Number makes a saved "6" and a 6 find the same entry; a missing setting becomes NaN, finds
  // none and falls back to the game's own rules.
  const rules = RULES_NOTES[Number(record.config.settings.battleRules)] ?? `${shortName}'s own battle rules.`;
  setText(noteOf("battleRules"), `${rules} Online battles use the room's rules.`);
}

/**
 * Each entry supplies parts of one note. The use part is read for Colosseum only, other games get
 * a sentence about their story in its place. An empty rules list adds no sentence. The const
 * assertion keeps the keys as literals, so that noteOf accepts them as setting keys.
 */
const GENERATIONS = [
  {
    key: "generation4Pokemon",
    adds: "the 107 Pokémon from Turtwig to Arceus",
    use: "for the randomizer and the Pokédex",
    rules: [],
  },
  {
    key: "generation6Pokemon",
    adds: "the 228 Pokémon from Victini to Volcanion",
    use: "for the Pokédex",
    rules: ["Their own moves and abilities play only under X and Y battle rules."],
  },
  {
    key: "generation7Pokemon",
    adds: "the 86 Pokémon from Rowlet to Zeraora",
    use: "for the Pokédex",
    rules: ["Their own moves and abilities play only under Sun and Moon battle rules."],
  },
] as const;

function renderGenerationsText(record: StateRecord): void {
  const { id, shortName } = chosenGame(record);
  // Tests for Colosseum, while the swapped texts test for XD. A game with any other id would get
  // the wording for other games here but the page's own words there.
  const isOwn = id === "colosseum";
  renderRulesNote(record);
  // The option for rules 3 carries the game's name, so with a shortName of XD it reads "XD (Gen
  // 3)".
  const gen3 = controlOf("battleRules").querySelector('option[value="3"]') ?? null;
  setText(gen3, `${shortName} (Gen 3)`);

  const story = gameHas(record, "randomizer")
    ? "The randomizer can choose them."
    : `Nothing in ${shortName}'s story gives you one yet.`;
  const looks = gameHas(record, "pbrAssets")
    ? "Their models come from your choice under Pokémon models; until one is made, each is a Substitute doll."
    : `Each one looks and sounds like a Pokémon of ${shortName} standing in for it.`;
  for (const { key, adds, use, rules } of GENERATIONS) {
    // For generation 6 Colosseum gets three sentences: what is added, the rules it needs and the
    // looks. Another game gets four, with the story after the first. Generation 4 has no rules
    // sentence, so it comes to two and three.
    const sentences = isOwn
      ? [`Adds ${adds} and their moves, ${use}.`, ...rules, looks]
      : [`Adds ${adds} and their moves.`, story, ...rules, looks];
    setText(noteOf(key), sentences.join(" "));
  }

  const note = element("generations-disc-note");
  // The text below is written even while the note is hidden, so it already names the right game
  // when it appears.
  setVisible(note, lacksTeamDisc(record));
  setText(
    note,
    `Later generations in ${shortName} are made from your Pokémon Colosseum disc. Choose Colosseum on the Play page and set up its disc first; until then ${shortName} plays by Gen 3 rules.`,
  );
}

/** Every word on the Settings page that depends on the chosen game. */
export function renderGameTexts(record: StateRecord): void {
  const isXd = chosenGame(record).id === "xd";
  renderGenerationsText(record);
  renderPokemonText(isXd);
  renderPlayerTwo(isXd);
  setGameText(element("gba-intro"), XD_GBA, isXd);
}
