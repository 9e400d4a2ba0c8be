/** The heroes' files of both discs. Each is made when it is first asked for. */
import type { GameId } from "../../src/settings/games.ts";
import { CAST } from "./cast.ts";
import { anyLook, type Look } from "./people/look.ts";
import { MOTIONS, snagThrow } from "./people/motions.ts";
import { BATTLE_SLOTS, battleModel, FIELD_CLIPS, fieldModel } from "./people/person-files.ts";
import type { RigOptions } from "./people/skeleton.ts";
import type { CycleKind } from "./vehicles/cycles.ts";
import { rideModel } from "./vehicles/ride-files.ts";

/**
 * The motions used by name below; the rest are reached through MOTIONS or the ready-made sets of
 * slots and clips.
 */
const { ready, leanIn, push, letGo, jump, nod, dance, stand } = MOTIONS;

/**
 * The keys must be names in CAST, because heroBattle looks the hero up by them. A line added here
 * puts one more battle model on both discs.
 */
const BATTLE_ARCHIVES = {
  wes: "pkx_ken_a1.fsys",
  brendan: "pkx_agb_m_a1.fsys",
  may: "pkx_agb_f_a1.fsys",
  red: "pkx_akami_m_a1.fsys",
  leaf: "pkx_akami_f_a1.fsys",
} as const;
export type Traveller = keyof typeof BATTLE_ARCHIVES;

/** One of the five whom both discs have. Only Wes can snag, and his hips are pinned. */
export const heroBattle = (id: Traveller, game: GameId, rig: RigOptions = {}): Uint8Array =>
  id === "wes"
    ? battleModel(CAST.wes, game, {
        slots: { ...BATTLE_SLOTS, 6: ready, 7: snagThrow(48) },
        rig: { hips: "pinned", ...rig },
      })
    : battleModel(CAST[id], game, { rig });

/**
 * For Michael's battle models and the last four of his field models.
 */
const BENT = { legs: "targets" } as const;

/**
 * By default he wears the machine. One archive in xdFiles passes the earlier look instead, while
 * another uses this function itself as its `make`, which works because `make` is called without
 * arguments.
 */
export const michaelBattle = (look: Look = CAST.michaelLater): Uint8Array =>
  battleModel(look, "xd", { rig: BENT });
/**
 * Names slots 0, 6 and 7 alone, whereas Wes's model lays his two over the whole of BATTLE_SLOTS.
 */
export const michaelSnag = (): Uint8Array =>
  battleModel(CAST.michaelLater, "xd", {
    slots: { 0: MOTIONS.stance, 6: ready, 7: snagThrow(80) },
    rig: BENT,
  });

/** By entry id. Only the second pushes crates; the fourth, whose legs the game bends, has motions of its own too. */
export const MICHAEL_FIELDS: readonly (readonly [id: number, make: () => Uint8Array])[] = [
  [0x16c90400, () => fieldModel(CAST.michael, "xd")],
  [
    0x169f0400,
    () =>
      fieldModel(CAST.michaelLater, "xd", {
        clips: { ...FIELD_CLIPS.xd, 31: leanIn, 32: push, 33: letGo, 34: jump },
      }),
  ],
  [0x20250400, () => fieldModel(CAST.michaelLater, "xd", { clips: { 3: stand } })],
  [0x169e0400, () => fieldModel(CAST.michael, "xd", { clips: { 3: stand, 14: nod, 60: dance }, rig: BENT })],
  ...[0x16a00400, 0x1edf0400, 0x1ee20400].map(
    (id) => [id, () => fieldModel(CAST.michael, "xd", { clips: { 3: stand }, rig: BENT })] as const,
  ),
];

/**
 * Wes is the rider in each; without a passenger he rides alone.
 */
export const motorcycle = (first: number, passenger?: Look): Uint8Array =>
  rideModel({ kind: "motorcycle", rider: CAST.wes, first, joints: 54, passenger });

/**
 * Later keys win over the spread, so the order matters: the two `undefined` lines take off
 * whatever hat and bag the borrowed look may bring.
 */
