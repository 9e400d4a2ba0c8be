import type { GameId } from "../../src/settings/games.ts";
import { dice } from "../bytes.ts";
import { allSpecies, speciesOf } from "../creatures/facts/facts.ts";
import { RETAIL_BOXES } from "./contents.ts";
import type { SavedPokemon, SavedShadow } from "./pokemon.ts";
import type { SaveContent } from "./saves.ts";

/** Saves of players far into their games. */

const one = (national: number, level: number, more: SavedPokemon = {}): SavedPokemon => ({
  species: speciesOf(national).id,
  level,
  ...more,
});
const shadow = (national: number, level: number, state: SavedShadow): SavedPokemon =>
  one(national, level, { shadow: state, ball: 1 + (state.id % 4), friendship: 0 });
const purified = (national: number, level: number, id: number, more: SavedPokemon = {}): SavedPokemon =>
  one(national, level, { shadow: { id, state: "purified" }, friendship: 140, ...more });

const LEFTOVERS = 200;
const METAL_COAT = 199;
const QUICK_CLAW = 183;
const TRAINED = { friendship: 255, evs: [84, 60, 72, 108, 90, 96] };
const FROM_MAY = { otName: "MAY", otId: 0x30f2_8d15 };

/** Pokémon of all kinds, each at a level that suits it; the same for the same seed. */
function assortedPokemon(count: number, seed: number): SavedPokemon[] {
  const roll = dice(seed);
  return Array.from({ length: count }, (_, index) => {
    const { id, stats } = allSpecies()[(seed * 30 + index * 37) % 386]!;
    const level = Math.round(stats.reduce((sum, stat) => sum + stat) / 12) - 8 + roll(12);
    return {
      species: id,
      level,
      rnd: roll(2 ** 32),
      ball: [4, 4, 3, 2, 12][roll(5)],
      ...(roll(3) ? {} : FROM_MAY),
    };
  });
}

/** Every slot taken, in the extra boxes too where the save has them. */
export function fullSave(game: GameId, extraBoxes = false): SaveContent {
  const boxes = Array.from({ length: extraBoxes ? 32 : RETAIL_BOXES[game] }, (_, box) =>
    assortedPokemon(30, box + 1),
  );
  return { party: assortedPokemon(6, 99), boxes, extraBoxes };
}

/** Those that evolve by trade, a shiny one, an edited one and an egg. */
const special = (): SavedPokemon[] => [
  one(64, 34),
  one(67, 36),
  one(93, 31),
  one(95, 30, { item: METAL_COAT }),
  one(130, 38, { shiny: true, ...FROM_MAY }),
  one(25, 50, { nickname: "Sparky", edited: true, ivs: [31, 31, 31, 31, 31, 31] }),
  one(175, 5, { nickname: "EGG", egg: true }),
];

const colosseum = (): SaveContent => ({
  party: [
    one(197, 46, { ...TRAINED, item: LEFTOVERS }),
    one(196, 45, TRAINED),
    purified(157, 44, 3, { nickname: "Cinder", item: QUICK_CLAW }),
    purified(181, 42, 6),
    shadow(244, 40, { id: 21, heart: 0.62, full: 13000 }),
    shadow(215, 43, { id: 27, heart: 0, full: 6000 }),
  ],
  dayCare: one(311, 22),
  boxes: {
    0: [
      shadow(296, 30, { id: 1, heart: 0.35 }),
      shadow(153, 30, { id: 2 }),
      shadow(164, 30, { id: 5, heart: 0.8 }),
      shadow(195, 30, { id: 8, heart: 0.1, full: 4000 }),
      shadow(200, 30, { id: 9, full: 4000 }),
      shadow(245, 40, { id: 23, full: 13000 }),
      shadow(214, 45, { id: 37, full: 7000, received: true }),
      purified(188, 32, 7),
      purified(185, 37, 19),
      purified(237, 39, 20),
    ],
  },
});

const xd = (): SaveContent => ({
  party: [
    one(135, 41, { ...TRAINED, nickname: "Bolt", item: LEFTOVERS }),
    purified(217, 40, 1, TRAINED),
    purified(229, 38, 14, { item: QUICK_CLAW }),
    purified(282, 39, 17),
    shadow(126, 36, { id: 52, heart: 0.62, full: 7000 }),
    shadow(334, 36, { id: 49, heart: 0, full: 6500 }),
  ],
  dayCare: one(27, 18),
  chamber: [one(1, 12), one(7, 12), one(4, 12), null, shadow(58, 28, { id: 31, heart: 0.5, full: 4000 })],
  boxes: {
    0: [
      shadow(37, 18, { id: 2, heart: 0.35, full: 2000 }),
      shadow(363, 17, { id: 3, full: 1500 }),
      shadow(179, 17, { id: 5, heart: 0.8, full: 1500 }),
      shadow(337, 25, { id: 28, heart: 0.1, full: 5000 }),
      shadow(123, 40, { id: 59, full: 8000 }),
      shadow(249, 50, { id: 73, full: 12000 }),
      shadow(131, 44, { id: 72, full: 6000, received: true }),
      purified(52, 24, 24),
      purified(100, 21, 29),
      purified(12, 31, 36),
    ],
  },
});

/**
 * The party ends with two Shadow Pokémon. Box 0 has the others, then purified ones; box 1 begins with those of
 * `special`; box 2 is full; the first extra box has twelve.
 */
export function playedSave(game: GameId): SaveContent {
  const own = game === "xd" ? xd() : colosseum();
  const boxes = {
    ...own.boxes,
    1: [...special(), null, null, null, null, null, ...assortedPokemon(14, 1)],
    2: assortedPokemon(30, 2),
    [RETAIL_BOXES[game]]: assortedPokemon(12, 3),
  };
  const counts = game === "xd" ? [76, 77] : [112, 113, 111];
  return { ...own, boxes, counts, extraBoxes: true, boxNames: { 0: "SNAGGED", 1: "FRIENDS" } };
}

/** What an earlier play listed for the packs' Pokémon in `fullyPlayedSave`. */
export const PACK_ROWS = { "zeta/foo": 252, "zeta/far": 1100 };

/** The same with all that a save may rely on: two packs' Pokémon and two of later generations are among the friends. */
export function fullyPlayedSave(game: GameId): SaveContent {
  const played = playedSave(game);
  const friends = [...special(), ...[252, 1100, 500, 800].map((species) => ({ species, level: 30 }))];
  return { ...played, boxes: { ...played.boxes, 1: friends } };
}
