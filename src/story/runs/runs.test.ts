/*
 * Checks applying a run on made-up cards of each game, then the reading of spoiler logs and of the
 * teams that the game writes back. The card tests build a save folder, call applyRunToSave and
 * read every copy again, so they see what was stored and not just what was answered. The later
 * tests feed short texts to the parsers, with lines put in that must be skipped.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { block } from "../../../world/bytes.ts";
import { cardWith, GAMES } from "../../../world/saves/card-tests.ts";
import { worldStory } from "../../../world/story/test-story.ts";
import { u16 } from "../../formats/bytes.ts";
import { layoutOf } from "../../saves/layouts.ts";
import { cardCopies, editCard } from "../../saves/model/card.ts";
import { allPlaces } from "../../saves/model/places.ts";
import { colosseumRecordAt, xdRecord } from "../../saves/model/shadows.ts";
import { runOf, runStampAt } from "../../saves/stamps/run-stamp.ts";
import { applyRunToSave } from "./apply-run.ts";
import { parseRunTeams, runTeams } from "./run-teams.ts";
import { runSummary, spoilerMatches, spoilerText } from "./spoilers.ts";

/**
 * Options 19 is 16 + 2 + 1, and generations 7 is 4 + 2 + 1.
 */
const OLD = { seed: "00A3F29C", options: 19, generations: 7 };
const GEN_7_ALONE = { seed: "00000007", options: 2, generations: 64 };
/**
 * Shadow ids 1 and 2 are in the party as species 25 and 4, which is what freezing falls back on
 * without a log.
 */
const party = [{ species: 1 }, { species: 25, shadow: { id: 1 } }, { species: 4, shadow: { id: 2 } }];

describe.each(GAMES)("applying a run in %s", (game) => {
  // Backups go inside the made home folder, so a test can tell from that folder whether one was
  // made.
  function card(content: object) {
    const made = cardWith(game, { party, ...content });
    const backups = join(made.home, "backups");
    const at = layoutOf(game).record;
    /** For each copy its run, then species and mark of the two records. */
    const copies = () =>
      cardCopies(made.folder, game).copies.map(({ ctx }) => [
        runOf(ctx.plain, runStampAt(game, ctx.plain)),
        ...[1, 2]
          .map((id) => xdRecord(ctx, id) ?? ctx.plain.subarray(colosseumRecordAt(id)))
          .flatMap((record) => [u16(record, at.species), record[at.mark]]),
      ]);
    const apply = (run: typeof OLD | null, log = "") =>
      applyRunToSave(made.folder, run, { game, backups, log });
    return { ...made, backups, copies, apply };
  }

  test("each copy's snagged Shadow Pokémon are frozen by its own run: as logged, else as the save holds them", async () => {
    // National number 448, logged for id 2, has a different number inside each game.
    const lucario = game === "xd" ? 476 : 474;
    // The older copy has another seed, so the log doesn't match its run and its records must take
    // their species from the party.
    const { apply, copies } = card({ run: OLD, older: { run: { ...OLD, seed: "00000001" } } });
    const applied = await apply(
      GEN_7_ALONE,
      "seed 00A3F29C options 19 generations 7\nshadow 1 296 252 snagged\nshadow 2 153 448 snagged\n",
    );
    // Four records are frozen over the two copies, but the answer is the newest copy's alone, so
    // it counts 2.
    expect(applied).toMatchObject({ previous: OLD, run: GEN_7_ALONE, frozenCount: 2 });
    expect(existsSync(applied.backup ?? "")).toBe(true);
    // In the newest copy the logged 252 is stored as the game's own number 277. The older copy
    // keeps 25 and 4 as held.
    expect(copies().slice(0, 2)).toEqual([
      [GEN_7_ALONE, 277, 0xd2, lucario, 0xd2],
      [GEN_7_ALONE, 25, 0xd2, 4, 0xd2],
    ]);
    // Frozen records are passed over the second time, so the count is 0 and the species outlast
    // the removed run.
    expect(await apply(null)).toMatchObject({ run: null, frozenCount: 0 });
    expect(copies()[0]).toEqual([null, 277, 0xd2, lucario, 0xd2]);
  });

  test("one that was released can't be told without the log, and nothing changes", async () => {
    const { apply, files, folder, backups } = card({ run: OLD });
    // A species of 0 makes a place count as empty, so nothing in the save tells any more what id 2
    // was.
    await editCard(folder, game, (ctx) =>
      allPlaces(ctx)
        .filter(({ buffer, at }) => u16(buffer, at) === 4)
        .map(({ buffer, at }) => buffer.fill(0, at, at + 2)),
    );
    const before = files();
    const list = game === "xd" ? "Shadow Monitor" : "Snag List";
    await expect(apply(null)).rejects.toThrow(new RegExp(`can't tell which Pokémon .* in your ${list}\\.`));
    // Here the log names id 2 (65600 is 0x10000 + 64), so freezing succeeds and the refusal comes
    // later, when the stamp doesn't read back as the run asked for.
    await expect(apply({ ...OLD, options: 16 }, "seed 00A3F29C\nshadow 2 1 65600")).rejects.toThrow(
      "can't be kept in a save",
    );
    // Both refusals must come before the backup, so the files are the same and no backup folder
    // exists.
    expect([files(), existsSync(backups)]).toEqual([before, false]);
  });
});

