/** Pokémon XD's songs: their titles, and what a player's own file for one is called. */

const FANFARES = [0, 1, 2, 3].map((i) => [`me_fanfare0${i}`, `VS Battle Fanfare ${i + 1}`] as const);

/** Titles by the song's file name without its prefix. */
const SONG_NAMES: ReadonlyMap<string, string> = new Map([
  ["title", "Demo Opening"],
  ["open_roll", "Title Screen"],
  ["stand", "Outskirt Stand"],
  ["pokelabo", "Pokémon HQ Lab"],
  ["ioport", "Gateon Port"],
  ["pokecen", "Pokémon Center"],
  ["watercity", "Phenac City"],
  ["watercity2", "Phenac City Taken Over"],
  ["libra", "S.S. Libra"],
  ["worldmap", "World Map"],
  ["mt_battle", "Mt. Battle"],
  ["mt_battle_uketsuke", "Mt. Battle - Reception"],
  ["mt_battle_kyukei", "Mt. Battle - Rest Area"],
  ["relivehall", "Purification Chamber"],
  ["relive_ceremony", "Purification Ceremony"],
  ["stage_perfect", "Result - Perfect"],
  ["stage_verygood", "Result - Very Good"],
  ["stage_good", "Result - Good"],
  ["stage_bad", "Result - Bad"],
  ["esaba", "Poké Spot"],
  ["b_esaba", "Poké Spot Battle"],
  ["bingo", "Battle Bingo"],
  ["b_bingo", "Battle Bingo - Board"],
  ["mirrorbo", "Miror B."],
  ["b_mirrorbo", "Miror B. Battle"],
  ["snatch_ajito", "Snagem Hideout"],
  ["quarncolosseum", "Quarn Colosseum"],
  ["b_colosseum1", "Colosseum - 1st Round"],
  ["b_colosseum2", "Colosseum - 2nd Round"],
  ["b_colosseum3", "Colosseum - 3rd Round"],
  ["b_colosseum4", "Colosseum - Final Round"],
  ["nikeldark", "Citadark Isle"],
  ["dark_factory", "Shadow Pokémon Factory"],
  ["darkside4", "Cipher Hideout"],
  ["saint", "Relic Stone"],
  ["shinpi", "Mystery"],
  ["tretre", "Treasure"],
  ["kaminko", "Kaminko's Manor"],
  ["kaminko2", "Kaminko's Invention"],
  ["ev_mechagradon", "Mecha Groudon"],
  ["ev_6brothers", "The Six Brothers"],
  ["ev_ketsui", "Resolve"],
  ["ev_ketsui2", "Resolve 2"],
  ["ev_kinkyu", "Emergency"],
  ["ev_fuan", "Unease"],
  ["ev_honobono", "A Warm Moment"],
  ["ev_sad", "Jovi Is Sad (unused)"],
  ["ev_last", "The Last Stand"],
  ["ev_last2", "The Last Stand 2"],
  ["ev_end", "Ending"],
  ["chr_rugia", "Shadow Lugia"],
  ["chr_helgonza", "Gonzap"],
  ["chr_mecha", "The Robot"],
  ["chr_mecha2", "The Robot 2"],
  ["chr_chiriru", "Chiriru"],
  ["chr_boss01", "Cipher's Boss"],
  ["b_rugia", "Shadow Lugia Battle"],
  ["b_lastboss", "Final Battle"],
  ["b_virtual", "Battle Sim"],
  ["b_wirie", "Rider Willie Battle"],
  ["xdbattle01", "Normal Battle"],
  ["xdbattle02", "Cipher Peon Battle"],
  ["xdbattle03", "Cipher Admin Battle"],
  ["tool_minnade", "VS Battle Mode (Version 1)"],
  ["tool_imasugu", "VS Battle Mode (Version 3)"],
  ["tool_imasugu2", "VS Battle Mode (Version 2)"],
  ["tool_music", "VS Mode Menu"],
  ["tool_battle", "VS Mode Battle"],
  ["clubtea", "Tea Club"],
  ["darkside", "Pyrite Town"],
  ["ev_quarn", "Quarn"],
  ["windycity", "Agate Village"],
  ["country", "Realgam Tower"],
  ["b_paira", "Colosseum - 1st Round (Pyrite)"],
  ["b_raruga", "Colosseum - 2nd Round (Realgam)"],
  ["b_nikeldark", "Rider Willie Battle (Citadark)"],
  ["xd_battle8", "Rider Willie Battle (copy)"],
  ["xd_battle0", "Battle Sim (copy)"],
  ["musicsoft", "VS Mode Menu (copy)"],
  ["me_win", "Win Battle"],
  ["me_level_up", "Level Up"],
  ["me_snatch", "Pokémon Snagged"],
  ["me_relive", "Purification"],
  ["me_welcome", "Welcome"],
  ["me_agb_fanfa1b", "Item Obtained"],
  ["me_agb_fanfa5", "Congratulations"],
  ["me_agb_me_asa", "Pokémon Healed"],
  ["me_agb_me_shinka", "Evolution Complete"],
  ["me_agb_shinka", "Pokémon is Evolving"],
  ["me_fue", "Time Flute"],
  ["me_news", "News 1"],
  ["me_snatchmachine", "Snag Machine"],
  ...FANFARES,
]);

/** A song's title by its archive's file name; one without a title shows its name made readable. */
export function songTitle(file: string): string {
  // The order matters: the doubled "me_" is looked for at the very start, so "stm_" must be gone
  // by then. "stm_me_me_win.fsys" becomes "me_me_win.fsys", then "me_win.fsys", then "me_win",
  // which is a key of the table. "stm_bgm_pokecen.fsys" loses its whole prefix in the first step
  // and ends as "pokecen". Case is kept, so a stem with capitals misses the table's lower-case
  // keys.
  const stem = file
    .replace(/^stm_bgm_/, "")
    .replace(/^stm_/, "")
    .replace(/^me_me_/, "me_")
    .replace(/\.fsys$/, "");
  // The jingle prefix is replaced while its underscore still stands; once underscores are spaces
  // the pattern would no longer match. "me_tune" becomes "Jingle tune", and "new_area" becomes
  // "new area".
  const readable = stem.replace(/^me_/, "Jingle ").replaceAll("_", " ");
  // The table is asked with the stem, not with the readable form, whose underscores are gone. Just
  // the first letter of a name made readable is raised, so "new area" shows as "New area". An
  // empty stem stays an empty title, as charAt gives an empty string there.
  return SONG_NAMES.get(stem) ?? readable.charAt(0).toUpperCase() + readable.slice(1);
}

/** The name, without an extension, by which the launcher and the game look for the player's own file for a song. */
export function songFile(file: string): string {
  // One pattern takes "stm_" with or without "bgm_", so "stm_bgm_windycity.fsys" gives "windycity"
  // and "stm_me_me_tune.fsys" gives "me_tune". Lowering the case comes last and the patterns heed
  // case, so a prefix in capitals would stay in the name. For a lower-case archive name with one
  // such prefix this is the same stem that songTitle looks up. Players name their files by this
  // result: with other rules here, files named by the present ones would no longer be found.
  return file
    .replace(/\.fsys$/, "")
    .replace(/^stm_(bgm_)?/, "")
    .replace(/^me_me_/, "me_")
    .toLowerCase();
}
