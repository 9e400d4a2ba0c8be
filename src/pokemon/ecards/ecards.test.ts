/*
 * Checks the e-Reader cards from the bits of a dump to the requests that the page sends. The first
 * test reads built cards directly, the second lists a folder against built save bodies, and the
 * third runs the request handlers for a player without a window. That last one is a single story:
 * its folder, pick and imported files carry over from step to step, so their order matters.
 */
import { existsSync, readFileSync, truncateSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { block, join as joined } from "../../../world/bytes.ts";
import { standsDamage } from "../../../world/damage.ts";
import { panelRecord, stadiumCard, trainerCard } from "../../../world/handheld/ecards.ts";
import { windowlessPlayer } from "../../../world/handheld/windowless-player.ts";
import { ecardNextFile } from "../../play/game-environment.ts";
import { readCard } from "./card.ts";
import { list } from "./card-folder.ts";
import { ecardRequests } from "./ecard-requests.ts";

/**
 * Puts the panel records one after another from 0x9a24 in a body of a save's size; their order
 * counts in the series 5 case below.
 */
const bodyWith = (...records: Uint8Array[]) => block(0x1dfd0).put(0x9a24, joined(...records)).bytes;

test("reads both kinds of card, and stands damaged dumps", async () => {
  const card = trainerCard({
    trainer: "\u3000ミナ",
    title: "カード\u337c\x01",
    series: 200,
    row: 2,
    column: 1,
    levels: ["", "Hard"],
  });
  // The wide space is trimmed, U+337C becomes "e+" and the control character is dropped. Number 10
  // is 2 * 4 + 1 + 1: row 2 and column 1, counted from 0, on a panel of four columns.
  expect(readCard(card)).toMatchObject({
    trainer: "ミナ",
    title: "カードe+",
    series: 200,
    number: 10,
    levelNames: ["", "Hard"],
  });
  // Fifteen letters fill the name's whole field, so no zero marks its end.
  expect(readCard(stadiumCard("Fifteen letters"))).toEqual({ kind: "stadium", name: "Fifteen letters" });
  // The right length, but without the maker's name inside.
  expect(readCard(new Uint8Array(2912))).toBeNull();
  // A card with one byte too many is no dump.
  expect(readCard(joined(card, [0]))).toBeNull();
  await standsDamage({ bytes: card, read: readCard }, /^$/);
});

test("lists a folder's cards with the levels that the save has won", () => {
  const { file, home } = windowlessPlayer({});
  file("cards/b.RAW", trainerCard({ trainer: "B", series: 2, row: 1, column: 2 }));
  file("cards/a.raw", trainerCard({ trainer: "A", series: 1, levels: ["Easy", "Hard"] }));
  file("cards/c.raw", trainerCard({ trainer: "C", series: 9 }));
  file("cards/.d.raw", stadiumCard("Hidden"));
  // Stretches an empty file to 3 GiB, like a camera's photo: it must be left out of the list, not
  // end it.
  truncateSync(file("cards/photo.raw", ""), 3 * 2 ** 30);
  const levels = (body?: Uint8Array) =>
    list(join(home, "cards"), body).map((card) => "won" in card && card.next);
  const first = panelRecord(
    1,
    [
      [0, 0, 0],
      [1, 0, 0],
    ],
    2,
  );
  const second = panelRecord(2, [
    [0, 1, 2],
    [1, 2, 1],
    [2, 1, 2],
  ]);
  // In file name order: A has won both its levels, B has level 1 next, and C's series 9 has no
  // record, so its first level is next. The hidden card and the photo give no entry.
  expect(levels(bodyWith(first, second))).toEqual([null, 1, 0]);
  // With the series 5 record in front, not even A's levels count as won, though its own record
  // follows.
  expect(levels(bodyWith(panelRecord(5, [], 4), first))).toEqual([0, 0, 0]);
  expect(levels()).toEqual([0, 0, 0]);
});

test("imports dumps under names that it lists, and tells the game the next card", async () => {
  const { file, home, ask, picks } = windowlessPlayer(ecardRequests);
  await expect(ask("ecard-next", "a.raw")).rejects.toThrow("Choose your e-Reader card folder first.");
  const own = file("cards/a.raw", trainerCard({ trainer: "A" }));
  picks(join(home, "cards"));
  await ask("ecard-choose-folder");
  // In turn a path and no bare name, a name without ".raw", a card that isn't there, and no
  // string.
  for (const junk of ["../cards/a.raw", "a", "b.raw", 5]) {
    await expect(ask("ecard-next", junk)).rejects.toThrow("That card isn't in your e-Reader card folder.");
  }
  await ask("ecard-next", "a.raw");
  // The game is given the card's full path, not its name.
  expect(readFileSync(ecardNextFile(), "utf8")).toBe(own);

  // An import without a single card must leave both the folder and the pick alone.
  const notes = file("notes.raw", "no card");
  picks(notes);
  expect(await ask("ecard-import")).toMatchObject({
    imported: 0,
    moved: false,
    folder: join(home, "cards"),
    next: "a.raw",
  });
  picks();
  expect(await ask("ecard-import")).toMatchObject({ imported: null });
  // Two cards need new names to be listed: "arena.bin" gains ".raw", and the leading dot of
  // ".dot.raw" becomes "_". The move to the launcher's folder also clears the pick.
  picks(file("arena.bin", stadiumCard("Arena")), notes, file(".dot.raw", stadiumCard("Dot")));
  expect(await ask("ecard-import")).toMatchObject({
    imported: 2,
    skipped: ["notes.raw"],
    moved: true,
    folder: join(home, "ecards"),
    next: "",
    cards: [{ file: "_dot.raw" }, { file: "arena.bin.raw" }],
  });
  // A second card of that name, and a new dump of the first.
  picks(file("more/arena.bin", stadiumCard("Harbour")), file("arena.bin", stadiumCard("Arena")));
  // Harbour finds its name taken by another card and becomes "arena.bin-2.raw", while Arena
  // replaces its own old dump. That makes three cards, with Harbour before Arena because "-" sorts
  // before ".".
  const { imported, cards } = await ask("ecard-import");
  expect([imported, cards.map((card) => "name" in card && card.name)]).toEqual([
    2,
    ["Dot", "Harbour", "Arena"],
  ]);
  await ask("ecard-next", "arena.bin.raw");
  await ask("ecard-next", null);
  expect(existsSync(ecardNextFile())).toBe(false);
});
