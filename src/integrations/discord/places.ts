/** The games' places as they print them, with the names to show and the pictures of the Discord applications. */

type Table<Key extends string | number = string> = Readonly<Partial<Record<Key, string>>>;

/**
 * Keys have to match what the game prints to the letter. Several places share a picture: "MAYOR'S
 * HOUSE" and "PRE GYM" both give phenac_city. For a place that isn't here, presence.ts tries the
 * area's number next.
 */
export const PLACE_IMAGES: Table = {
  "OUTSKIRT STAND": "outskirt_stand",
  "PHENAC CITY": "phenac_city",
  "MAYOR'S HOUSE": "phenac_city",
  "PRE GYM": "phenac_city",
  "PHENAC STADIUM": "phenac_city",
  "PYRITE TOWN": "pyrite_town",
  "PYRITE BLDG": "pyrite_town",
  "PYRITE CAVE": "pyrite_town",
  "MIROR'S HIDEOUT": "pyrite_town",
  "PYRITE COLOSSEUM": "pyrite_town",
  "AGATE VILLAGE": "agate_village",
  "RELIC CAVE": "agate_village",
  "THE UNDER": "the_under",
  "THE UNDER SUBWAY": "the_under",
  "UNDER COLOSSEUM": "the_under",
  "DEEP COLOSSEUM": "the_under",
  "FRONT OF LAB": "shadow_lab",
  LABORATORY: "shadow_lab",
  "MT. BATTLE": "mt_battle",
  "MT.BTL COLOSSEUM": "mt_battle",
  "REALGAM TOWER": "realgam_tower",
  "REALGAM TOWER 2F": "realgam_tower",
  "REALGAMTWR DOME": "realgam_tower",
  "REALGAMTWR LOBBY": "realgam_tower",
  "TOWER COLOSSEUM": "realgam_tower",
  "SNAGEM HIDEOUT": "snagem_hideout",
  "QUARN COLOSSEUM": "quarn_colosseum",
};

/**
 * Takes the place of PLACE_IMAGES when xdArt is set, and no area number stands in for a missing
 * place: "THE UNDER" finds nothing here and ends as the logo. The small é in "POKéMON HQ LAB"
 * belongs to the key and has to stay the same in PLACE_NAMES.
 */
export const XD_PLACE_IMAGES: Table = {
  "OUTSKIRT STAND": "outskirt_stand",
  "PHENAC CITY": "phenac_city",
  "PYRITE TOWN": "pyrite_town",
  "AGATE VILLAGE": "agate_village",
  "MT. BATTLE": "mt_battle",
  "REALGAM TOWER": "realgam_tower",
  "SNAGEM HIDEOUT": "snagem_hideout",
  "QUARN COLOSSEUM": "quarn_colosseum",
  "GATEON PORT": "gateon_port",
  "POKéMON HQ LAB": "hq_lab",
  "CIPHER LAB": "cipher_lab",
  "CIPHER KEY LAIR": "cipher_key_lair",
  "CITADARK ISLE": "citadark_isle",
  "S.S. LIBRA": "ss_libra",
  "KAMINKO'S HOUSE": "kaminkos_house",
  ROCK: "poke_spot",
  OASIS: "poke_spot",
  CAVE: "poke_spot",
};

/** By the areas of Colosseum's floor table; XD numbers its own another way. */
export const AREA_IMAGES: Table<number> = {
  1: "outskirt_stand",
  2: "phenac_city",
  3: "pyrite_town",
  4: "agate_village",
  5: "the_under",
  6: "shadow_lab",
  7: "mt_battle",
  8: "realgam_tower",
  10: "snagem_hideout",
};

/** Names that the games shorten to fit their save screen, and XD's Poké Spots. */
export const PLACE_NAMES: Table = {
  "PYRITE BLDG": "Pyrite Building",
  "MIROR'S HIDEOUT": "Miror B.'s Hideout",
  "FRONT OF LAB": "Outside the Lab",
  "REALGAMTWR DOME": "Realgam Tower Dome",
  "REALGAMTWR LOBBY": "Realgam Tower Lobby",
  "MT.BTL COLOSSEUM": "Mt. Battle Colosseum",
  "POKéMON HQ LAB": "Pokémon HQ Lab",
  ROCK: "Rock Poké Spot",
  OASIS: "Oasis Poké Spot",
  CAVE: "Cave Poké Spot",
};

/**
 * The place is text from the game's output, so only the table's own keys count. Plain indexing
 * with "constructor" would give the function that objects inherit; this gives undefined, and the
 * caller goes on to its fallback, which shows "Constructor".
 */
export const lookUp = (table: Table, place: string): string | undefined =>
  Object.hasOwn(table, place) ? table[place] : undefined;
