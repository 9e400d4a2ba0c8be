/*
 * Holds the setup guide's fixed content as tables: pages, switches, battle rules, model choices,
 * source files and closing tips. Ids and setting keys tie them together: a switch names its page,
 * a range names its setting, and a model choice's value matches that of the source which supplies
 * it. An empty name marks words that depend on the chosen game and are filled in when a page is
 * drawn. The tables hold no state of the player's.
 */
import type { Feature } from "../../settings/games.ts";
import type { SourceId } from "./model-files.ts";

/** What the setup guide offers, page by page. */

export type GuidePageId = "generations" | "models" | "randomizer" | "extras" | "ready";
/**
 * A page with a feature is left out when the chosen game lacks that feature. One without, such as
 * extras, stays, though single switches on it may still drop out.
 */
type GuidePage = { id: GuidePageId; feature?: Feature; title: string; lead: string };

/**
 * The guide shows its pages in this order, so the models page comes after the generations that
 * decide which ranges it has.
 */
export const GUIDE_PAGES: readonly GuidePage[] = [
  {
    id: "generations",
    feature: "generations",
    title: "Pokémon from later generations",
    lead: "Bring Pokémon from newer games to Quarn, for the randomizer, the Pokédex and online battles.",
  },
  {
    id: "models",
    feature: "pbrAssets",
    title: "Choose your Pokémon models",
    lead: "Each range can have models, icons and cries made from your own copy of Pokémon Battle Revolution or a 3DS Pokémon game. A Pokémon without one is a Substitute doll, with no cry.",
  },
  {
    id: "randomizer",
    feature: "randomizer",
    title: "Randomize your adventure",
    lead: "Meet different Pokémon every playthrough. A seed picks them when you start a New Game.",
  },
  {
    id: "extras",
    title: "Handy extras",
    lead: "Conveniences from later Pokémon games. Turn on the ones you like.",
  },
  {
    id: "ready",
    title: "You're all set",
    lead: "Here's how your game will play. Everything can be changed later in Settings.",
  },
];

/**
 * The feature decides whether the switch is drawn at all for the chosen game, apart from the
 * feature of its page.
 */
type Switch = { page: GuidePageId; feature: Feature; name: string; line: string };
/**
 * The result has the wide Switch type, so in GUIDE_SWITCHES only the keys stay literal types; the
 * page of a switch has to be compared at run time.
 */
const at = (page: GuidePageId, feature: Feature, name: string, line: string): Switch => ({
  page,
  feature,
  name,
  line,
});

/** Each stands for the setting of the same key. */
export const GUIDE_SWITCHES = {
  generation4Pokemon: at(
    "generations",
    "generations",
    "Generation 4",
    "107 Pokémon from Turtwig to Arceus, with their moves.",
  ),
  generation6Pokemon: at(
    "generations",
    "generations",
    "Generations 5 and 6",
    "228 Pokémon from Victini to Volcanion, with their moves.",
  ),
  generation7Pokemon: at(
    "generations",
    "generations",
    "Generation 7",
    "86 Pokémon from Rowlet to Zeraora, with their moves and forms.",
  ),
  randomizer: at(
    "randomizer",
    "randomizer",
    "Randomize new games",
    "Starts with your next New Game and stays with that save.",
  ),
  randomizerShadow: at(
    "randomizer",
    "randomizer",
    "Shadow Pokémon",
    "Every Shadow Pokémon you snag is a surprise.",
  ),
  // Its words are the ones that Settings has for the chosen game, as are those of Choose starters.
  randomizerStarters: at("randomizer", "randomizer", "", ""),
  randomizerTrainers: at(
    "randomizer",
    "randomizer",
    "Trainers' Pokémon",
    "Everything else trainers send out.",
  ),
  randomizerGifts: at(
    "randomizer",
    "randomizer",
    "Gifts",
    "The Pokémon you're given or traded in the story.",
  ),
  expAll: at("extras", "expAll", "Exp All", "Your whole party gets EXP, not only the Pokémon that battled."),
  healAfterBattle: at(
    "extras",
    "healAfterBattle",
    "Heal after each battle",
    "Your party heals after every story battle you win.",
  ),
  infiniteTms: at(
    "extras",
    "infiniteTms",
    "Infinite TMs",
    "Teaching a TM doesn't use it up, as in later games.",
  ),
  skipMovies: at("extras", "skipMovies", "Skip movies", "Straight past the logos and the opening movies."),
  chooseHero: at("extras", "playAs", "Choose your hero", "A New Game asks whom you want to play as."),
  chooseStarters: at("extras", "starters", "", "Begin a New Game with any Pokémon you like."),
  moveRelearner: at(
    "extras",
    "moveRelearner",
    "Move Relearner",
    "Teach a Pokémon a move it forgot, for Poké Coupons.",
  ),
  coop: at(
    "extras",
    "coop",
    "Split-screen co-op",
    "A friend presses START on a second controller to join the story.",
  ),
} as const satisfies Record<string, Switch>;
/**
 * Follows the table above, so a new entry there joins this type and SWITCH_KEYS by itself.
 */
