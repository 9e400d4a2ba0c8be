/*
 * Fills a home folder with handheld saves, a Game Pak, a BIOS, the Bonus Disc and e-card dumps.
 * `played` turns a trainer, a party and a range of species into contents that the writers of every
 * generation take, and those make the bytes. `furnish` has the whole set built before it writes
 * the first file, so a name that can't be spelled in a game's letters throws while the folder is
 * still untouched.
 */
import { join } from "node:path";
import { type Files, writeFiles } from "../files.ts";
import type { Furnish } from "../home/furnishing.ts";
import { bonusDisc } from "./bonus-disc.ts";
import { stadiumCard, trainerCard } from "./ecards.ts";
import { gamePak, gbaBios, gbaSave, type HandheldContents } from "./gba.ts";
import { gen4Save, gen5Save, threeDsSave } from "./later-saves.ts";
import type { HandheldPokemon } from "./pokemon.ts";

/** The games that the player grew up with: a save of every family, and the dumps that go with them. */

const FRIEND = { name: "Pip", id: 0x2b7d40c6 };

/** A player's game: these in the party, and most of the region's Pokémon in the first boxes. */
function played(
  name: string,
  id: number,
  party: (number | HandheldPokemon)[],
  [first, last]: [number, number],
): HandheldContents {
  // Both ends of the range count. Everything follows from the position, so each run gives the same
  // boxes: positions 5, 12, 19 and so on stay empty, levels run from 5 to 52, and position 20 is
  // the egg. Position 4 and every ninth after it come from the friend, unless the slot is empty.
  const caught = Array.from({ length: last - first + 1 }, (_, i) =>
    i % 7 === 5
      ? null
      : {
          national: first + i,
          level: 5 + ((i * 13) % 48),
          shiny: i % 37 === 8,
          egg: i === 20,
          from: i % 9 === 4 ? FRIEND : undefined,
        },
  );
  // Levels fall by three a slot, from 58 to 43 for a party of six, but a Pokémon that names its
  // own level keeps it. Three boxes hold 90 slots, so a range longer than that would lose its end.
  return {
    trainer: { name, id },
    party: party.map((one, slot) => ({
      level: 58 - slot * 3,
      ...(typeof one === "number" ? { national: one } : one),
    })),
    boxes: Object.fromEntries([0, 1, 2].map((box) => [box, caught.slice(box * 30, box * 30 + 30)])),
    boxNames: { 0: "KEEPERS" },
  };
}

/**
 * The evs go by HP, Attack, Defense, Speed and the two specials, so this one has 252 in each of
 * the first two.
 */
const swampert = { national: 260, nickname: "PUDDLE", item: 200, evs: [252, 252, 4, 0, 0, 0] };
/**
 * A card's trainer field is 80 bits, which is room for five letters. Their order sets the places
 * on the panel, four to a row: the fifth, Dace, gets row 1, column 0.
 */
const TRAINERS = ["Mirel", "Tovan", "Isko", "Renna", "Dace"];

const files = (): Files => ({
  "Games/GBA/Emerald.sav": gbaSave("e", {
    ...played("ROWAN", 0x51c31a2b, [swampert, 282, { national: 330, shiny: true }, 306, 334], [252, 330]),
    playTime: [142, 7],
  }),
  "Games/GBA/Emerald.gba": gamePak(),
  "Games/GBA/gba_bios.bin": gbaBios(),
  "Games/GBA/Sapphire.sav": gbaSave("rs", {
    ...played("ASTER", 0x0b7d9e04, [254, 350, 359], [290, 340]),
    playTime: [61, 48],
  }),
  ".config/retroarch/saves/FireRed.srm": gbaSave("frlg", {
    ...played("JUNO", 0x66f0035c, [6, 65, 143, 131, 94, 135], [1, 80]),
    playTime: [37, 30],
    inPokemonCenter: false,
  }),
  "Games/DS/Diamond.sav": gen4Save("dp", played("Lark", 0x2d4e7711, [392, 398, 405, 130], [387, 430])),
  "Games/DS/Platinum.sav": gen4Save(
    "pt",
    played(
      "Wren",
      0x7a0142d9,
      [395, 445, { national: 479, form: 2 }, 448, { national: 242, item: 234 }],
      [387, 470],
    ),
  ),
  "Games/DS/Black.sav": gen5Save(
    "bw",
    played("Ivo", 0x3391c0aa, [497, 530, 609, { national: 149, hidden: true }], [495, 570]),
  ),
  "Games/DS/White 2.sav": gen5Save("b2w2", played("Nell", 0x1c5e8803, [503, 571, 637, 181], [540, 620])),
  "Games/3DS/X/main": threeDsSave(
    "xy",
    played("Remy", 0x48aa20f7, [658, { national: 6, item: 660 }, 700, 681, 282], [650, 715]),
  ),
  "Games/3DS/Omega Ruby/main": threeDsSave(
    "oras",
    played("Tamsin", 0x5f026b31, [257, 373, 376, 384], [252, 335]),
  ),
  "Games/3DS/Moon/main": threeDsSave(
    "sm",
    played("Kai", 0x09d3f412, [730, { national: 26, form: 1, ability: "Surge Surfer" }, 778], [722, 780]),
  ),
  "Games/3DS/Ultra Sun/main": threeDsSave(
    "usum",
    played(
      "Sol",
      0x6e7720c8,
      [724, { national: 745, form: 1 }, 784, 25, { national: 212, moves: [163, 97, 211, 14] }],
      [722, 800],
    ),
  ),
  "Games/Bonus Disc.iso": bonusDisc(),
  "Games/e-Reader/stadium.raw": stadiumCard("Sunken Arena"),
  ...Object.fromEntries(
    TRAINERS.map((trainer, i) => [
      `Games/e-Reader/card-${i + 1}.raw`,
      trainerCard({ trainer, row: i >> 2, column: i & 3 }),
    ]),
  ),
});

export const furnish: Furnish = ({ home }) => {
  writeFiles(home, files());
  return { ecardFolder: join(home, "Games/e-Reader") };
};
