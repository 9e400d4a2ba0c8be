/**
 * The third generation's public names and figures, for every maker of the world. They come from Pokémon Showdown's
 * data (MIT, also the short descriptions), PokéAPI and veekun's pokedex; experience and effort are Platinum's.
 */
import { readFileSync } from "node:fs";
import type { GameId } from "../../../src/settings/games.ts";
import { NEW_LINE } from "../../discs/messages.ts";

/** By the games' type numbers. */
export const TYPES =
  "Normal Fighting Flying Poison Ground Rock Bug Ghost Steel ??? Fire Water Grass Electric Psychic Ice Dragon Dark".split(
    " ",
  );

/** The moves of TM01 to TM50 and HM01 to HM08. */
export const MACHINES = [
  264, 337, 352, 347, 46, 92, 258, 339, 331, 237, 241, 269, 58, 59, 63, 113, 182, 240, 202, 219, 218, 76, 231,
  85, 87, 89, 216, 91, 94, 247, 280, 104, 115, 351, 53, 188, 201, 126, 317, 332, 259, 263, 290, 156, 213, 168,
  211, 285, 289, 315, 15, 19, 57, 70, 148, 249, 127, 291,
];

/** The message of a thing is the one of its kind here, plus its number. */
export const NAME_IDS = {
  species: 1000,
  move: 2000,
  ability: 3100,
  abilityText: 3300,
  moveText: 4000,
  item: 5000,
};

/** A name as the games write it. */
export const capitals = (name: string): string => name.toUpperCase().replaceAll("É", "é");

/** A description in the lines of the games' text box. */
export const inLines = (text: string): string =>
  text.replaceAll("Pokemon", "POKéMON").replace(/(.{12,22}) /g, `$1${NEW_LINE}`);

function table<Row>(file: URL, row: (cell: (heading: string) => string) => Row): () => Row[] {
  let rows: Row[] | undefined;
  const read = () => {
    const [headings = [], ...lines] = readFileSync(file, "utf8")
      .split("\n")
      .filter(Boolean)
      .map((line) => line.split("\t"));
    return lines.map((cells) => row((heading) => cells[headings.indexOf(heading)] ?? ""));
  };
  return () => {
    rows ??= read();
    return rows;
  };
}

const words = (cell: string): string[] => cell.split(" ").filter(Boolean);
const numbers = (cell: string): number[] => words(cell).map(Number);
const digits = (cell: string): number[] => [...cell].map(Number);
const tuples = (cell: string): number[][] => words(cell).map((word) => word.split(":").map(Number));

/** In National order. Stats and effort: HP, Attack, Defense, Sp. Atk, Sp. Def, Speed. */
export const allSpecies = table(new URL("./species.tsv", import.meta.url), (cell) => ({
  national: Number(cell("national")),
  /** The games' own number. */
  id: Number(cell("id")),
  name: cell("name"),
  types: words(cell("types")),
  abilities: numbers(cell("abilities")),
  stats: numbers(cell("stats")),
  effort: digits(cell("effort")),
  gender: Number(cell("gender")),
  /** Medium fast, erratic, fluctuating, medium slow, fast, slow. */
  growth: Number(cell("growth")),
  catchRate: Number(cell("catchRate")),
  experience: Number(cell("experience")),
  friendship: Number(cell("friendship")),
  /** Tenths of a metre, and of a kilogram. */
  height: Number(cell("height")),
  weight: Number(cell("weight")),
  /** `into` is a National number. */
  evolutions: tuples(cell("evolutions")).map(([kind = 0, condition = 0, into = 0]) => ({
    kind,
    condition,
    into,
  })),
  /** 1 for each of `MACHINES` that it learns. */
  machines: digits(cell("machines")),
  eggMoves: numbers(cell("eggMoves")),
  levelUp: tuples(cell("levelUp")).map(([level = 0, move = 0]) => ({ level, move })),
}));

export type Species = ReturnType<typeof allSpecies>[number];

/** XD has two more, in its last rows, with what their grown forms learn. */
export function speciesIn(game: GameId): Species[] {
  if (game === "colosseum") return allSpecies();
  const young = (grown: number, own: Partial<Species>) => ({
    ...allSpecies()[grown - 1]!,
    evolutions: [],
    ...own,
  });
  return [
    ...allSpecies(),
    young(185, {
      national: 438,
      id: 413,
      name: "Bonsly",
      stats: [50, 80, 95, 10, 45, 10],
      catchRate: 255,
      height: 5,
      weight: 150,
    }),
    young(143, {
      national: 446,
      id: 414,
      name: "Munchlax",
      abilities: [53, 47],
      stats: [135, 85, 40, 40, 85, 5],
      catchRate: 50,
      height: 6,
      weight: 1050,
    }),
  ];
}

export function speciesOf(national: number): Species {
  const species = allSpecies()[national - 1] ?? speciesIn("xd").find((one) => one.national === national);
  if (!species) throw new Error(`The discs have no species ${national}.`);
  return species;
}

/** Moves 1 to 354. */
export const allMoves = table(new URL("./moves.tsv", import.meta.url), (cell) => ({
  id: Number(cell("id")),
  name: cell("name"),
  type: cell("type"),
  power: Number(cell("power")),
  accuracy: Number(cell("accuracy")),
  pp: Number(cell("pp")),
  priority: Number(cell("priority")),
  target: Number(cell("target")),
  chance: Number(cell("chance")),
  /** Equal for moves that work alike; not the games' own number. */
  effect: Number(cell("effect")),
  /** The row's flags from contact on. */
  flags: digits(cell("flags")),
  text: cell("text"),
}));

export const allAbilities = table(new URL("./abilities.tsv", import.meta.url), (cell) => ({
  id: Number(cell("id")),
  name: cell("name"),
  text: cell("text"),
}));

const allItems = table(new URL("./items.tsv", import.meta.url), (cell) => ({
  id: Number(cell("id")),
  name: cell("name"),
  price: Number(cell("price")),
  held: cell("held") === "1",
  only: cell("only"),
  text: cell("text"),
}));

export const itemsOf = (game: GameId) => allItems().filter(({ only }) => !only || only === game);