export type GuideSwitch = keyof typeof GUIDE_SWITCHES;
/**
 * Object.keys is typed as string[], hence the cast. The keys keep the order in which the table is
 * written, and the randomizer page relies on that: it takes its first key as the main switch and
 * the rest as parts of it.
 */
export const SWITCH_KEYS = Object.keys(GUIDE_SWITCHES) as GuideSwitch[];

/** The game's own rules have its short name. */
export const GUIDE_RULES = [
  { value: 3, name: "", line: "The original game's" },
  { value: 4, name: "Diamond and Pearl", line: "Physical and special moves" },
  { value: 6, name: "X and Y", line: "The Fairy type and more" },
  { value: 7, name: "Sun and Moon", line: "Z-Moves and more" },
] as const;

/** The later generations, with what turning one on adds to the randomizer. */
export const LATER = [
  { key: "generation4Pokemon", numbers: [4], count: 107, randomizer: ["randomizerGen4"] },
  {
    key: "generation6Pokemon",
    numbers: [5, 6],
    count: 228,
    randomizer: ["randomizerGen5", "randomizerGen6"],
  },
  { key: "generation7Pokemon", numbers: [7], count: 86, randomizer: ["randomizerGen7"] },
] as const;
/**
 * The two "386 more to make" lines below spell this number out and don't read the constant, so
 * they have to change with it. The same goes for the counts in LATER, 107, 228 and 86, which the
 * switches above repeat in their text.
 */
export const OWN_COUNT = 386;

/**
 * Ranges are not generations: "later" covers Generations 5 to 7 together, so one models choice
 * serves two of the generation switches.
 */
export type RangeId = "own" | "gen4" | "later";
/**
 * Gives the setting that a range's choice is stored in: picking 3DS for gen4 changes gen4Models to
 * "3ds".
 */
export const RANGE_SETTINGS = { own: "ownModels", gen4: "gen4Models", later: "laterModels" } as const;
type ModelChoice = { value: string; name: string; line: string };
/**
 * Shared by the gen4 and later ranges. The own range goes without it, since its Pokémon have
 * models on the game's disc.
 */
const doll: ModelChoice = { value: "substitute", name: "Substitute doll", line: "No models to make" };
/** The first is the default. */
export const RANGE_CHOICES: Readonly<Record<RangeId, readonly ModelChoice[]>> = {
  own: [
    { value: "original", name: "", line: "As on your disc" },
    { value: "pbr", name: "Battle Revolution", line: "386 more to make" },
    { value: "3ds", name: "3DS", line: "386 more to make" },
  ],
  gen4: [
    { value: "pbr", name: "Battle Revolution", line: "Closest to the game's look" },
    { value: "3ds", name: "3DS", line: "Matches Generations 5 to 7" },
    doll,
  ],
  later: [{ value: "3ds", name: "3DS", line: "Battle Revolution has none" }, doll],
};

/**
 * What the models page shows for a file that the player has to supply.
 */
type Source = {
  /** The models choice that asks for it. */
  value: "pbr" | "3ds";
  heading: string;
  /**
   * Whole sentences, as they follow straight after the sentence that says which Pokémon the file
   * is for.
   */
  needs: string;
  /**
   * Shown until a file is chosen; after that the button reads "Choose another".
   */
  button: string;
  /** In a sentence. */
  name: string;
};
/**
 * The keys are file ids and not setting values: the usum file serves the choice stored as "3ds".
 * Match a choice to its source through value, not through the key.
 */
export const GUIDE_SOURCES: Readonly<Record<SourceId, Source>> = {
  pbr: {
    value: "pbr",
    heading: "Pokémon Battle Revolution disc",
    needs: "A file of your own Wii disc: .rvz, .iso or .wbfs.",
    button: "Choose disc",
    name: "your Battle Revolution disc",
  },
  usum: {
    value: "3ds",
    heading: "Pokémon Sun, Moon, Ultra Sun or Ultra Moon ROM",
    needs: "Your own game as a decrypted .3ds file. It gives the bag and shops their item pictures too.",
    button: "Choose ROM",
    name: "your 3DS ROM",
  },
};

/**
 * Without a feature the tip is shown for either game; with one, only when the chosen game has it.
 */
type Find = { feature?: Feature; name: string; line: string };

export const MORE_TO_FIND: readonly Find[] = [
  { feature: "hdTextures", name: "HD textures and widescreen", line: "Settings → Graphics and Display" },
  {
    feature: "fastForward",
    name: "Fast-forward",
    line: "L + R together, or Tab, speeds the game up; Settings → Gameplay",
  },
  {
    feature: "difficulty",
    name: "Difficulty",
    line: "Tougher trainers and more Shadow Pokémon, Settings → Battles",
  },
  { feature: "online", name: "Online battles and trades", line: "The Online and Pokémon tabs" },
  { feature: "customize", name: "Your hero's colours", line: "The Customize tab" },
  { name: "Controllers and keys", line: "Settings → Controls" },
];
