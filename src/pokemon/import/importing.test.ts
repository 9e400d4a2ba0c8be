/*
 * Runs the import from a picked file to the written save, with handheld saves built in memory and
 * a player without a window. `open` comes before `importPokemon` in each test, because the open
 * file is state that the import module holds between calls. Results, saves, backups and the words
 * of the refusals are checked. The last test writes no game save, so that it can meet the refusal
 * for a missing one.
 */
import { readFileSync, truncateSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { gbaSave } from "../../../world/handheld/gba.ts";
import { gen4Save, gen5Save } from "../../../world/handheld/later-saves.ts";
import { windowlessPlayer } from "../../../world/handheld/windowless-player.ts";
import { fullSave } from "../../../world/saves/played.ts";
import { config } from "../../main/preferences.ts";
import { running } from "../../port/running/running.ts";
import { listBackups } from "../../saves/backups/backup-list.ts";
import { backupRoot } from "../../saves/backups/backups.ts";
import { cardDirectory } from "../../saves/cards.ts";
import { cardCopies } from "../../saves/model/card.ts";
import { modelOf } from "../../saves/model/read-model.ts";
import { everyPokemon } from "../../saves/model/save-model.ts";
import type { GameId } from "../../settings/games.ts";
import { desk } from "../../trades/trades.ts";
import { importRequests } from "./import-requests.ts";
import { importClose, importOpen, importPokemon, importView } from "./importing.ts";

const party = (...slots: number[]) => slots.map((slot) => ({ area: "party", box: 0, slot }));
/**
 * Slot 1 is an egg, which can't come over, so a test that wants several good ones asks for slots
 * 0, 2 and 3.
 */
const EMERALD = { party: [{ national: 258 }, { national: 1, egg: true }, { national: 4 }, { national: 7 }] };

function player(game: GameId = "colosseum", settings = {}, rom = "colosseum.iso") {
  const one = windowlessPlayer(importRequests, { game, settings, rom });
  return {
    ...one,
    // The kind is the one asked for in the window. The bytes may be of another kind, which the
    // refusals further down make use of.
    open(bytes: Uint8Array, kind = "gba") {
      one.picks(one.file("my.sav", bytes));
      return importOpen({ window: null }, kind);
    },
  };
}

const backups = () => listBackups(backupRoot()).map(({ reason }) => reason);

// The same file is opened and imported from twice, to show that the save itself, and not the open
// file, tells what has come.
test.each(["colosseum", "xd"] as const)(
  "copies into %s after one backup, and nothing twice",
  async (game) => {
    const { open, save, saved, home } = player(game, { generationPokemon: [4, 6] });
    save(game);
    const black = gen5Save("bw", {
      party: [
        { national: 479, form: 2 },
        { national: 1, egg: true },
      ],
      boxes: { 23: [null, { national: 495, nickname: "Smug" }] },
    });
    await open(black);
    // Six places give four results. Slot 5 lies past the party's two and is passed over without a
    // word, and of the two malformed places just one leads to a Pokémon, which has come already by
    // then.
    const places = [...party(0, 1, 5), { area: "box", box: 23, slot: 1 }, "junk", { slot: -1 }];
    const { results, view } = await importPokemon(places);
    expect(results).toMatchObject([
      { ok: true, nickname: "ROTOM", area: "party", slot: 2 },
      { ok: false, message: "Eggs can't come over: hatch it first." },
      { ok: true, nickname: "Smug", slot: 3 },
      { ok: false, code: "already" },
    ]);
    // XD numbers these later species two higher than Colosseum: Rotom's form is 754 in one and 756
    // in the other.
    const step = game === "xd" ? 2 : 0;
    // The two that came take slots 2 and 3. The null in slot 4 shows that the repeated place added
    // nothing.
    expect(saved(game)!.party.slice(2, 5)).toMatchObject([
      { species: 754 + step },
      { species: 521 + step },
      null,
    ]);
    // The returned view is drawn up after the copying, so Rotom is marked at once. The egg still
    // has a summary although it can't come.
    expect(view.file!.party).toMatchObject([
      { already: true, canImport: false },
      { already: false, canImport: false, summary: { species: 1 } },
    ]);

    await open(black);
    expect((await importPokemon(party(0))).results).toMatchObject([
      { message: "It's in your save already." },
    ]);
    // The second import had nothing to write, so it made no second backup. The player's own file
    // must stay the same to the last byte.
    expect(backups()).toEqual(["before-import"]);
    expect(Buffer.compare(readFileSync(`${home}/my.sav`), black)).toBe(0);
  },
);

test("XD without Colosseum's disc takes nothing later, and names the disc rather than a setting that is on", async () => {
  const { open, save } = player("xd", { generationPokemon: [4, 6], battleRules: 6 }, "");
  save("xd");
  const needsDisc = /without your Pokémon Colosseum disc: choose Colosseum on the Play page/;
  // A Generation 4 save is refused as a whole when it is opened. The Generation 5 save below does
  // open, and each of its Pokémon is judged by itself.
  await expect(open(gen4Save("dp"), "ds")).rejects.toThrow(needsDisc);
  // The third is an old species with an old move and a later item. It may come without the item,
  // so the disc is named in its notes and not in its problems.
  const party = [{ national: 445 }, { national: 479, form: 2 }, { national: 25, item: 270, moves: [33] }];
  const { file } = await open(gen5Save("bw", { party }), "bw");
  const said = [expect.stringMatching(needsDisc)];
  const refused = { canImport: false, needsSetting: false, problems: said };
  expect(file?.party).toMatchObject([refused, refused, { canImport: true, notes: said }]);
});

test("brings the last of a full 3DS save too", async () => {
  const { open, save } = player();
  save("colosseum");
  await open(gbaSave("e", EMERALD));
  // These 965 empty places and the real one after them make 966, which is exactly `MOST_PLACES`: 6
  // + 32 × 30. A lower limit would cut off the last and leave no result.
  const before = Array.from({ length: 965 }, () => ({ area: "box", box: 0, slot: 29 }));
  expect((await importPokemon([...before, ...party(0)])).results).toMatchObject([{ ok: true }]);
});

test("brings no second one of a Pokémon that a trade has", async () => {
  const { open, save, saved } = player();
  save("colosseum");
  const { length } = everyPokemon(saved("colosseum")!);
  // The desk now claims whatever it is asked about, so the first Pokémon must be refused although
  // the save doesn't hold it.
  const isClaimed = vi.spyOn(desk(), "isClaimed").mockReturnValue(true);
  // Puts the real method back even when an expectation fails, as the desk is shared with the other
  // tests.
  onTestFinished(() => isClaimed.mockRestore());
  const { file } = await open(gbaSave("e", EMERALD));
  expect(file?.party[0]).toMatchObject({ canImport: false, problems: [expect.stringContaining("trade")] });
  expect((await importPokemon(party(0))).results).toMatchObject([{ ok: false }]);
  expect(everyPokemon(saved("colosseum")!)).toHaveLength(length);
});

test("stops at a full save", async () => {
  const { open, save } = player();
  const full = fullSave("colosseum");
  // Leaves a single free slot in the whole save.
  full.boxes![1]![4] = null;
  save("colosseum", full);
  await open(gbaSave("e", EMERALD));
  // Three are asked for and two results come back: "full" is one of the `STOPPING` codes, so the
  // third isn't tried.
  expect((await importPokemon(party(0, 2, 3))).results).toMatchObject([
    { ok: true, area: "box", box: 1, slot: 4 },
    { ok: false, message: "Your party and PC boxes are full." },
  ]);
});

test.each(["colosseum", "xd"] as const)("hundreds go into every copy of %s's save", async (game) => {
  const { open, save, saved } = player(game);
  save(game, { ...fullSave(game, true), boxes: {} });
  // The numbers run on from box to box, so all 360 differ: box 11, slot 29 holds 1 + 330 + 29 =
  // 360.
  const box = (number: number) =>
    Array.from({ length: 30 }, (_, slot) => ({ national: 1 + number * 30 + slot }));
  await open(
    gbaSave("e", { party: [], boxes: { ...Array.from({ length: 12 }, (_, number) => box(number)) } }),
  );
  const places = (await importView()).file!.boxes.flatMap(({ pokemon }) => pokemon);
  const before = everyPokemon(saved(game)!).length;
  // The first place is sent again at the end, so a repeat within one batch must be noticed as well
  // as one in a later import.
  const { results } = await importPokemon([...places, places[0]]);
  expect(results.filter(({ ok }) => ok)).toHaveLength(360);
  expect(results.slice(-2)).toMatchObject([{ area: "box", box: 11, slot: 29 }, { code: "already" }]);
  // A card keeps more than one copy of the save, and a copy left behind would lack the new Pokémon
  // if the game went back to it.
  for (const { ctx, count } of cardCopies(cardDirectory(game), game).copies) {
    expect(everyPokemon(modelOf(ctx, count, "card"))).toHaveLength(before + 360);
  }
  expect(backups()).toEqual(["before-import"]);
});

test("keeps the open file through refusals, and for its own game", async () => {
  const { open, picks, file, ask } = player();
  const openName = async () => (await importView()).file?.gameName;
  await open(gbaSave("e", EMERALD));
  await expect(open(gen4Save("dp"), "ds")).rejects.toThrow(/^Turn on Generation 4 Pokémon first/);
  // Asked for as a GBA save, the file gets past the first check and is refused after reading, so
  // the message starts with what it really is.
  await expect(open(gen4Save("dp"))).rejects.toThrow(/^That's a DS save\. Turn on/);
  await expect(open(new Uint8Array(0x80000), "bw")).rejects.toThrow("HeartGold and SoulSilver");
  const disc = file("disc.iso", "");
  // Stretches the empty file to the size of a disc image without writing that much data.
  truncateSync(disc, 3 * 2 ** 30);
  picks(disc);
  await expect(ask("save-import", "open", "3ds")).rejects.toThrow(
    /^disc\.iso isn't a GBA save .* wrong size\.$/,
  );
  picks(`${disc}.gone`);
  await expect(ask("save-import", "open", "gba")).rejects.toThrow("Can't read disc.iso.gone: ENOENT.");
  await expect(ask("save-import", "open", "constructor")).rejects.toThrow("No such kind of save.");
  await expect(ask("save-import", 7)).rejects.toThrow("No such import action.");
  // Picking nothing stands for a cancelled dialog, which must leave Emerald open.
  picks();
  await ask("save-import", "open", "gba");
  expect(await openName()).toBe("Emerald");

  await expect(importPokemon(party(0))).rejects.toThrow("There's no Colosseum save yet: play and save once");
  // With the game running, the same request is refused for another reason, and no longer for the
  // missing save.
  running.storyGame = "colosseum";
  await expect(importPokemon(party(0))).rejects.toThrow(
    "Colosseum is running: continue your save in it first",
  );

  // Choosing the other game hides the open file without closing it, so it is back as soon as
  // Colosseum is chosen again.
  config.game = "xd";
  expect(await openName()).toBeUndefined();
  await expect(importPokemon(party(0))).rejects.toThrow("Open a GBA, DS or 3DS save first.");
  config.game = "colosseum";
  expect(await openName()).toBe("Emerald");
  expect((await importClose()).file).toBeNull();
});
