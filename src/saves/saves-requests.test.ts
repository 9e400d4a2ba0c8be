import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { standAlone, withHooks } from "../../world/alone.ts";
import { askerOf } from "../../world/asking.ts";
import { dialog } from "../../world/electron.ts";
import { cardsHome } from "../../world/saves/cards.ts";
import { cardSave, colosseumSave, gciFile } from "../../world/saves/saves.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../main/preferences.ts";
import { clearReportOffer, reportOffer } from "../main/reports/report-offer.ts";
import { sleep } from "../main/retry.ts";
import { slots } from "../main/tasks/task-slots.ts";
import { exclusive, playLabel } from "../main/tasks/tasks.ts";
import { running } from "../port/running/running.ts";
import type { GameId } from "../settings/games.ts";
import { listBackups } from "./backups/backup-list.ts";
import { localTime } from "./backups/backup-words.ts";
import { backupRoot } from "./backups/backups.ts";
import { activeSlot } from "./card-folders.ts";
import { currentSaveDirectory, makeSaveBackup } from "./cards.ts";
import { cardFileName } from "./files/card-files.ts";
import { savesRequests } from "./saves-requests.ts";
import { savesState } from "./saves-state.ts";
import { writeSlotInfos } from "./slots/slot-summary.ts";
import { useSlot } from "./slots/slots.ts";
import { spoilerFile } from "./stamps/run-stamp.ts";

let place: ReturnType<typeof cardsHome>;
let cards: string;
const slot = (number: number) => join(cards, number === 1 ? "card-a" : `card-a-${number}`);

beforeEach(() => {
  place = cardsHome();
  cards = place.cards.colosseum;
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  useFolders({ data: place.home, resources: place.home, downloads: place.home });
  useConfig(readPreferences({}));
  // The installed game keeps several saves.
  for (const game of ["game", "game-xd"]) {
    mkdirSync(join(place.home, game, "host"), { recursive: true });
    writeFileSync(join(place.home, game, "host", "saveslots.c"), "");
  }
});
afterEach(() => {
  Object.assign(running, { adopted: false, storyGame: null });
  slots.operation = null;
  slots.active = null;
  clearReportOffer();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  place.remove();
});

const ask = askerOf(savesRequests);
const answering = (response: number, meanwhile = () => {}) =>
  vi.spyOn(dialog, "showMessageBox").mockImplementation(async () => {
    meanwhile();
    return { response, checkboxChecked: false };
  });
const lastLine = () => activityLog.snapshot().at(-1)?.text;
const working = { kind: "build" as const, label: "Build", detail: "", percent: null, startedAt: 0 };

test("the page sees each save with its trainer and party, and the backups of the card in use", async () => {
  const run = { seed: "1A2B", options: 3, generations: 7 };
  place.save(slot(1), "colosseum", { party: [{ nickname: "EEVEE", level: 10 }], run });
  place.save(slot(3), "colosseum", { damaged: [0, 1, 2] });
  useSlot(3, "colosseum");
  await ask("backup-saves");
  const { saveSlots, backups, ...rest } = savesState();
  expect(rest).toEqual({ saveDirectory: slot(3), backupDirectory: backupRoot(), saveSlotsSupported: true });
  expect(saveSlots).toMatchObject([
    {
      slot: 1,
      active: false,
      hasSave: true,
      trainer: "WES",
      randomized: true,
      party: [{ nickname: "EEVEE", level: 10 }],
    },
    { slot: 3, active: true, hasSave: true },
  ]);
  expect(saveSlots[1]).not.toHaveProperty("trainer");
  expect(backups).toMatchObject([{ reason: "manual", source: slot(3), count: 2 }]);
  expect(readdirSync(backupRoot())).toHaveLength(2);

  writeSlotInfos("colosseum");
  const info = readFileSync(join(slot(1), "save-info.txt"), "utf8");
  expect(info).toBe("trainer=WES\ndetail=Randomizer · EEVEE Lv. 10\n");
  expect(existsSync(join(slot(3), "save-info.txt"))).toBe(false);
});