test("the spoiler log is matched to its run and made readable", () => {
  // In turn: the seed alone, the full run, other options (531 is 19 + 512), small letters, and a
  // leading space. Only the first two fit.
  const heads = [
    "seed 00A3F29C",
    "seed 00A3F29C options 19 generations 7",
    "seed 00A3F29C options 531 generations 7",
    "seed 00a3f29c",
    " seed 00A3F29C",
  ];
  expect(heads.map((head) => spoilerMatches(head, OLD))).toEqual([true, true, false, false, false]);
  // The row line has no section and is dropped. 65600 means pack 64, which isn't in the list
  // below, and 65601 means pack 65, Spark.
  const log =
    "seed 00A3F29C\nextra 90 25 25 snagged\nrow 1 2 3\nshadow 1 25 65600\ngift 808 65601\nstarter 25 25\n";
  expect(
    spoilerText(
      log,
      { species: [{ national: 25, name: "Pikachu" }], packs: [{ packId: 65, name: "Spark" }] },
      "xd",
    ).split("\n\n"),
  ).toEqual([
    "Pokémon XD: Gale of Darkness randomizer: seed 00A3F29C",
    "Starter\n  Pikachu is now Pikachu",
    "Gifts and trades\n  #808 is now Spark",
    "Shadow Pokémon\n  Pikachu is now a Pokémon of a pack that isn't here now",
    "Extra Shadow Pokémon\n  Pikachu (snagged)\n",
  ]);
  // The packs option is named last, and generations 7 gives the first three.
  expect(runSummary({ ...OLD, options: 1 + 64 + 128 + 512 }, "xd")).toBe(
    "Seed 00A3F29C · Starter, No repeats, Pokémon packs · Gen 1, Gen 2, Gen 3",
  );
});

test("a run's teams are the disc's but for what the game wrote, and lines that fit no form are skipped", async () => {
  // Row 900 holds species 25 at level 9, and ddpk 90 points to it. "row 1 00" is too short and
  // "dtnr 2 0 1" has too few numbers, so both must be skipped.
  const xd = (await worldStory("xd"))();
  const hex = ({ bytes }: { bytes: Uint8Array }) => Buffer.from(bytes).toString("hex");
  const lines = [
    "storyteams 1 xd deck 1",
    "key a b",
    `row 900 ${hex(block(0x20).u16(0, 25).u8(2, 9))}`,
    "row 1 00",
    `ddpk 90 ${hex(block(0x18).u16(6, 900))}`,
    "dtnr 1 6 1 90 91 0 0 0",
    "dtnr 2 0 1",
  ];
  expect(parseRunTeams(lines.join("\n"))).toBeNull();
  // Windows line ends and a seed in small letters must parse the same.
  const file = parseRunTeams([...lines, "run 00a3f29c 19 7"].join("\r\n"))!;
  expect(file).toMatchObject({ run: OLD, key: "a b" });
  const added = { species: 25, level: 9, shadow: 90 };
  const teams = runTeams(xd, [file]);
  expect(teams).toMatchObject({ decks: [1], shadows: { 90: added } });
  // Slot 1 falls back to the disc's row, 90 is the added Shadow Pokémon, and 91 is null because no
  // ddpk line describes it.
  expect(Object.values(teams.trainers)).toMatchObject([
    [{ species: xd.trainers[0]!.team[0]!.species }, added, null, null, null, null],
  ]);
});
