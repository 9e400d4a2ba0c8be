/*
 * Checks an arrival's card at three levels: the lines made from a summary, the shrinking of its
 * sprite, and the whole card read from a disc. The first tests pass made-up names, so they need no
 * disc. The last one builds a disc and a data folder and changes the app's settings between its
 * calls, so its steps depend on their order.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { fullDisc } from "../../../world/index.ts";
import { savedPokemon } from "../../../world/saves/pokemon.ts";
import { png, pngUrl } from "../../formats/textures/png.ts";
import { useFolders } from "../../main/folders.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { pokedexList } from "../../pokedex/list/pokedex-list.ts";
import { toBase64 } from "../journal.ts";
import { summary } from "../summary.ts";
import { arrivalArt } from "./arrival-art.ts";
import { describeArrival } from "./arrival-card.ts";
import { arrivalLines, type CardNames } from "./arrival-show.ts";
import type { Arrival } from "./arrivals.ts";

/**
 * Each override aims at a rule: the line break must not split the nickname's line, slot 1 is
 * missing from the names below and falls back to the first ability, and 90 HP is 10 short of the
 * full 100. The empty trainer name shows as "?".
 */
const kadabra = {
  ...summary(
    "xd",
    savedPokemon("xd", { species: 64, level: 50, rnd: 3, otName: "", otId: 42, ivs: [0, 0, 0, 0, 0, 0] }),
  ),
  ...{ nickname: "A\r\nB", abilitySlot: 1, item: 7, hp: 90 },
  moves: [{ id: 33, dataId: 33, pp: 20, ppUps: 3 }],
};
/**
 * Equal base stats make the nature visible after evolving: 55 becomes 60 where it helps and 49
 * where it hurts.
 */
const EVEN = [50, 50, 50, 50, 50, 50];

test("the card's lines, in the game's order", () => {
  const names: CardNames = {
    species: (id) => ({
      name: `Mon${id}`,
      types: ["Psychic"],
      stats: EVEN,
      gender: 63,
      abilities: [{ slot: 0, name: `Skill${id}` }],
    }),
    move: () => ({ name: "Tackle", type: "Normal", pp: 35 }),
    item: () => "Leftovers",
  };
  // The order counts here, as the whole list is compared. The move's 56 is its 35 PP raised by
  // three PP Ups: 35 × 8 / 5.
  expect(
    arrivalLines({ summary: kadabra, names, kind: "shadowtrade", evolvesInto: 65, shadow: true }),
  ).toEqual(
    [
      ...[
        "kind shadowtrade",
        "from another player",
        "nickname A B",
        "species Mon64",
        "level 50",
        "gender F",
        "shiny 0",
      ],
      ...[
        "shadow 1",
        "nature Adamant",
        "nature-effect 1 3",
        "ability Skill64",
        "item Leftovers",
        "types Psychic",
        "hp 90",
      ],
      ...[
        "stats 100 44 35 112 75 110",
        "ivs 0 0 0 0 0 0",
        "evs 0 0 0 0 0 0",
        "ot ? 00042",
        "move Tackle|Normal|20|56",
      ],
      ...[
        "evolved-species Mon65",
        "evolved-types Psychic",
        "evolved-stats 110 60 55 49 55 55",
        "evolved-hp 100",
      ],
      "evolved-ability Skill65",
    ].map((line) => `show ${line}`),
  );
});

test("without the discs it goes by numbers", () => {
  const names: CardNames = { species: () => undefined, move: () => undefined, item: () => undefined };
  const lines = arrivalLines({
    summary: { ...kadabra, nickname: "" },
    names,
    from: "x".repeat(99),
    evolvesInto: 65,
  });
  // The long sender is cut to 80 characters. With the move unknown, its present PP of 20 also
  // serves as its most. An empty value still leaves the space after its key.
  const wanted = [
    `from ${"x".repeat(80)}`,
    "nickname #64",
    "gender -",
    "ability ?",
    "item Item #7",
    "types ",
    "move Move #33|Normal|20|20",
  ];
  expect(lines).toEqual(expect.arrayContaining(wanted.map((line) => `show ${line}`)));
  // Without the evolved species' stats and abilities, the card ends after its name and types.
  expect(lines.slice(-2)).toEqual(["show evolved-species #65", "show evolved-types "]);
});

test("a large sprite is made small without a fringe, and an unreadable one is left out", async () => {
  // Red columns between see-through green ones; the lower half all see-through.
  const rgba = new Uint8Array(384 * 256 * 4).map((_, at) => {
    // Counts bytes, four to a pixel: every other pixel is red, and only in the upper 128 rows.
    const red = at % 8 < 4 && at < 384 * 128 * 4;
    return (red ? [255, 0, 0, 255] : [0, 255, 0, 0])[at % 4]!;
  });
  const art = (await arrivalArt(pngUrl(png(384, 256, rgba))))!;
  // The width of 384 is halved to 192, so each pixel covers two by two. Half of that is opaque,
  // and 127.5 rounds to an alpha of 128. The green has no weight and leaves the red pure.
  expect([art.width, art.height, [...art.rgba.slice(0, 4)], [...art.rgba.slice(-4)]]).toEqual([
    192,
    128,
    [255, 0, 0, 128],
    [0, 0, 0, 0],
  ]);
  // No link, bytes that aren't a picture and a missing file all end in null rather than an error.
  for (const link of [null, "data:image/png;base64,AAAA", "file:///nowhere.png"])
    expect(await arrivalArt(link)).toBeNull();
});

test("an arrival's card names a pack's Pokémon, also of a pack that came since the last arrival", async () => {
  const data = mkdtempSync(join(tmpdir(), "arrival-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  useFolders({ data, resources: join(import.meta.dirname, "../../port") });
  const rom = await fullDisc("colosseum");
  useConfig(readPreferences({ rom, repo: join(data, "game") }));
  const nameOf = async (species: number) => {
    // The cast allows an arrival with just its game and data; the card's other fields stay
    // undefined.
    const arrival = { game: "colosseum", data: toBase64(savedPokemon("colosseum", { species })) } as Arrival;
    return (await describeArrival(arrival)).lines.find((line) => line.startsWith("show species"));
  };
  expect(await nameOf(25)).toBe("show species Pikachu");

  // Written only after the first card was made, so a list kept from then would not know the pack.
  const folder = join(data, "mods/pokemon/mine/spark");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "pokemon.json"), JSON.stringify({ name: "Spark", base: 25 }));
  const { packs } = await pokedexList(rom);
  expect(await nameOf(packs[0]!.speciesId)).toBe("show species Spark");
  // The other game was chosen while this one plays on.
  useConfig(readPreferences({ game: "xd" }));
  // With the other game chosen, the list isn't read again, and the name comes from the last one
  // kept for Colosseum.
  expect(await nameOf(packs[0]!.speciesId)).toBe("show species Spark");
});
