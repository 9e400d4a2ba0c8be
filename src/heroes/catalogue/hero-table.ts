/** The heroes of the two discs, and where their models lie. */
import { COLOURINGS } from "./colourings.ts";
import type { DiscHero } from "./hero-record.ts";

export const PEOPLE_ARCHIVE = "people_archive.fsys";
export const WES_FIELD = { file: "field_common.fsys", entry: 0x00f70400 };
export const WES_BATTLE = "pkx_ken_a1.fsys";

/** Michael's first field model: his standing, walking and running, and the skeleton every hero is fitted from. */
export const MICHAEL_FIELD = 0x16c90400;
/** His other costumes, whose clips fill the slots that the first leaves empty. */
export const MICHAEL_MORE = [0x169f0400, 0x20250400, 0x169e0400, 0x16a00400, 0x1edf0400, 0x1ee20400] as const;
export const MICHAEL_BATTLE = "pkx_rinto_1101.fsys";
export const MICHAEL_SNAG = "pkx_rinto_1102.fsys";

const person = (entry: number) => ({ file: PEOPLE_ARCHIVE, entry });
const standing = (entry: number, idle: number) => ({ ...person(entry), idle });

const HOENN = "Pokémon Ruby and Sapphire";
const KANTO = "Pokémon FireRed and LeafGreen";

export const HEROES: readonly DiscHero[] = [
  {
    id: "wes",
    label: "Wes",
    from: "Pokémon Colosseum",
    // His battle model idles in a fighting pose.
    stand: { ...WES_FIELD, idle: 1 },
    battle: { file: WES_BATTLE },
    xd: { stand: null },
    ...COLOURINGS.wes,
  },
  {
    id: "brendan",
    label: "Brendan",
    from: HOENN,
    field: person(0x0d220400),
    battle: { file: "pkx_agb_m_a1.fsys" },
    xd: { field: null },
    ...COLOURINGS.brendan,
  },
  {
    id: "may",
    label: "May",
    from: HOENN,
    field: person(0x031e0400),
    battle: { file: "pkx_agb_f_a1.fsys" },
    xd: { field: null },
    ...COLOURINGS.may,
  },
  {
    id: "red",
    label: "Red",
    from: KANTO,
    field: person(0x0d270400),
    battle: { file: "pkx_akami_m_a1.fsys" },
    xd: { field: null },
    ...COLOURINGS.red,
  },
  {
    id: "leaf",
    label: "Leaf",
    from: KANTO,
    field: person(0x0d260400),
    battle: { file: "pkx_akami_f_a1.fsys" },
    xd: { field: null },
    ...COLOURINGS.leaf,
  },
  {
    id: "michael",
    label: "Michael",
    from: "Pokémon XD: Gale of Darkness",
    games: ["xd"],
    stand: standing(MICHAEL_FIELD, 3),
    battle: { file: "pkx_rinto_0101.fsys" },
    // His later outfit, with the Snag Machine.
    drawn: { stand: standing(MICHAEL_MORE[0], 3), battle: { file: MICHAEL_BATTLE } },
    ...COLOURINGS.michael,
  },
  {
    id: "rui",
    label: "Rui",
    from: "Pokémon Colosseum · Companion",
    games: ["colosseum"],
    playable: false,
    companion: true,
    stand: standing(0x0d4e0400, 0),
    battle: person(0x0d4e0400),
    ...COLOURINGS.rui,
  },
  {
    id: "bike",
    label: "Motorcycle",
    from: "Pokémon Colosseum · Vehicle",
    games: ["colosseum"],
    playable: false,
    vehicle: true,
    stand: standing(0x06af0400, 0),
    battle: person(0x06af0400),
    previewTextures: [0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 27, 28, 29, 30],
    ...COLOURINGS.bike,
  },
];
