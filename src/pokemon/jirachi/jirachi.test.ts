/*
 * Tests WISHMAKER Jirachi from the making of its bytes to its arrival in a GBA or Colosseum save.
 * The first tests call make, give, problem and readBonusDisc directly on built saves and discs.
 * The later ones send requests through a player without windows, whose dialog answers are set
 * beforehand, and then look at the files, the backups and the config. Several of those go through
 * a sequence in which each step relies on the save and config that the last one left.
 */
import { lstatSync, readdirSync, readFileSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { ciso } from "../../../world/discs/disc.ts";
import { bonusDisc } from "../../../world/handheld/bonus-disc.ts";
import { gbaSave } from "../../../world/handheld/gba.ts";
import { windowlessPlayer } from "../../../world/handheld/windowless-player.ts";
import { fullSave } from "../../../world/saves/played.ts";
import { colosseumSave, gciFile } from "../../../world/saves/saves.ts";
import { config } from "../../main/preferences.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { running } from "../../port/running/running.ts";
import { listBackups } from "../../saves/backups/backup-list.ts";
import { restoreBackup } from "../../saves/backups/restore.ts";
import { cardDirectory } from "../../saves/cards.ts";
import { savesRequests } from "../../saves/saves-requests.ts";
import { reachSave } from "../../trades/trade-access.ts";
import { gbaBackupFolder } from "../gba/gba-link.ts";
import { blocks, factsOf, partyOf } from "../handheld/gen3-save.ts";
import { le16, listOf } from "../handheld/little-endian.ts";
import { fromGba } from "../import/from-gba.ts";
import { readBonusDisc } from "./bonus-disc.ts";
import { builtIn } from "./gift.ts";
import { jirachiRequests } from "./jirachi-requests.ts";
import { colosseumSeed, give, make, problem } from "./wishmaker.ts";

/**
 * The places of the question's buttons, as receive.ts has them.
 */
const [CHOOSE, WITHOUT, CANCEL] = [0, 1, 2];
/**
 * The state is empty here, so the answer to receive-jirachi is its message alone and can be
 * compared whole.
 */
const player = () =>
  windowlessPlayer({ ...jirachiRequests({ state: () => ({}) as StateRecord }), ...savesRequests });
const partyOfSize = (size: number) => listOf(size, (slot) => ({ national: 1 + slot }));
/** Nobody closes the game and receives Jirachi within a second. */
function savedLongAgo(card: string): void {
  const time = new Date("2026-01-02");
  utimesSync(join(card, "pokemon_colosseum.dat"), time, time);
}
const same = (a: Uint8Array, b: Uint8Array) => Buffer.compare(a, b) === 0;

test("makes the known Jirachi from seed 0", () => {
  const { data } = make(builtIn(), 0);
  expect(fromGba(data).pokemon).toMatchObject({
    species: 409,
    nicknameText: "JIRACHI",
    otId: 20043,
    rnd: 0xe97e,
    ivs: [17, 19, 20, 13, 12, 16],
    item: 169,
    exp: 156,
    attest: [9, 3, 2, 2],
    moves: [
      { id: 273, pp: 10 },
      { id: 93, pp: 25 },
      { id: 156, pp: 10 },
    ],
    invalid: false,
  });
  // HP now and in full, then Attack, Defense, Speed, Sp. Atk and Sp. Def. With base stats of 100
  // at level 5, HP is floor((200 + 17) × 5 / 100) + 5 + 10 = 25 and Defense floor((200 + 20) × 5 /
  // 100) + 5 = 16. The nature is 0xe97e % 25 = 24, which changes no stat.
  expect(listOf(7, (i) => le16(data, 0x56 + i * 2))).toEqual([25, 25, 15, 16, 15, 15, 15]);
});

test.each([
  ["rs", [0x938, 0x3a8c], 0x3110],
  ["frlg", [0x5f8, 0x3a18], 0x309c],
  ["e", [0x988, 0x3b24], 0x31a8],
] as const)("gives a save of %s one Jirachi, in its newer copy alone", (game, seen, ribbons) => {
  // Five in the party leave the sixth slot free, and counter 21 makes the second copy, from 0xe000
  // on, the newer one.
  const before = gbaSave(game, { party: partyOfSize(5), counters: [20, 21] });
  const { buffer } = give(before, builtIn(), "");
  const after = blocks(buffer);
  expect(after.live.counter).toBe(21);
  // The expected seed is the checksum at 0xff6 of the eighth 0x1000-byte sector in the newer copy.
  // It is taken from the save before the gift, since giving rewrites sectors.
  expect(same(partyOf(after)[5]!, make(builtIn(), le16(before, 0xe000 + 7 * 0x1000 + 0xff6)).data)).toBe(
    true,
  );
  // Jirachi is number 385 in the National Pokédex, so its flag is bit 0 of byte (385 − 1) / 8 =
  // 48. Save block 2 has it as owned from 0x28 (0x58) and as seen from 0x5c (0x8c), and save block
  // 1 repeats seen twice.
  const flags = [
    after.sb2[0x58],
    after.sb2[0x8c],
    ...seen.map((at) => after.sb1[at + 48]),
    after.sb1[ribbons + 0x21],
  ];
  expect(flags).toEqual([1, 1, 1, 1, 1]);
  expect(same(buffer.subarray(0, 0xe000), before.subarray(0, 0xe000))).toBe(true);
  // This save now has both a full party and its Jirachi, and the party is what it is refused for.
  // The next line starts from a smaller party, so that the earlier gift is the reason.
  expect(problem(buffer, "")).toMatch(/^Your Pokémon party is full/);
  expect(problem(give(gbaSave(game), builtIn(), "").buffer, "")).toMatch(/^You already have been given/);
});

test("checks the save and its Game Pak as the disc did", () => {
  const ruby = gbaSave("rs");
  expect(problem(ruby, "AXPE")).toBe("");
  expect(problem(ruby, "PSAE")).toMatch(/isn't Ruby, Sapphire/);
  expect(problem(ruby, "AXVJ")).toMatch(/North American/);
  // BPEE is Emerald, a game that can have the gift, but this save is from Ruby or Sapphire.
  expect(problem(ruby, "BPEE")).toMatch(/isn't the game this save is from/);
  expect(problem(gbaSave("e", { party: [{ national: 1, language: 3 }] }), "")).toMatch(/North American/);
  // Cutting off 9 bytes moves every sector from its place.
  expect(problem(ruby.subarray(9), "")).toBe("The save file is corrupted.");
});

test("reads the gift from the Bonus Disc, and from no other", async () => {
  const { file } = player();
  const read = (bytes: Uint8Array) => readBonusDisc(file("bonus.iso", bytes));
  const disc = bonusDisc();
  // A gift holds functions, which can't be compared, so the Jirachi made from each with the same
  // seed are. The disc is read both plain and as a CISO.
  for (const image of [disc, ciso(disc)]) expect(make(read(image), 77)).toEqual(make(builtIn(), 77));
  // Each case spoils one thing. The last two reach the program: 0x9eb0 is in otId, which gives a
  // readable gift that isn't the known one, while 0x7bb is the instruction byte behind the ball's
  // number, at which giftOf fails. Both end in the same sentence.
  const refused: [Parameters<typeof bonusDisc>[0], string][] = [
    [{ gameId: "PC6J01" }, "another region's Bonus Disc"],
    [{ gameId: "GC6E01" }, "That isn't the Pokémon Colosseum Bonus Disc"],
    [{ tgc: (tgc) => tgc.u32(0, 1) }, "download program isn't there"],
    [{ tgc: (tgc) => tgc.u32(0x14, 0x7fffffff) }, "download program isn't there"],
    [{ tgc: (tgc) => tgc.u32(0x114, 0xffffff) }, "has no client.bin"],
    [{ program: (program) => program.u8(0x9eb0, 1) }, "isn't the North American one"],
    [{ program: (program) => program.u8(0x7bb, 0x21) }, "isn't the North American one"],
  ];
  for (const [choices, sentence] of refused) expect(() => read(bonusDisc(choices))).toThrow(sentence);
  await standsDamage({ bytes: disc, read, runs: 100 }, /Bonus Disc|can't be read as a GameCube disc/);
});

test("replaces a socket's save whole, after a backup, and never under a game", async () => {
  const { file, home, ask, presses, picks, beginTask } = player();
  await expect(ask("receive-jirachi", "2")).rejects.toThrow("Choose your save first.");
  const before = gbaSave("e");
  const real = file("emulator/e.sav", before);
  const save = join(home, "link.sav");
  // The socket is given a link, as emulators' folders often have, so that the link and the real
  // file can be told apart below.
  symlinkSync(real, save);
  config.gba.sockets[2] = { save, rom: "" };

  presses(CANCEL);
  expect(await ask("receive-jirachi", "2")).toEqual({ message: "" });
  // The save passes the first check, and a game from before turns up as the question is answered.
  // The check after the dialog has to refuse, leaving the file as it was.
  presses(WITHOUT, () => Object.assign(running, { adopted: true, storyGame: "xd" }));
  await expect(ask("receive-jirachi", "2")).rejects.toThrow("XD is still running from before");
  Object.assign(running, { adopted: false, storyGame: null });
  expect(same(readFileSync(real), before)).toBe(true);

  presses(CHOOSE);
  picks(file("bonus.iso", bonusDisc()));
  expect((await ask("receive-jirachi", "2")).message).toMatch(
    /^JIRACHI joined your party, holding a (Ganlon|Salac) Berry/,
  );
  expect(config.bonusDisc).toBe(join(home, "bonus.iso"));
  expect(factsOf(blocks(readFileSync(real))).party[1]!.nickname).toBe("JIRACHI");
  // The link is still a link, and the temporary file that stood beside the real save is gone.
  expect(lstatSync(save).isSymbolicLink()).toBe(true);
  expect(readdirSync(join(home, "emulator"))).toEqual(["e.sav"]);
  const [backup] = readdirSync(gbaBackupFolder());
  // The backup takes its name from the socket's path, link.sav, not from the file behind it.
  expect(backup).toMatch(/^link before WISHMAKER Jirachi \d{4}-\d\d-\d\dT[\d-]+Z\.sav$/);
  expect(same(readFileSync(join(gbaBackupFolder(), backup!)), before)).toBe(true);

  // Without putting the old save back, the Jirachi it already has would be refused before any
  // question.
  file("emulator/e.sav", before);
  // The remembered disc can't be read any more, so the player is asked again instead of being
  // stopped by it.
  file("bonus.iso", "no longer a disc");
  presses(WITHOUT, beginTask);
  await expect(ask("receive-jirachi", "2")).rejects.toThrow("Finish the current task");
  expect(same(readFileSync(real), before)).toBe(true);
});

test("gives each Colosseum trainer one Jirachi", async () => {
  const { ask, presses, save, saved } = player();
  const receive = () => ask("receive-jirachi-colosseum");
  presses(WITHOUT);
  await expect(receive()).rejects.toThrow("There's no Colosseum save yet");
  save("colosseum", fullSave("colosseum"));
  await expect(receive()).rejects.toThrow("make room for Jirachi");
  // A gift that found no room mustn't count, or the trainer could never receive one.
  expect(config.jirachiTrainers).toEqual([]);

  // A trainer ID with seed 0, so that the Jirachi is the one from the first test, with rnd 0xe97e.
  const trainerId = 0x9c419c41;
  expect(colosseumSeed(trainerId)).toBe(0);
  savedLongAgo(save("colosseum", { trainerId }));
  expect(await receive()).toEqual({ message: "JIRACHI is in your party, holding a Ganlon Berry." });
  expect(saved("colosseum")!.party[2]).toMatchObject({
    species: 409,
    rnd: 0xe97e,
    level: 5,
  });
  expect(config.jirachiTrainers).toEqual([trainerId]);

  await expect(receive()).rejects.toThrow("already been given");
  // With Jirachi traded away the save no longer holds it, so the refusal has to come from what the
  // config remembers.
  await reachSave("colosseum").tradeTake(saved("colosseum")!.party[2]!);
  await expect(receive()).rejects.toThrow("already been given");
  const given = config.jirachiSaves;
  // The trainer alone, without the record of the save's count and time, is enough for a refusal.
  config.jirachiSaves = {};
  await expect(receive()).rejects.toThrow("already been given");
  config.jirachiSaves = given;
  const [beforeGift] = listBackups().slice(-1);
  // The backup is from before the gift, so this trainer may receive Jirachi again although already
  // on the list.
  restoreBackup(beforeGift?.id, cardDirectory("colosseum"));
  expect(await receive()).toMatchObject({ message: expect.stringContaining("JIRACHI is in your party") });
  // Played on since.
  save("colosseum", { trainerId, counts: [6, 7, 8] });
  await expect(receive()).rejects.toThrow("already been given");
  // One from before the gift came back from Dolphin.
  save("colosseum", { trainerId, counts: [2, 3, 4] });
  expect(await receive()).toMatchObject({ message: expect.stringContaining("JIRACHI is in your party") });
  config.game = "xd";
  await expect(receive()).rejects.toThrow("Choose Pokémon Colosseum first");
});

test("a save from before the gift that was brought back can have Jirachi however long it is played on", async () => {
  const { ask, file, presses, save } = player();
  const trainerId = 77;
  const before = { trainerId, counts: [2, 3, 4] };
  // These counts are far beyond those at the time of the gift. Going by them alone, the save would
  // look like the one that got Jirachi, played on.
  const playOn = () => save("colosseum", { trainerId, counts: [20, 21, 22] });
  const receive = () => ask("receive-jirachi-colosseum");
  const received = { message: expect.stringContaining("JIRACHI is in your party") };
  savedLongAgo(save("colosseum", before));
  presses(1);
  expect(await receive()).toEqual(received);
  const [beforeGift] = listBackups();
  await ask("restore-saves", beforeGift?.id);
  playOn();
  expect(await receive()).toEqual(received);

  // An import from Dolphin brings back an older save too, and has to count like a restored backup.
  await ask("import-dolphin-save", [file("before.gci", gciFile(colosseumSave(before)))]);
  // The newest backup is the save that the import replaced, with its Jirachi.
  const [withJirachi] = listBackups();
  playOn();
  expect(await receive()).toEqual(received);
  // It still has its own.
  await ask("restore-saves", withJirachi?.id);
  await expect(receive()).rejects.toThrow("already been given");
});

test("a save that was brought back with its Jirachi gets no second one once that has left", async () => {
  const { ask, presses, save, saved } = player();
  save("colosseum");
  presses(1);
  await ask("receive-jirachi-colosseum");
  await ask("backup-saves");
  // Being brought back isn't enough for another gift: this backup was made after Jirachi came,
  // unlike those in the test above.
  await ask("restore-saves", listBackups()[0]?.id);
  await reachSave("colosseum").tradeTake(saved("colosseum")!.party[2]!);
  await expect(ask("receive-jirachi-colosseum")).rejects.toThrow("already been given");
});
