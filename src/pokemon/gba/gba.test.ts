/*
 * Tests the GBA files from reading a dump to what the game is told, using made-up saves and dumps
 * and a player without a window. Requests go through `gbaRequests`, and their effect is read from
 * the preferences, the status, its sentence and the environment variables. The steps of the long
 * test build on each other: each starts from the files and settings the one before left, so they
 * can't be reordered freely.
 */
import { rmSync, symlinkSync, truncateSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { gamePak, gbaBios, gbaSave } from "../../../world/handheld/gba.ts";
import { windowlessPlayer } from "../../../world/handheld/windowless-player.ts";
import { config, savedPreferences } from "../../main/preferences.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { checkBios, checkGamePak } from "./dumps.ts";
import { findSaves, searchFolders } from "./found-saves.ts";
import { gbaBackupFolder, gbaEnvironment, gbaStatus } from "./gba-link.ts";
import { gbaRequests } from "./gba-requests.ts";
import { standing } from "./page/gba-words.ts";

function player() {
  const one = windowlessPlayer(gbaRequests({ state: () => ({}) as StateRecord }));
  function choose(kind: string, socket: unknown, path: string) {
    one.picks(path);
    return one.ask("choose-gba-file", kind, socket);
  }
  return { ...one, choose };
}

/**
 * A function, so that each call sees the settings and files as they are at that moment.
 */
const environment = () => gbaEnvironment(config.gba, { gbaAutoPower: false, gbaVolume: 35 });
const sentence = () => standing(gbaStatus()).sentence;

test("names dumps, warns of strange ones and refuses what is none", () => {
  const { file } = player();
  const pak = (...args: Parameters<typeof gamePak>) => checkGamePak(file("a.gba", gamePak(...args)));
  // `toEqual` also proves that there is no warning: a text there would be an extra key.
  expect(pak("AXVE", "POKEMON RUBY")).toEqual({
    title: "POKEMON RUBY",
    code: "AXVE",
    name: "Pokémon Ruby (English)",
  });
  expect(pak("BPED")).toMatchObject({
    name: "Pokémon Emerald (German)",
    warning: expect.stringContaining("English"),
  });
  expect(pak("BPGX")).toMatchObject({ name: "Pokémon LeafGreen (X)" });
  // The title stops at "EMER" because its field holds twelve characters.
  expect(pak("PSAE")).toEqual({ title: "POKEMON EMER", code: "PSAE", name: "e-Reader", ereader: true });
  // With an empty title, the code serves as the name.
  expect(pak("AMKE", "")).toMatchObject({
    name: "AMKE",
    warning: expect.stringContaining("isn't a Pokémon game"),
  });
  expect(checkGamePak(file("b.gba", gamePak().subarray(0, 0xb2)))).toEqual({
    error: "b.gba isn't a GBA game.",
  });

  expect(checkBios(file("a.bin", gbaBios()))).toMatchObject({
    name: "GBA BIOS",
    warning: expect.any(String),
  });
  // The size is right, so it is the missing branches at the start that refuse it.
  expect(checkBios(file("a.bin", new Uint8Array(16384)))).toEqual({ error: "a.bin isn't a GBA BIOS." });
});

test("keeps the chosen files, and tells the game those that can be used", async () => {
  const { file, choose, ask } = player();
  const [save, rom, bios] = [
    file("e.sav", gbaSave("e")),
    file("e.gba", gamePak()),
    file("bios.bin", gbaBios()),
  ];
  await choose("bios", undefined, bios);
  // A BIOS alone sends no variables, not even its own: they are set only when a socket has
  // something to use.
  expect(environment()).toEqual({});
  expect(sentence()).toMatch(/^Choose your save to link a GBA/);
  await expect(choose("rom", "3", rom)).rejects.toThrow("Choose the save first.");

  const fireRed = file("fr.sav", gbaSave("frlg", { inPokemonCenter: false }));
  // The socket is a number here and a string elsewhere: both are accepted.
  await ask("use-gba-save", 3, fireRed);
  await expect(ask("use-gba-save", 2, fireRed)).rejects.toThrow("That save is on socket 3 already");
  // To a Mac it is the same file.
  const inCapitals = file("FR.SAV", gbaSave("frlg"));
  // The platform is replaced only for this request, and restored before the steps that follow.
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  await expect(ask("use-gba-save", 2, inCapitals)).rejects.toThrow("That save is on socket 3 already");
  platform.mockRestore();
  expect(sentence()).toMatch(/^The game will see your GBA, but won't link yet\. Save inside/);
  // An Emerald Game Pak is accepted beside a FireRed save, since choosing compares nothing. The
  // mismatch would only show in the status, and the next line ends it by changing the save while
  // the Game Pak stays.
  await choose("rom", "3", rom);
  await choose("save", "3", save);
  expect(savedPreferences().gba).toEqual({ bios, sockets: { 3: { save, rom } } });
  expect(environment()).toEqual({
    TEKO_GBA3_SAVE: save,
    TEKO_GBA3: rom,
    TEKO_GBA_BIOS: bios,
    TEKO_GBA_POWER: "manual",
    TEKO_GBA_VOLUME: "35",
    TEKO_GBA_BACKUPS: gbaBackupFolder(),
  });

  // Emerald would take a Sapphire save for a broken one of its own.
  await choose("save", "3", file("sapphire.sav", gbaSave("rs")));
  expect(sentence()).toMatch(
    /^Not the right Game Pak. This is Pokémon Emerald \(English\), but the save is from/,
  );
  // Only the Game Pak's variable is held back.
  expect(environment()).not.toHaveProperty("TEKO_GBA3");
  await choose("save", "3", save);
  // "AMK" isn't among the known Game Paks, so it has no game to match the save's and gets the same
  // problem as a wrong Pokémon game.
  await choose("rom", "3", file("kart.gba", gamePak("AMKE", "KART")));
  expect(sentence()).toMatch(/^Not the right Game Pak. This is KART, but the save is from Emerald/);
  expect(environment()).not.toHaveProperty("TEKO_GBA3");
  await choose("rom", "3", rom);
  expect(sentence()).toMatch(/^Ready/);

  // A Game Pak makes its own save.
  rmSync(save);
  // The path is still in the settings. With a Game Pak beside it, a missing file counts as a save
  // yet to be made, so the socket stays ready.
  expect(gbaStatus()).toMatchObject({ ready: true, sockets: { 3: { save: { unmade: true } } } });
  expect(sentence()).toMatch(/starts with your Game Pak and save/);
  expect(environment().TEKO_GBA3_SAVE).toBe(save);
  await ask("clear-gba-file", "rom", "3");
  // The same missing file becomes an error once no Game Pak is there to make it.
  expect(gbaStatus()).toMatchObject({
    ready: false,
    sockets: { 3: { save: { error: "e.sav isn't there any more." } } },
  });
  expect(environment()).toEqual({});

  // This works although the save's file is gone, because the socket still has its entry. Clearing
  // the save then removes the entry, Game Pak included.
  await choose("rom", "3", rom);
  await ask("clear-gba-file", "save", "3");
  expect(config.gba.sockets).toEqual({});
});

test("changes nothing for a wrong file, for junk or under a task", async () => {
  const { file, choose, ask, picks, beginTask } = player();
  const disc = file("disc.iso", "");
  // Stretches the empty file to 3 GB without writing the content, to try the size limits.
  truncateSync(disc, 3 * 2 ** 30);
  await expect(choose("save", "2", disc)).rejects.toThrow("disc.iso isn't a GBA save: it's too big.");
  await expect(choose("bios", "2", disc)).rejects.toThrow("disc.iso isn't a GBA BIOS: a BIOS is 16 KB.");
  // The slot is judged before a dialog opens, so the file plays no part in this refusal or the
  // next.
  await expect(choose("save", "1", disc)).rejects.toThrow("No such controller socket.");
  await expect(choose("disc", "2", disc)).rejects.toThrow("Unknown file.");
  await expect(ask("use-gba-save", "2", {})).rejects.toThrow("Can't read");

  picks(file("e.sav", gbaSave("e")));
  // Not awaited, so that the task begins while the request is still at its dialog. The request has
  // passed its first busy check by then, and it is the second one, in `use`, that rejects it.
  const underWay = ask("choose-gba-file", "save", "2");
  beginTask();
  await expect(underWay).rejects.toThrow("Finish the current task before changing game files.");
  await expect(ask("clear-gba-file", "bios")).rejects.toThrow("Finish the current task");
  // None of the refusals above may leave a trace.
  expect(config.gba).toEqual({ bios: "", sockets: {} });
});

test("finds each save once, newest first, within its depth and its limit", async () => {
  const { file, home } = player();
  const save = gbaSave("e");
  const old = file("a/save.SAV", save);
  // Makes this save the older one, so that the order expected below can't come from the order of
  // the folders.
  utimesSync(old, 1000, 1000);
  // At the default depth of 3, the files in `b/1/2/3` are the last ones looked at. The folder 4
  // inside it isn't entered.
  const deep = file("b/1/2/3/deep.srm", save);
  // None of these may turn up: a wrong ending, a hidden folder, `node_modules`, and one folder too
  // deep.
  for (const name of ["a/save.sav.bak", "a/.hidden/x.sav", "a/node_modules/x.sav", "b/1/2/3/4/x.sav"])
    file(name, save);
  // Named like a save but holding only zeros: it must be passed over without ending the search.
  file("a/zeros.sav", new Uint8Array(0x20000));
  // Leads to a save already found in `a`, so it must not be listed again.
  symlinkSync(old, join(home, "b/link.sav"));
  symlinkSync(join(home, "b/1/2/3/4"), join(home, "a/linked"));
  // The first folder doesn't exist, which must count as empty.
  const folders = ["gone", "a", "b"].map((name) => join(home, name));
  expect((await findSaves(folders)).map(({ path }) => path)).toEqual([deep, old]);
  // Folder `a` has six entries, counting the ones that are passed over. The seventh is the first
  // of `b`, so the search ends before it reaches the deep save.
  expect((await findSaves(folders, { limit: 7 })).map(({ path }) => path)).toEqual([old]);
  const documents = "C:\\Users\\A\\OneDrive\\Documents";
  // With no APPDATA in the environment, the roaming folder is worked out from the home folder.
  expect(searchFolders("win32", {}, "C:\\Users\\A", [documents])).toEqual([
    "C:\\Users\\A\\AppData\\Roaming\\RetroArch\\saves",
    "C:\\RetroArch-Win64\\saves",
    "C:\\Users\\A\\AppData\\Roaming\\mGBA",
    documents,
    "C:\\Users\\A\\Games",
  ]);
});