test("an XD save that can't leave the shared card is backed up there, not with every look at the page", async () => {
  useConfig(readPreferences({ game: "xd" }));
  const shared = place.save(slot(1), "xd");
  // Its own card lies on a drive that isn't there.
  mkdirSync(place.cards.xd);
  symlinkSync(join(place.home, "unplugged"), join(place.cards.xd, "card-a"));
  for (let refresh = 0; refresh < 3; refresh++) savesState();
  const reasons = () => listBackups().map(({ reason, source }) => [reason, source]);
  const own = join(place.cards.xd, "card-a");
  expect(reasons()).toEqual([["before-moving-xd-save", own]]);
  expect(lastLine()).toMatch(/^Could not move the XD save to XD's own memory card: /);
  await makeSaveBackup("before-play");
  expect(reasons()[0]).toEqual(["before-play", own]);
  mkdirSync(join(shared, "stray"));
  await expect(makeSaveBackup("before-play")).rejects.toThrow(
    "Memory card contains an unexpected folder: stray",
  );
});

test("an XD save that was backed up on the shared card is restored in XD, and never onto Colosseum's", async () => {
  place.save(slot(1), "xd", { trainer: "EARLY" });
  await ask("backup-saves");
  expect(savesState().backups).toEqual([]);
  useConfig(readPreferences({ game: "xd" }));
  place.save(savesState().saveDirectory, "xd", { trainer: "LATE" });
  answering(1);
  await ask("restore-saves", savesState().backups.at(-1)?.id);
  expect(savesState().saveSlots).toMatchObject([{ trainer: "EARLY" }]);
});

test.each([
  ["on its own card", "xd", "LATE"],
  ["still on the shared card", "colosseum", "LATE"],
  ["nowhere", null, "EARLY"],
] as const)("a backup of the shared card restores Colosseum's save; XD's lies %s", async (_, at, trainer) => {
  place.save(slot(1), "colosseum", { trainer: "WES" });
  place.save(slot(1), "xd", { trainer: "EARLY" });
  await ask("backup-saves");
  for (const name of ["PokemonXD.dat", "PokemonXD.stat"]) rmSync(join(slot(1), name));
  if (at) place.save(join(place.cards[at], "card-a"), "xd", { trainer: "LATE" });
  place.save(slot(1), "colosseum", { trainer: "RUI" });
  answering(1);
  await ask("restore-saves", savesState().backups[0]?.id);
  expect(savesState().saveSlots).toMatchObject([{ trainer: "WES" }]);
  // A save from Dolphin finds room.
  const file = join(place.home, "save.gci");
  writeFileSync(file, gciFile(colosseumSave({ trainer: "DOLPHIN" })));
  expect(await ask("import-dolphin-save", [file])).toMatchObject({ trainer: "DOLPHIN" });
  config.game = "xd";
  expect(savesState().saveSlots).toMatchObject([{ trainer }]);
});

test("a game without save slots always plays its first card; one whose drive is away, the card chosen last", () => {
  config.repo = join(place.home, "older");
  useSlot(3, "colosseum");
  expect(savesState().saveDirectory).toBe(slot(3));
  mkdirSync(join(config.repo, "host"), { recursive: true });
  expect(savesState()).toMatchObject({ saveDirectory: slot(1), saveSlotsSupported: false, saveSlots: [] });
});

test("saves are chosen, begun and deleted from the page", async () => {
  place.save(slot(1));
  expect(await ask("save-slot", "new", undefined)).toEqual({ slot: 2 });
  place.save(slot(2), "colosseum", { trainer: "SECOND" });
  expect(await ask("save-slot", "use", 1)).toEqual({ slot: 1 });
  expect(currentSaveDirectory()).toBe(slot(1));
  await expect(ask("save-slot", "use", "../2")).rejects.toThrow("That save is no longer there.");
  await expect(ask("save-slot", "rename", 1)).rejects.toThrow("Unknown save action.");

  const question = answering(0);
  expect(await ask("save-slot", "delete", 2)).toEqual({ cancelled: true });
  expect(question.mock.calls[0]?.at(-1)).toMatchObject({ message: "Delete save 2 (SECOND)?", cancelId: 0 });
  answering(1);
  const { backup } = (await ask("save-slot", "delete", 2)) as { backup: string };
  expect(existsSync(slot(2))).toBe(false);
  expect(lastLine()).toBe(`Deleted Pokémon Colosseum save 2. Backed up to ${backup}.`);
});

test("what a run made of one save's Pokémon is forgotten once another save is played, which may be of the same run", async () => {
  place.save(slot(1));
  place.save(slot(2));
  answering(1);
  await ask("backup-saves");
  const gci = join(place.home, "from-dolphin.gci");
  writeFileSync(gci, gciFile(colosseumSave()));
  const changes: [Parameters<typeof ask>[0], ...unknown[]][] = [
    ["save-slot", "use", 2],
    ["save-slot", "use", 1],
    ["restore-saves", savesState().backups[0]?.id],
    ["import-dolphin-save", [gci]],
    ["save-slot", "delete", 1],
  ];
  for (const change of changes) {
    writeFileSync(spoilerFile("colosseum"), "seed 00A3F29C\nshadow 1 296 252 snagged\n");
    await ask(...change);
    expect([change, existsSync(spoilerFile("colosseum"))]).toEqual([change, false]);
  }
});

test("the last save's backups can be restored after it was deleted, whichever slot it had", async () => {
  place.save(slot(1));
  place.save(slot(2), "colosseum", { trainer: "LONG" });
  answering(1);
  await ask("save-slot", "delete", 1);
  await ask("save-slot", "delete", 2);
  const { saveSlots, backups } = savesState();
  expect(saveSlots).toMatchObject([{ slot: 1, active: true, hasSave: false }]);
  await ask("restore-saves", backups[0]?.id);
  expect(savesState().saveSlots).toMatchObject([{ slot: 2, active: true, trainer: "LONG" }]);
});

test("each of several saves comes back that had one slot in turn, and the player reads which", async () => {
  place.save(slot(1));
  const question = answering(1);
  for (const trainer of ["LONG", "SHORT"]) {
    // The game's own New Game takes the first slot that is free.
    place.save(slot(2), "colosseum", { trainer });
    await ask("save-slot", "delete", 2);
  }
  place.save(slot(2), "colosseum", { trainer: "NEW" });
  await ask("save-slot", "use", 2);
  const { backups } = savesState();
  expect(backups.map(({ trainer }) => trainer)).toEqual(["SHORT", "LONG"]);
  await ask("restore-saves", backups[1]?.id);
  expect(question.mock.lastCall?.at(-1)).toMatchObject({
    message: "Restore this backup?",
    detail: expect.stringMatching(
      /^Trainer: LONG\nBacked up: .+ \(Backup\)\nReplaces: save 2 \(NEW\), saved .+\n\nWe'll back up/,
    ),
  });
  expect(savesState().saveSlots).toMatchObject([{ slot: 1 }, { slot: 2, active: true, trainer: "LONG" }]);
});

test("a new save leaves a deleted one's slot free, until there is no other", async () => {
  for (const number of [1, 2]) place.save(slot(number));
  answering(1);
  await ask("save-slot", "delete", 2);
  expect(await ask("save-slot", "new")).toEqual({ slot: 3 });
  for (let number = 3; number <= 99; number++) mkdirSync(slot(number));
  await ask("save-slot", "use", 1);
  expect(await ask("save-slot", "new")).toEqual({ slot: 2 });
});

test("a restored save says when it was saved, not when it was restored", async () => {
  const file = join(place.save(slot(1)), "pokemon_colosseum.dat");
  const time = new Date("2025-03-01T20:00:00Z");
  utimesSync(file, time, time);
  answering(1);
  await ask("save-slot", "delete", 1);
  await ask("restore-saves", savesState().backups[0]?.id);
  expect(savesState().saveSlots).toMatchObject([{ savedAt: time.getTime() }]);
});

test("a trade that the present save waits for keeps no deleted one away, and a failure leaves the present one in use", async () => {
  for (const number of [1, 2]) place.save(slot(number), "colosseum", { trainer: `SAVE${number}` });
  answering(1);
  await ask("save-slot", "delete", 2);
  const [deleted] = savesState().backups;
  const file = join(backupRoot(), deleted!.id, "files", "pokemon_colosseum.dat");
  const data = readFileSync(file);
  withHooks({
    settleTrades: async (game, replaced, change) => {
      if (replaced && activeSlot(game) === 1) throw new Error("Not settled.");
      return change();
    },
  });
  onTestFinished(standAlone);
  writeFileSync(file, "damaged");
  await expect(ask("restore-saves", deleted?.id)).rejects.toThrow("Backup verification failed");
  // Another backup helps, not a report of the log.
  expect(reportOffer()).toBeNull();
  expect(savesState()).toMatchObject({ saveDirectory: slot(1) });
  writeFileSync(file, data);
  await ask("restore-saves", deleted?.id);
  expect(savesState()).toMatchObject({ saveDirectory: slot(2), saveSlots: [{}, { trainer: "SAVE2" }] });
});

test("nothing is played before it is known which save comes next", async () => {
  for (const number of [1, 2, 3]) place.save(slot(number));
  answering(1);
  await ask("save-slot", "delete", 3);
  const [deleted] = savesState().backups;
  const plays: unknown[] = [];
  withHooks({
    settleTrades: async (_game, _replaced, change) => {
      plays.push(await exclusive("play", playLabel(), () => "played").catch(({ message }) => message));
      return change();
    },
  });
  onTestFinished(standAlone);
  await ask("save-slot", "use", 2);
  await ask("save-slot", "delete", 2);
  await ask("save-slot", "new");
  await ask("restore-saves", deleted?.id);
  // The deleted save's slot is chosen first.
  expect(plays).toEqual(Array(5).fill("Wait for the current task to finish, or stop it first."));
});

test("only a backup of the card in use is restored onto it", async () => {
  place.save(slot(1), "colosseum", { trainer: "OLD" });
  place.save(slot(2));
  await ask("backup-saves");
  const [own] = savesState().backups;
  place.save(slot(1), "colosseum", { trainer: "NEW" });
  answering(1);
  useSlot(2, "colosseum");
  await expect(ask("restore-saves", own?.id)).rejects.toThrow("Choose a backup for this memory card.");
  useSlot(1, "colosseum");
  expect(await ask("restore-saves", own?.id)).toMatchObject({ restored: 2 });
  expect(savesState().saveSlots[0]?.trainer).toBe("OLD");
});

test("deleted saves come back, in any order, each in the slot that it had", async () => {
  for (const number of [1, 2, 3]) place.save(slot(number), "colosseum", { trainer: `SAVE${number}` });
  await makeSaveBackup("manual");
  useSlot(3, "colosseum");
  answering(1);
  await ask("save-slot", "delete", 1);
  await ask("save-slot", "delete", 2);
  // All of the save in use, and what the others were at the end.
  const listed = () => savesState().backups.map(({ slot, reason }) => [slot, reason]);
  expect(listed()).toEqual([
    [2, "before-delete"],
    [1, "before-delete"],
    [3, "manual"],
  ]);
  for (const back of [1, 2]) {
    await ask("restore-saves", savesState().backups.find(({ slot }) => slot === back)?.id);
    expect(savesState()).toMatchObject({ saveDirectory: slot(back) });
  }
  expect(listed()).toEqual([
    [2, "before-delete"],
    [2, "manual"],
  ]);
  expect(savesState().saveSlots.map(({ trainer }) => trainer)).toEqual(["SAVE1", "SAVE2", "SAVE3"]);
});

const left = (game: GameId | null) => () =>
  void Object.assign(running, { adopted: game !== null, storyGame: game });
const building = () => {
  slots.operation = working;
};

test.each([
  ["a game left running", left("colosseum")],
  ["a task", building],
])("%s keeps its card as it is, also when it comes while a question is open", async (_, begin) => {
  place.save(slot(1));
  await ask("backup-saves");
  const [backup] = savesState().backups;
  const changes = [() => ask("save-slot", "delete", 1), () => ask("restore-saves", backup?.id)];
  const content = readFileSync(join(slot(1), "pokemon_colosseum.dat"));
  for (const change of changes) {
    answering(1, begin);
    await expect(change()).rejects.toThrow(/^(Close the game first|Stop the running game or task)/);
    // It runs now: nobody is even asked.
    const question = answering(1);
    question.mockClear();
    await expect(change()).rejects.toThrow();
    expect(question).not.toHaveBeenCalled();
    left(null)();
    slots.operation = null;
  }
  begin();
  await expect(ask("save-slot", "new")).rejects.toThrow(/^Close the game first/);
  expect(readFileSync(join(slot(1), "pokemon_colosseum.dat")).equals(content)).toBe(true);
  expect(readdirSync(backupRoot())).toHaveLength(1);
});

test("an import never goes onto the card of a game left running", async () => {
  const file = join(place.home, "save.gci");
  writeFileSync(file, gciFile(colosseumSave()));
  const question = answering(1, left("colosseum"));
  await expect(ask("import-dolphin-save", [file])).rejects.toThrow(/^Close Colosseum first/);
  expect(question).toHaveBeenCalledOnce();
  await expect(ask("import-dolphin-save", [file])).rejects.toThrow(/^Close Colosseum first/);
  expect(question).toHaveBeenCalledOnce();
  expect(existsSync(slot(1))).toBe(false);
});

test("an XD save on the shared card makes room for Colosseum's from Dolphin", async () => {
  place.save(slot(1), "xd", { trainer: "MICHAEL" });
  const file = join(place.home, "save.gci");
  writeFileSync(file, gciFile(colosseumSave()));
  answering(1);
  left("xd")();
  await expect(ask("import-dolphin-save", [file])).rejects.toThrow(/^Close XD first/);
  expect(readdirSync(slot(1)).sort()).toEqual(["PokemonXD.dat", "PokemonXD.stat"]);
  left(null)();
  expect(await ask("import-dolphin-save", [file])).toMatchObject({ trainer: "WES" });
  config.game = "xd";
  expect(savesState().saveSlots).toMatchObject([{ trainer: "MICHAEL" }]);
});

test("the XD save stays on the shared card until neither game runs", () => {
  place.save(slot(1), "xd");
  config.game = "xd";
  const own = join(place.cards.xd, "card-a");
  for (const game of ["colosseum", "xd"] as const) {
    left(game)();
    expect(currentSaveDirectory()).toBe(own);
    expect(existsSync(own)).toBe(false);
  }
  left(null)();
  expect(currentSaveDirectory()).toBe(own);
  expect(readdirSync(own).sort()).toEqual(["PokemonXD.dat", "PokemonXD.stat"]);
  expect(lastLine()).toMatch(
    /^Moved the XD save to XD's own memory card, .*card-a\. The shared card was backed up first to /,
  );
});

test("automatic backups can be off, a backup asked for never is", async () => {
  place.save(slot(1));
  place.save(slot(2));
  place.save(join(place.cards.xd, "card-a"), "xd");
  expect(await makeSaveBackup("after-play", "xd")).toMatchObject({ count: 2 });
  config.settings.autoBackups = false;
  expect(await makeSaveBackup("before-play")).toEqual({ skipped: true });
  expect(lastLine()).toBe("Saves not backed up before playing: automatic backups are off under Saves.");
  const backup = await makeSaveBackup("manual");
  expect(savesState().backups).toMatchObject([{ id: "id" in backup && backup.id }]);
  slots.active = { ...working, child: null };
  await expect(makeSaveBackup("manual")).rejects.toThrow(
    "Stop the running game or task before backing up saves.",
  );
});

test("a program that starts between two saves' backups only holds up the rest", async () => {
  for (const number of [1, 2, 3]) place.save(slot(number));
  const backup = makeSaveBackup("after-play");
  slots.active = { ...working, child: null };
  await sleep(20);
  expect(existsSync(backupRoot())).toBe(false);
  slots.active = null;
  expect(await backup).toMatchObject({ count: 2 });
  expect(readdirSync(backupRoot())).toHaveLength(3);
});

test("the player reads what an import brings before it replaces anything", async () => {
  place.save(slot(1));
  const folder = join(place.home, "Card A");
  mkdirSync(folder);
  writeFileSync(join(folder, "a.gci"), gciFile(colosseumSave({ trainer: "DOLPHIN", damaged: [1, 2] })));
  writeFileSync(join(folder, "b.gci"), gciFile(colosseumSave(), { code: "GC6P01" }));
  const question = answering(0);
  expect(await ask("import-dolphin-save", [folder])).toEqual({ cancelled: true });
  expect(question.mock.calls[0]?.at(-1)).toMatchObject({
    type: "warning",
    message: "Replace your Pokémon Colosseum save with this Dolphin save?",
    detail: [
      "a.gci",
      "Trainer: DOLPHIN",
      "Party: UMBREON, ESPEON",
      "",
      "Skipping b.gci (another region's Pokémon Colosseum save).",
      "",
      `Destination: ${slot(1)}`,
      `Replaces: save 1 (WES), saved ${localTime(savesState().saveSlots[0]!.savedAt!)}`,
      "",
      "Your current memory card will be backed up first. The original .gci file is kept.",
      "",
      "The newest 2 copies of this save could not be read, so the game will load the one before. Your most recent progress may be missing.",
    ].join("\n"),
  });
  answering(1);
  expect(await ask("import-dolphin-save", [folder])).toMatchObject({
    trainer: "DOLPHIN",
    file: "a.gci",
    directory: slot(1),
    skipped: [{ file: "b.gci" }],
  });

  const target = join(place.home, "out.gci");
  vi.spyOn(dialog, "showSaveDialog").mockResolvedValue({ canceled: false, filePath: target });
  expect(await ask("export-gci-save")).toEqual({
    file: "out.gci",
    trainer: "DOLPHIN",
    damaged: 2,
    ...{ extraBoxPokemon: 0, receivedPokemon: 0, laterPokemon: 0, packPokemon: 0 },
    retailBoxes: 3,
    randomized: false,
  });
  await expect(ask("import-dolphin-save", "a.gci")).rejects.toThrow("Choose a Dolphin .gci save file.");
  // Choosing another file helps, not a report of the log.
  expect(reportOffer()).toBeNull();
  vi.spyOn(dialog, "showOpenDialog").mockResolvedValue({ canceled: true, filePaths: [] });
  expect(await ask("import-dolphin-save", null)).toEqual({ cancelled: true });
});

test.each([
  ["colosseum", 3, {}],
  ["xd", 8, { code: "GXXE01", name: "PokemonXD" }],
] as const)(
  "an import into %s tells of Pokémon in boxes that Dolphin's game hasn't got",
  async (game, retail, header) => {
    config.game = game;
    const card = savesState().saveDirectory;
    const boxes = { [retail]: [{ species: 1 }, { species: 4 }] };
    place.save(card, game, { extraBoxes: true, boxes });
    const asked = async (save: Uint8Array) => {
      const file = join(place.home, "save.gci");
      writeFileSync(file, gciFile(save, header));
      const question = answering(0);
      question.mockClear();
      await ask("import-dolphin-save", [file]);
      return JSON.stringify(question.mock.calls[0]?.at(-1));
    };
    expect(await asked(cardSave(game))).toContain(
      `Dolphin's game has ${retail} PC boxes, so the 2 Pokémon in boxes ${retail + 1} to 32 of your save here will only be in its backup.`,
    );
    // Exported, and not saved in Dolphin since, it still knows them.
    expect(await asked(readFileSync(join(card, cardFileName(game))))).not.toContain("PC boxes");
  },
);

test("no other save takes the place of one that a trade has still to look at", async () => {
  for (const number of [1, 2]) place.save(slot(number), "colosseum");
  await makeSaveBackup("manual");
  const [backup] = savesState().backups;
  const file = join(place.home, "save.gci");
  writeFileSync(file, gciFile(colosseumSave()));
  const before = savesState();
  answering(1);
  withHooks({ settleTrades: () => Promise.reject(new Error("Not settled.")) });
  onTestFinished(standAlone);
  for (const action of ["new", "use", "delete"]) {
    await expect(ask("save-slot", action, 2)).rejects.toThrow("Not settled.");
  }
  await expect(ask("restore-saves", backup?.id)).rejects.toThrow("Not settled.");
  await expect(ask("import-dolphin-save", [file])).rejects.toThrow("Not settled.");
  expect(savesState()).toEqual(before);
});
