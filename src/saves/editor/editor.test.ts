/*
 * Runs the editor's two steps on memory cards made for the test, once for each game in `GAMES`,
 * and checks what gets written as well as what gets refused. `opened` puts a party on a card,
 * opens its first Pokémon and hands back a `save` that sends the opened values with some replaced.
 * Results are then read from the card again, since the editor's own answer doesn't show the stats,
 * PP or other copies. The last two tests need no card: they check the search for a personality and
 * the experience curves.
 */
import { existsSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { allSpecies } from "../../../world/creatures/facts/facts.ts";
import { cardWith, differences, GAMES } from "../../../world/saves/card-tests.ts";
import { editTables } from "../../../world/saves/edit-tables.ts";
import { type SavedPokemon, savedPokemon, wholePokemon } from "../../../world/saves/pokemon.ts";
import { GROWTH_RATES } from "../../generations/data-types.ts";
import { expAt, levelOf } from "../../rules/experience.ts";
import { playOnCard } from "../card-lock.ts";
import { layoutOf, XD } from "../layouts.ts";
import { cardCopies, readCard } from "../model/card.ts";
import { findPokemon } from "../model/places.ts";
import { FIRST_PLACE } from "../pokemon/identity.ts";
import { read } from "../pokemon/record.ts";
import { editPokemon, valuesOf } from "./edit-pokemon.ts";
import { openForEdit, saveEdit } from "./edit-save.ts";
import { personalityFor } from "./personality.ts";

const tables = editTables(true);
/**
 * HP 30 is below its full HP, so there is damage for an edit to carry over. The 255 HP EVs are
 * more than the editor gives, and pass its rule only while they stay 255.
 */
const eevee: SavedPokemon = { species: 133, level: 20, moves: [33, 39], hp: 30, evs: [255, 0, 0, 0, 0, 0] };

describe.each(GAMES)("in %s", (game) => {
  function opened(pokemon: SavedPokemon = eevee) {
    const card = cardWith(game, { party: [pokemon] });
    const open = openForEdit(card.folder, game, FIRST_PLACE, tables);
    // The whole opened record goes back, as `saveEdit` needs its place, identity and fingerprint.
    // Values left as they were are dropped as no change, so a test names only what it edits.
    const save = (values: object) =>
      saveEdit(card.folder, game, { ...open, values: { ...open.values, ...values } }, tables, {
        backups: card.backups,
      });
    // `put` writes the card without the editor, as a play in between would.
    return { ...card, open, put: card.save, save };
  }

  test("an edit is backed up, goes into every copy and gives the Pokémon true stats", async () => {
    const { folder, save } = opened();
    const [ivs, evs] = [
      [31, 0, 5, 9, 30, 31],
      [4, 252, 0, 0, 0, 252],
    ];
    // With another species, the ability, gender and look are checked against species 59, not
    // against Eevee. The empty nickname asks for the species' name.
    const values = {
      species: 59,
      nickname: "",
      level: 77,
      nature: 3,
      ability: 2,
      gender: "F",
      shiny: true,
      item: 200,
      friendship: 1,
      moves: [53, 33],
      ivs,
      evs,
      variant: 0x80,
    };
    const { result, backup } = await save(values);
    expect([result, existsSync(backup!)]).toMatchObject([
      { ...FIRST_PLACE, nickname: "ARCANINE", species: 59, edited: true },
      true,
    ]);
    // Nature follows from the personality, which the edit had to choose anew, so the expected
    // stats are worked out from the one it returned.
    const { stats, exp } = wholePokemon(game, { species: 59, level: 77, ivs, evs, rnd: result.identity.rnd });
    // The HP missing before the edit must be missing after it too, taken from the new full HP.
    const damage = wholePokemon(game, eevee).stats[0]! - 30;
    for (const { ctx } of cardCopies(folder, game).copies) {
      const { bytes } = findPokemon(ctx, result.identity)!;
      expect(valuesOf(game, bytes, tables)).toEqual({ ...values, nickname: "ARCANINE" });
      // Move 53 is new and starts with the PP in the tables. Move 33 went from the first slot to
      // the second and took its own PP along.
      expect(read(game, bytes)).toMatchObject({
        stats,
        exp,
        hp: stats[0]! - damage,
        moves: [{ pp: 15 }, { pp: 35 }],
      });
    }
  });

  test("only what was changed and the mark are written", () => {
    // XD leaves the hidden ability's bit set, and would have it count with the mark.
    const bytes = savedPokemon(game, { ...eevee, rnd: 2 });
    const { at } = layoutOf(game);
    const edited = editPokemon(game, bytes, { friendship: 3 }, tables);
    const strayBits = game === "xd" ? [XD.at.flags] : [];
    // Friendship is stored in two bytes, high one first, so a small number changes only the
    // second.
    expect(differences(bytes, edited)).toEqual([at.friendship + 1, at.flagAmari, ...strayBits]);
    const before = valuesOf(game, bytes, tables);
    expect(valuesOf(game, edited, tables)).toEqual({ ...before, friendship: 3 });
    const asEspeon = { species: 196, gender: before.gender };
    // Only an empty nickname renames it: a new species alone leaves the old name.
    expect(valuesOf(game, editPokemon(game, bytes, asEspeon, tables), tables).nickname).toBe("EEVEE");
  });

  test("what belongs to a generation that is turned off stays as it is", async () => {
    // The tables lack move 400, item 0x280 and species 420. The first Pokémon can still be edited,
    // as it has that move and item already; the second can't be opened at all.
    const party = [
      { ...eevee, moves: [33, 400], item: 0x280 },
      { species: 420, moves: [400] },
    ];
    const { folder, backups } = cardWith(game, { party });
    const bytesNow = () => {
      const { ctx } = cardCopies(folder, game).copies[0]!;
      return readCard(folder, game)!.party.flatMap((one) => (one ? [findPokemon(ctx, one)!.bytes] : []));
    };
    const before = bytesNow();
    expect(() => openForEdit(folder, game, { ...FIRST_PLACE, slot: 1 }, tables)).toThrow("can't be edited");
    const open = openForEdit(folder, game, FIRST_PLACE, tables);
    // Turning the moves round makes them a change, so the rule does run on move 400 and must
    // accept it as one it knew.
    const values = { ...open.values, level: 50, moves: open.values.moves.toReversed() };
    await saveEdit(folder, game, { ...open, values }, tables, { backups });
    const [edited, other] = bytesNow();
    const { moves, item } = read(game, before[0]!);
    expect(read(game, edited!)).toMatchObject({ level: 50, moves: moves.toReversed(), item });
    expect(other).toEqual(before[1]);
  });

  test("no change, and no value out of range, leads to a backup or a write", async () => {
    const { save, files, backups } = opened();
    const before = files();
    expect(await save({})).toMatchObject({ result: { edited: false }, backup: null });
    // Each row breaks one rule. Species 81 fails by the gender sent along from Eevee, so the row
    // for 410 sets the gender to get as far as the look. The EVs 252, 252 and 8 are each allowed,
    // but add up to 512.
    for (const [values, sentence] of [
      [{ species: 260 }, "doesn't have that Pokémon"],
      [{ species: 81 }, "Magnemite can't have that gender."],
      [{ level: 101 }, "from 1 to 100"],
      [{ level: "5" }, "from 1 to 100"],
      [{ nature: 25 }, "no such nature"],
      [{ ability: 1 }, "Eevee can't have that ability."],
      [{ item: 500 }, "that item"],
      [{ friendship: 256 }, "from 0 to 255"],
      [{ moves: [] }, "one to four"],
      [{ moves: [33, 33] }, "one to four"],
      [{ moves: [355] }, "those moves"],
      [{ ivs: [32, 0, 0, 0, 0, 0] }, "Each IV"],
      [{ evs: [252, 252, 8, 0, 0, 0] }, "Each EV"],
      [{ species: 410, gender: "", variant: 1 }, "stats of its own"],
    ] as const) {
      await expect(save(values)).rejects.toThrow(sentence);
    }
    // A refusal must come before the backup, so not even its folder may exist.
    expect([files(), existsSync(backups)]).toEqual([before, false]);
  });

  test("more EVs than the editor gives stay while others change", async () => {
    const { save, folder } = opened();
    const evs = [255, 0, 0, 0, 0, 252];
    await save({ evs });
    expect(openForEdit(folder, game, FIRST_PLACE, tables).values.evs).toEqual(evs);
  });

  test("a Shadow Pokémon keeps what its record knows it by", async () => {
    const { save, folder, open } = opened({ ...eevee, shadow: { id: 3, heart: 0.5 } });
    await expect(save({ shiny: true })).rejects.toThrow("A Shadow Pokémon keeps its species");
    await save({ level: 30, nickname: "  Dusk  " });
    // Neither level nor nickname asks for another personality, so the identity its record is found
    // by stays the same.
    const kept = { ...open.identity, shadow: true, shadowId: 3, heartPercent: game === "xd" ? null : 50 };
    expect(readCard(folder, game)!.party[0]).toMatchObject({
      ...kept,
      level: 30,
      nickname: "Dusk",
      edited: true,
    });
  });

  test("an egg, a running game and a Pokémon that has changed since are refused", async () => {
    expect(() => opened({ egg: true })).toThrow("Eggs can't be edited.");
    const { save, put, folder, open } = opened();
    await playOnCard(game, () =>
      expect(save({ level: 9 })).rejects.toThrow("Close the game to save changes"),
    );
    // The same personality at level 21 instead of 20: the fingerprint covers the whole record and
    // no longer matches.
    put(folder, game, { party: [{ ...eevee, rnd: open.identity.rnd, level: 21 }] });
    await expect(save({ friendship: 9 })).rejects.toThrow("has changed or left your save");
    await expect(saveEdit(folder, game, "junk", tables)).rejects.toThrow("has changed or left your save");
  });
});

test("Unown keeps its letter through a change of nature", () => {
  // Works the letter out apart from `unownLetter`: the lowest two bits of each byte, highest byte
  // first, as digits in base 4. For 0x93a751c2 they are 3, 3, 1 and 2, so 246, and 246 % 28 is 22.
  const letter = (rnd: number) =>
    [24, 16, 8, 0].reduce((sum, shift) => sum * 4 + ((rnd >>> shift) & 3), 0) % 28;
  for (let nature = 0; nature < 25; nature++) {
    // `personalityFor` may fall back to another letter when its search finds no match, which must
    // not happen for any of the 25 natures here.
    const rnd = personalityFor(0x93a7_51c2, { species: 201, nature, shiny: false, ratio: 255, trainer: 1 });
    expect([rnd % 25, letter(rnd)]).toEqual([nature, letter(0x93a7_51c2)]);
  }
});

test("each growth rate takes the experience that the games' Pokémon have", () => {
  expect(GROWTH_RATES.map((rate) => expAt(rate, 100))).toEqual([
    1e6, 600_000, 1_640_000, 1_059_860, 800_000, 1_250_000,
  ]);
  for (const [growth, rate] of GROWTH_RATES.entries()) {
    const species = allSpecies().find((one) => one.growth === growth)!.id;
    // Starts at 2 because one point less must give the level before. That pins the experience to
    // the very first point of its level.
    for (let level = 2; level <= 100; level++) {
      const { exp } = wholePokemon("xd", { species, level });
      expect([levelOf(rate, exp), levelOf(rate, exp - 1)]).toEqual([level, level - 1]);
    }
  }
});
