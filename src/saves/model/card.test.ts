/*
 * Reads, edits, damages and restores cards filled with made-up saves, and compares what comes back
 * with what was put there. The first group runs for each entry of `GAMES`, so its expected values
 * branch on `game`; the tests after it each concern a single case. A test builds its card with
 * `cardWith`, reads it as a model with `readCard`, and changes it through `editCard`, whose
 * callback works on the plain bytes of a copy. `newestCopy` and `cardCopies` look below the model,
 * where a test must see the bytes themselves.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test, vi } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { killable } from "../../../world/killed/killed.ts";
import { cardWith, differences, GAMES } from "../../../world/saves/card-tests.ts";
import { playedSave } from "../../../world/saves/played.ts";
import { savedPokemon, TRAINERS } from "../../../world/saves/pokemon.ts";
import { u16 } from "../../formats/bytes.ts";
import { backupSaves } from "../backups/backups.ts";
import { restoreBackup } from "../backups/restore.ts";
import { playOnCard } from "../card-lock.ts";
import { readCardSave } from "../dolphin/dolphin.ts";
import { cardFileName, RETAIL } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";
import { layoutOf } from "../layouts.ts";
import { moveSharedXdSave } from "../slots/shared-xd-save.ts";
import { cardCopies, editCard, newestCopy, readCard } from "./card.ts";
import { putInto, takeFrom } from "./changes.ts";
import type { SaveContext } from "./context.ts";
import { party } from "./party.ts";
import { allPlaces, findPokemon, isOccupied } from "./places.ts";
import { everyPokemon } from "./save-model.ts";
import { colosseumFlag } from "./shadows.ts";

const sideFiles = (folder: string) => readdirSync(folder).filter((name) => /boxes|shadows/.test(name));

describe.each(GAMES)("%s", (game) => {
  const played = () => cardWith(game, playedSave(game));
  // The Pokémon is looked up again in each context, since `editCard` runs a change on one copy
  // after another and each has its own bytes. The result `true` matters: without it the change is
  // dropped.
  const levelUp = (who: Parameters<typeof findPokemon>[1]) => (ctx: SaveContext) => {
    findPokemon(ctx, who)!.bytes[layoutOf(game).at.level]!++;
    return true;
  };

  test("a played save is read with its boxes, its Shadows in every state and what lies beside it", () => {
    const { folder } = played();
    const model = readCard(folder, game)!;
    expect(model).toMatchObject({
      game,
      trainer: TRAINERS[game].name,
      trainerId: TRAINERS[game].id,
      source: "card",
    });
    // Only `RETAIL[game]` of the 32 boxes are in the save itself. The others come from the side
    // files, and are gone when those can't be read.
    expect([model.saveCount, model.boxes.length]).toEqual([game === "xd" ? 77 : 113, 32]);
    expect([0, 2, 31].map((box) => model.boxes[box]!.name)).toEqual(["SNAGGED", "BOX 3", "BOX 32"]);
    expect(model.party.map((one) => one?.shadow)).toEqual([false, false, false, false, true, true]);
    // From the fourth member on: one ordinary Pokémon, then the two Shadows. A gauge of 0 is still
    // a Shadow's, so it must not be taken for null.
    expect(model.party.slice(3).map((one) => one?.heartPercent)).toEqual(
      game === "xd" ? [null, null, null] : [null, 62, 0],
    );
    const received = { shadow: true, traded: true, shadowId: 0x100, storyId: game === "xd" ? 72 : 37 };
    expect(model.boxes[0]!.pokemon[6]).toMatchObject({ ...received, area: "box", box: 0, slot: 6 });
    const flagged = (flag: "shiny" | "edited" | "egg") =>
      model.boxes[1]!.pokemon.findIndex((one) => one?.[flag]);
    expect([flagged("shiny"), flagged("edited"), flagged("egg")]).toEqual([4, 5, 6]);
    expect(readCardSave(folder, game).extraBoxPokemon).toBe(12);

    const { ctx } = newestCopy(folder, game)!;
    // Counts the occupied places that the model's own list leaves out.
    const elsewhere = allPlaces(ctx).filter(isOccupied).length - everyPokemon(model).length;
    expect(elsewhere).toBe(game === "xd" ? 5 : 1);
    expect(party(ctx).party[0]).toMatchObject({ item: 200, evs: [84, 60, 72, 108, 90, 96], variant: null });
  });

  test("a change touches its own bytes and the sums in every sound copy, and undone gives the same files", async () => {
    // With slot 0 damaged, XD has one sound copy left of its two, and Colosseum two of its three.
    const { folder, files } = cardWith(game, { ...playedSave(game), damaged: [0] });
    const before = { files: files(), ...cardCopies(folder, game) };
    const who = readCard(folder, game)!.party[1]!;
    expect(await editCard(folder, game, levelUp(who))).toBe(true);
    const after = cardCopies(folder, game);
    expect(after.copies.map(({ index }) => index)).toEqual(game === "xd" ? [1] : [1, 2]);
    // Places in the plain bytes that follow from the rest: XD's four sums at 0x08 to 0x17, and
    // Colosseum's 20-byte digest, which runs from 0x1dfec to the copy's end at 0x1e000. Without
    // them, one level byte is all that may differ.
    const isSum = (at: number) => (game === "xd" ? at >= 8 && at < 0x18 : at >= 0x1dfec);
    for (const [index, { ctx }] of after.copies.entries()) {
      expect(differences(ctx.plain, before.copies[index]!.ctx.plain).filter((at) => !isSum(at))).toHaveLength(
        1,
      );
    }
    // The first changed byte of the file lies past slot 0, so the damaged copy was left as it was.
    // For Colosseum the bound is 0x6000 + 0x1e000 = 0x24000, where slot 1 begins.
    expect(differences(after.data, before.data)[0]).toBeGreaterThan(0x6000 + layoutOf(game).save.size);
    // `who` still has the old level, so the search can't rest on it. The files can match to the
    // byte because storing a copy keeps its count and keys, and works out the sums from the plain
    // bytes alone.
    await editCard(folder, game, (ctx) => findPokemon(ctx, who)!.bytes[layoutOf(game).at.level]!--);
    expect(files()).toEqual(before.files);
  });

  test("nothing is backed up or written without a change, or when a change or its backup fails", async () => {
    const { folder, files } = played();
    const before = files();
    const who = readCard(folder, game)!.party[0]!;
    const options = { backUp: vi.fn() };
    // Two halves of one rule: a result without changed bytes is handed back but nothing is
    // written, and changed bytes without a result are dropped and give null.
    expect(await editCard(folder, game, () => "looked", options)).toBe("looked");
    expect(await editCard(folder, game, (ctx) => void levelUp(who)(ctx), options)).toBe(null);
    // The first copy takes the change and the second throws. The files stay the same only if all
    // copies are changed in memory before one is written.
    const failing = vi
      .fn(levelUp(who))
      .mockImplementationOnce(levelUp(who))
      .mockImplementationOnce(() => {
        throw new Error("Not this copy.");
      });
    await expect(editCard(folder, game, failing, options)).rejects.toThrow("Not this copy.");
    await playOnCard(game, () => expect(editCard(folder, game, levelUp(who), options)).rejects.toThrow());
    expect(options.backUp).not.toHaveBeenCalled();
    // The backup has to succeed before the first write, so its failure leaves the card untouched.
    const backUp = () => Promise.reject(new Error("No room."));
    await expect(editCard(folder, game, levelUp(who), { backUp })).rejects.toThrow("No room.");
    expect(files()).toEqual(before);
  });

  test("a form is its row in the launcher and its base in the save, and an older game's rows stay", async () => {
    // The launcher's rows differ by game: 750 is the attack form in XD but the speed form in
    // Colosseum. The second Pokémon has such a row as its stored species, which must be read as it
    // stands.
    const [attack, speed] = game === "xd" ? [750, 752] : [748, 750];
    const { folder } = cardWith(game, { party: [{ species: 410, variant: 1 }, { species: speed }] });
    await editCard(folder, game, (ctx) => putInto(ctx, savedPokemon(game, { species: attack, level: 9 })));
    expect(everyPokemon(readCard(folder, game)!).map(({ species }) => species)).toEqual([
      attack,
      speed,
      attack,
    ]);
    // A Pokémon's species is its first two bytes in both layouts, so `at` can be read directly.
    // The form that was put in is stored as 410, while the row that was already there isn't
    // converted.
    const { plain } = loadedSave(game, readFileSync(join(folder, cardFileName(game))));
    const stored = allPlaces(newestCopy(folder, game)!.ctx).slice(0, 3);
    expect(stored.map(({ at }) => u16(plain, at))).toEqual([410, speed, 410]);
  });

  test("a changed bank replaces the old one, and a backup brings both save and bank back", async () => {
    const { folder, backups } = played();
    const before = readCard(folder, game)!;
    const backup = backupSaves(folder, backups);
    // The box at index `RETAIL[game]` is the first one past the game's own, so this changes the
    // bank and not just the save.
    const take = (slot: number, backUp?: () => unknown) =>
      editCard(folder, game, (ctx) => takeFrom(ctx, before.boxes[RETAIL[game]]!.pokemon[slot]!), {
        backUp,
      });
    await take(0);
    expect(readCard(folder, game)!.boxes[RETAIL[game]]!.pokemon[0]).toBe(null);
    // Only what has just been backed up may go.
    expect(sideFiles(folder)).toHaveLength(3);
    await take(1, () => backupSaves(folder, backups));
    expect(sideFiles(folder)).toHaveLength(2);
    // With the folder gone, nothing left on the card can help the restore. The backup is older
    // than both removals, so both Pokémon return.
    rmSync(folder, { recursive: true });
    restoreBackup("id" in backup && backup.id, folder, backups);
    expect(readCard(folder, game)).toEqual(before);
  });

  test("side files that are damaged for a while are left alone, and count again when they are back", async () => {
    const { folder } = played();
    const before = readCard(folder, game)!;
    const kept = sideFiles(folder).map(
      (name) => [join(folder, name), readFileSync(join(folder, name))] as const,
    );
    // `with` returns a changed copy, so `kept` still holds the sound bytes for later.
    for (const [file, data] of kept) writeFileSync(file, data.with(0x40, 7));
    const without = readCard(folder, game)!;
    expect([without.boxes.length, without.boxes[0]!.pokemon[6]!.traded]).toEqual([RETAIL[game], false]);
    // An edit made meanwhile must not clear away side files that it can't read. It raises a party
    // member's level, which is why only the boxes are compared at the end.
    await editCard(folder, game, levelUp(before.party[0]!));
    expect(sideFiles(folder)).toHaveLength(2);
    for (const [file, data] of kept) writeFileSync(file, data);
    expect(readCard(folder, game)!.boxes).toEqual(before.boxes);
  });

  test("a card without a sound copy is no save, and a damaged file never reads as something else", async () => {
    const { folder, home } = cardWith(game, { damaged: [0, 1, 2] });
    for (const card of [folder, home]) {
      expect(readCard(card, game)).toBe(null);
      await expect(editCard(card, game, () => true)).rejects.toThrow("There is no save to change yet.");
    }
    const file = join(cardWith(game).folder, cardFileName(game));
    const read = (bytes: Uint8Array) => {
      writeFileSync(join(folder, cardFileName(game)), bytes);
      // A damaged file may give no save or the right trainer, but no other name.
      expect([undefined, TRAINERS[game].name]).toContain(readCard(folder, game)?.trainer);
    };
    await standsDamage(
      { bytes: readFileSync(file), read, runs: 40 },
      /^This save is damaged: it isn't the size/,
    );
  });
});

test("a launcher killed while it changes a save and its side files leaves the old set or the new", async () => {
  const module = new URL("../../../world/killed/trade-work.ts", import.meta.url).pathname;
  const atEveryChange = await killable(module, "moveAndReceive");
  const shadow = Buffer.from(savedPokemon("colosseum", { species: 200, shadow: { id: 9 } })).toString("hex");
  const seen = new Set<string>();
  await atEveryChange(
    () => {
      const { folder, home } = cardWith("colosseum", playedSave("colosseum"));
      return { place: folder, args: [home, folder, shadow] };
    },
    (folder) => {
      const model = readCard(folder, "colosseum")!;
      const traded = everyPokemon(model).filter((one) => one.traded).length;
      seen.add(`${model.boxes[3]!.pokemon.filter(Boolean).length} in the bank, ${traded} received`);
    },
  );
  // Both outcomes must turn up, so the kills have to fall on either side of the change. A mixed
  // state, such as 11 in the bank with 1 received, would add a third entry and fail.
  expect([...seen].sort()).toEqual(["11 in the bank, 2 received", "12 in the bank, 1 received"]);
}, 60_000);

test("an XD save takes its side files along from the card it shared", () => {
  const { folder, save, cards, backups, computer } = cardWith("colosseum", playedSave("colosseum"));
  const before = readCard(save(folder, "xd", playedSave("xd")), "xd");
  moveSharedXdSave(backups, computer);
  expect(readCard(join(cards.xd, "card-a"), "xd")).toEqual(before);
  // Both games' side files lay in this folder; only Colosseum's two may remain.
  expect(sideFiles(folder).map((name) => name.split("-")[0])).toEqual([
    "pokemon_colosseum",
    "pokemon_colosseum",
  ]);
});

test("Colosseum's flags tell which Shadows were met, snagged and purified", () => {
  const { plain } = newestCopy(cardWith("colosseum", playedSave("colosseum")).folder, "colosseum")!.ctx;
  const flags = (id: number) =>
    (["met", "snagged", "purified"] as const).filter((kind) => colosseumFlag(plain, kind, id).set);
  expect([3, 21, 37].map(flags)).toEqual([["met", "snagged", "purified"], ["met", "snagged"], []]);
});