const SISTER: Look = {
  ...anyLook(3),
  size: 8.4,
  build: "child",
  hair: { ...CAST.michael.hair, style: "bun" },
  skin: CAST.michael.skin,
  hat: undefined,
  bag: undefined,
};

/**
 * `first` also decides who is aboard. With 85 the sister rides along; with 2 Michael is alone. A
 * new model with any other number above 2 gets her too.
 */
export const scooter = (kind: CycleKind, first: number, joints: number): Uint8Array =>
  rideModel({ kind, rider: CAST.michaelLater, first, joints, passenger: first > 2 ? SISTER : undefined });

/** A model with the archives that hold it: under an entry id, or else alone as a battle model. */
export type HeroFile = { archives: string[]; id?: number; make(): Uint8Array };

const PEOPLE = "people_archive.fsys";
const WORLD_MAP = "world_map.fsys";
const XD_MAP = "worldmap_char.fsys";
/**
 * The id must not be 0, since onDisc takes a falsy id for a battle model that stands alone.
 */
const bare = (id: number, archives: string[], make: () => Uint8Array): HeroFile => ({ id, archives, make });

/**
 * Entry 0x0c6b0400 is listed twice, with a `first` of 93 for the world map and 102 for the people,
 * so an id tells models apart only together with its archive.
 */
function colosseumFiles(): HeroFile[] {
  // Answers a function rather than a model, so listing the files builds nothing.
  const field = (look: Look) => () => fieldModel(look, "colosseum");
  return [
    bare(0x00f70400, ["field_common.fsys"], field(CAST.wes)),
    bare(0x0d220400, [PEOPLE], field(CAST.brendan)),
    bare(0x031e0400, [PEOPLE], field(CAST.may)),
    bare(0x0d270400, [PEOPLE], field(CAST.red)),
    bare(0x0d260400, [PEOPLE], field(CAST.leaf)),
    bare(0x0d4e0400, [PEOPLE], field(CAST.rui)),
    bare(0x06af0400, [PEOPLE], () => motorcycle(10)),
    bare(0x0c6b0400, [WORLD_MAP], () => motorcycle(93, CAST.rui)),
    bare(0x0c6b0400, [PEOPLE], () => motorcycle(102, CAST.rui)),
    bare(0x0c6c0400, [WORLD_MAP, "s1_out.fsys", PEOPLE], () => motorcycle(115)),
  ];
}

/**
 * An entry with several archives, such as 0x206f0400, stands for one model that is stored in each
 * of them. The three battle files carry no id.
 */
function xdFiles(): HeroFile[] {
  return [
    ...MICHAEL_FIELDS.map(([id, make]) => bare(id, [PEOPLE], make)),
    { archives: ["pkx_rinto_0101.fsys"], make: () => michaelBattle(CAST.michael) },
    { archives: ["pkx_rinto_1101.fsys"], make: michaelBattle },
    { archives: ["pkx_rinto_1102.fsys"], make: michaelSnag },
    bare(0x206d0400, [XD_MAP], () => scooter("scooter", 2, 77)),
    bare(0x206e0400, [XD_MAP], () => scooter("scooter", 85, 79)),
    bare(0x206f0400, [XD_MAP, "d3_out.fsys", PEOPLE], () => scooter("scooter", 2, 82)),
    bare(0x20700400, [XD_MAP], () => scooter("scooter", 85, 83)),
    bare(0x20710400, [XD_MAP], () => scooter("hover", 2, 77)),
    bare(0x20720400, [XD_MAP], () => scooter("hover", 2, 81)),
    bare(0x20730400, [XD_MAP], () => scooter("hover", 2, 84)),
  ];
}

/**
 * The five shared battle models come first, then what belongs to the one game.
 */
export const heroFiles = (game: GameId): HeroFile[] => [
  ...Object.entries(BATTLE_ARCHIVES).map(([id, archive]) => ({
    archives: [archive],
    // Object.entries gives its keys as plain strings; the cast holds because they come from
    // BATTLE_ARCHIVES.
    make: () => heroBattle(id as Traveller, game),
  })),
  ...(game === "xd" ? xdFiles() : colosseumFiles()),
];
