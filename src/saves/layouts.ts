import type { GameId } from "../settings/games.ts";

/** Where each game keeps what in a Pokémon and in a plain save. Everything is big-endian. */

export const PARTY_SIZE = 6;
export const BOX_SLOTS = 30;
/** A box is its name and then its Pokémon. */
export const BOX_NAME_SIZE = 0x14;
export const BOX_NAME_UNITS = 8;
/** A name's room holds these and the zero that ends it. */
export const NAME_UNITS = 10;
export const MOVE_SLOTS = 4;

/** In a Pokémon's `flagAmari` byte, whose top bit the games leave free: the launcher's editor changed it. */
export const EDITED_FLAG = 0x80;

/** The heart gauge of a Colosseum Pokémon that was purified, or never was a Shadow. */
export const PURIFIED_GAUGE = -100;

export const COLOSSEUM = {
  game: "colosseum",
  /** Of one Pokémon. */
  size: 0x138,
  at: {
    species: 0x00,
    rnd: 0x04,
    attest: 0x08,
    metLocation: 0x0c,
    metLevel: 0x0e,
    ball: 0x0f,
    otGender: 0x10,
    trainer: 0x14,
    otName: 0x18,
    nickname: 0x2e,
    nicknameOrg: 0x44,
    exp: 0x5c,
    level: 0x60,
    conditionAmari: 0x74,
    moves: 0x78,
    item: 0x88,
    hp: 0x8a,
    stats: 0x8c,
    evs: 0x98,
    ivs: 0xa4,
    friendship: 0xb0,
    contest: 0xb2,
    ranks: 0xb7,
    sheen: 0xbc,
    ribbons: 0xbd,
    ribbonSpare: 0xc9,
    pokerus: 0xca,
    egg: 0xcb,
    ability: 0xcc,
    invalid: 0xcd,
    flagAmari: 0xce,
    markings: 0xcf,
    pokerusDays: 0xd0,
    para1Amari: 0xd2,
    amari: 0xd4,
    shadowId: 0xd8,
    heartGauge: 0xdc,
    bankedExp: 0xe0,
    bankedFriendship: 0xe4,
    event: 0xf8,
  },
  /** In an unscrambled copy. */
  save: {
    size: 0x1e000,
    hero: 0x78,
    pc: 0xb90,
    dayCare: 0x8170,
    shadowRecords: 0x1b4ac,
    flags: 0x1be64,
    runStamp: 0x1df88,
    sideStamp: 0x1dfa8,
    heroStamp: 0x1dfc8,
  },
  record: { size: 0x18, species: 0x10, mark: 0x13, heartMaximum: 0x16 },
} as const;

export const XD = {
  game: "xd",
  size: 0xc4,
  at: {
    species: 0x00,
    item: 0x02,
    hp: 0x04,
    friendship: 0x06,
    metLocation: 0x08,
    amari: 0x0a,
    para1Amari: 0x0c,
    metLevel: 0x0e,
    ball: 0x0f,
    otGender: 0x10,
    level: 0x11,
    sheen: 0x12,
    pokerus: 0x13,
    markings: 0x14,
    pokerusDays: 0x15,
    flagAmari: 0x1a,
    flags: 0x1d,
    exp: 0x20,
    trainer: 0x24,
    rnd: 0x28,
    conditionAmari: 0x2c,
    event: 0x30,
    attest: 0x34,
    otName: 0x38,
    nickname: 0x4e,
    nicknameOrg: 0x64,
    ribbons: 0x7c,
    moves: 0x80,
    stats: 0x90,
    evs: 0x9c,
    ivs: 0xa8,
    contest: 0xae,
    ranks: 0xb3,
    shadowId: 0xba,
  },
  /** The bits of `at.flags`. The GameCube game leaves stray ones in the low five, the hidden ability's too. */
  flag: { egg: 0x80, secondAbility: 0x40, invalid: 0x20, hiddenAbility: 0x10 },
  strayBits: 0x1f,
  /** A deciphered pack's size, and places from the start of its section reserve 1. */
  save: { size: 0x27ff8, runStamp: 0x00, heroStamp: 0x20, sideStamp: 0x40 },
  record: {
    size: 0x48,
    /** How many the save's own table has. */
    count: 128,
    state: 0x00,
    /** Banked experience in the top 20 bits, the ball in bits 8 to 11. */
    banked: 0x04,
    ivs: 0x0b,
    box: 0x11,
    order: 0x13,
    bankedFriendship: 0x18,
    species: 0x1a,
    rnd: 0x1c,
    heartGauge: 0x24,
    trainerName: 0x28,
    id: 0x3e,
    revers: 0x40,
    mark: 0x43,
  },
  /** The Purify Chamber's sets: four ordinary Pokémon, then the Shadow one. */
  chamber: { sets: 9, size: 0x3d8, pokemon: 5 },
} as const;

/** From the start of the trainer's record, alike in both games; `shadowsMet` is XD's. */
export const HERO = { name: 0x00, trainerId: 0x2c, party: 0x30, shadowsMet: 0x938 } as const;
/** From the start of the day care's, alike in both games. */
export const DAY_CARE = { state: 0, pokemon: 8 } as const;

export type Layout = typeof COLOSSEUM | typeof XD;

export const layoutOf = (game: GameId): Layout => (game === "xd" ? XD : COLOSSEUM);

/** Of one Pokémon. */
export const SIZE: Readonly<Record<GameId, number>> = { colosseum: COLOSSEUM.size, xd: XD.size };

export const boxSize = (game: GameId): number => BOX_NAME_SIZE + BOX_SLOTS * SIZE[game];
