/*
 * Checks what the player's choice of a disc or a setup folder does to the settings and the disk.
 * The system dialogs are mocks, while the discs and checkouts are files in a temporary folder. A
 * test puts the settings in a starting state, sets the dialog's reply with `answer`, calls a
 * choosing function, then compares `config`. Settings, log and task slot are shared state, so the
 * settings are put in afresh before each test, and the later steps of a test build on what the
 * earlier ones left.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { standAlone, withHooks } from "../../world/alone.ts";
import { writeDisc } from "../../world/discs/disc.ts";
import { dialog } from "../../world/electron.ts";
import { writeFiles } from "../../world/files.ts";
import { makeCheckout } from "../../world/port/checkout.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import {
  changeConfig,
  config,
  configFile,
  gameFieldOptions,
  readPreferences,
  useConfig,
} from "../main/preferences.ts";
import { slots } from "../main/tasks/task-slots.ts";
import { teamDisc } from "../port/team-disc.ts";
import { switchGame } from "../settings/game-fields.ts";
import { get } from "../settings/games.ts";
import { chooseLocation, chooseRepo, chooseRom, chooseTeamDisc, setUpAnew } from "./choose-files.ts";
import { requireRepo } from "./tools/prepare-tools.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "choose-"));
  useFolders({ data: join(folder, "launcher"), resources: folder });
  const previousInstall = { repo: "/old" };
  // Three paths that differ, so a check can tell whether the folder in use, the first folder or
  // the version before was kept, moved or reset. Nothing is made at any of them.
  useConfig(readPreferences({ repo: "/now", installRoot: "/first", previousInstall, completedSetup: true }));
});
afterEach(() => {
  // A test that fails while the slot is taken would otherwise have the next one refused as busy.
  slots.operation = null;
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** Has the player answer the next dialog, while `meanwhile` happens. */
function answer(path: string | null, meanwhile = () => {}) {
  // `meanwhile` runs after the first busy check and before the path is returned, which is when a
  // task could begin unnoticed. The reply stays for later dialogs too, until another call replaces
  // it.
  return vi.spyOn(dialog, "showOpenDialog").mockImplementation(async () => {
    meanwhile();
    return { canceled: path === null, filePaths: path === null ? [] : [path] };
  });
}
const sender = { window: null };
const working = { kind: "build" as const, label: "Build game", detail: "", percent: null, startedAt: 0 };

test("the other game's disc chooses that game", async () => {
  makeCheckout(join(folder, "launcher/game-xd"), { game: "xd", built: true });
  const disc = writeDisc(join(folder, "xd.iso"), { game: "xd" });
  answer(disc);
  // The disc is already recognised as XD's when the battle is noticed, so the refusal has to come
  // before any setting changes.
  withHooks({ inBattle: () => true });
  await expect(chooseRom(sender)).rejects.toThrow("Leave the battle");
  expect(config).toMatchObject({ game: "colosseum", rom: "" });
  standAlone();
  await chooseRom(sender);
  expect(config).toMatchObject({ game: "xd", rom: disc, completedSetup: true });
  expect(config.games.colosseum).toMatchObject({ repo: "/now", rom: "" });
  // The line is written after the switch, so the current game's name gives XD in both places.
  expect(activityLog.snapshot().at(-1)?.text).toBe(
    "That's your Pokémon XD: Gale of Darkness disc, so the launcher switched to Pokémon XD: Gale of Darkness.",
  );
  // `writeFiles` returns the folder, so the dialog replies with a directory and not with the notes
  // file.
  answer(writeFiles(folder, { "notes.txt": "" }));
  await expect(chooseRom(sender)).rejects.toThrow("not a folder");
  expect(config.rom).toBe(disc);
});

test("XD is given the Colosseum disc that it needs too, and stays the chosen game", async () => {
  changeConfig(switchGame(config, "xd", gameFieldOptions));
  const disc = writeDisc(join(folder, "colosseum.iso"));
  answer(disc);
  await chooseTeamDisc(sender);
  expect(teamDisc()).toBe(disc);
  // The disc goes into Colosseum's fields through `changeGame`; the chosen game's own `rom` stays
  // empty.
  expect(config).toMatchObject({ game: "xd", rom: "" });
  expect(config.games.colosseum).toMatchObject({ repo: "/now", rom: disc });
  rmSync(disc);
  // XD's settings have only its own disc.
  expect(() => teamDisc()).toThrow("choose it again on the Play page, with Colosseum chosen.");
});

test("a chosen setup folder starts a game's versions anew", async () => {
  const built = makeCheckout(join(folder, "built"), { built: true });
  answer(built);
  await chooseRepo(sender);
  const fresh = { installRoot: null, previousInstall: null };
  expect(config).toMatchObject({ repo: built, completedSetup: true, ...fresh });
  // The folder that it has already: the version before stays to be played.
  const versions = { installRoot: "/first", previousInstall: { repo: "/old" } };
  // Choosing the folder in use returns early from `useFolder`. Without that, both fields would
  // come out null, as they did above.
  changeConfig(versions);
  await chooseRepo(sender);
  expect(config).toMatchObject(versions);
  // Nor is the place around its first folder anything new, whether or not that still holds the version before.
  const now = makeCheckout(join(folder, "place/Colosseum Game.releases/now"), { built: true });
  changeConfig({ repo: now, installRoot: join(folder, "place/Colosseum Game") });
  const updated = config;
  answer(join(folder, "place"));
  for (const choose of [chooseRepo, chooseLocation]) {
    await choose(sender);
    // The first round runs while `place/Colosseum Game` is missing, the second once it holds a
    // built game. `gameIn` tries `config.repo` before that first folder, so both rounds end at
    // `Colosseum Game.releases/now`.
    makeCheckout(join(folder, "place/Colosseum Game"), { built: true });
  }
  expect(config).toBe(updated);
  changeConfig({ repo: built, ...versions });

  // What a broken connection left of a download there would stay for good.
  const begun = join(writeFiles(folder, { "built.download-part/build.sh": "" }), "built.download-part");
  // An empty folder with the game's name doesn't count as taken, so the location is accepted.
  mkdirSync(join(folder, "Colosseum Game"));
  answer(folder);
  await chooseLocation(sender);
  expect(existsSync(begun)).toBe(false);
  expect(config).toMatchObject({ repo: join(folder, "Colosseum Game"), completedSetup: false, ...fresh });
});

test("a game that the player has moved is found with its versions, in whichever of its folders they choose", async () => {
  for (const [game, choose] of [
    ["colosseum", chooseRepo],
    ["xd", chooseLocation],
  ] as const) {
    // `stick` is never made, which plays a drive that isn't connected.
    const old = join(folder, `stick/${game}`);
    const version = (place: string, name: string) => join(folder, place, `${game}.releases`, name);
    changeConfig(switchGame(config, game, gameFieldOptions));
    const previousInstall = { repo: version("stick", "before") };
    changeConfig({ repo: version("stick", "now"), installRoot: old, previousInstall, completedSetup: true });
    expect(() => requireRepo()).toThrow(
      `${get(game).name} isn't at ${config.repo} any more. Connect its drive, or choose where it is now.`,
    );
    for (const name of ["now", "before"]) makeCheckout(version("new", name), { game, built: true });
    // Two ways in. From the place around it, `gameIn` tries the tail ends of the old path until
    // `new/colosseum.releases/now` fits; otherwise the version's own folder is chosen directly.
    answer(choose === chooseRepo ? join(folder, "new") : version("new", "now"));
    await choose(sender);
    // `useMoved` drops equal last parts from both paths, so `stick/colosseum.releases/now` and
    // `new/colosseum.releases/now` shrink to `stick` and `new`. The same swap turns
    // `stick/colosseum` into `new/colosseum`. The version before is kept because its program is
    // found at the new path.
    expect(config).toMatchObject({
      repo: version("new", "now"),
      installRoot: join(folder, "new", game),
      previousInstall: { repo: version("new", "before") },
      completedSetup: true,
    });
  }
});

test("the launcher's own game is left for another folder only if the player agrees that it goes", async () => {
  // After an update, which has removed its first folder.
  const left = makeCheckout(join(folder, "left/game.releases/now"), { built: true });
  const installRoot = join(folder, "left/game");
  writeFiles(left, { "launcher-source.json": "{}" });
  const previousInstall = { repo: join(folder, "left/game.releases/before") };
  changeConfig({ repo: left, installRoot, previousInstall });
  const asked = vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 0, checkboxChecked: false });
  const before = config;
  // One choice holds a built game, the other is a bare place to set up anew, and both must give
  // the warning. The second reply is still in force when the player agrees further down.
  for (const chosen of [makeCheckout(join(folder, "copy"), { built: true }), folder]) {
    answer(chosen);
    await chooseRepo(sender);
    expect(asked.mock.lastCall?.at(-1)).toMatchObject({
      detail: expect.stringContaining(`the launcher removes the game in ${left}`),
    });
  }
  expect(config).toBe(before);
  asked.mockResolvedValue({ response: 1, checkboxChecked: false });
  await chooseRepo(sender);
  const tried = join(folder, "Colosseum Game");
  const versions = { repo: left, installRoot, previousInstall };
  expect(config).toMatchObject({ repo: tried, previousInstall: null, leftInstalls: [versions] });
  // Reads the saved settings back, so the list of left games has to survive being written to disk.
  useConfig(readPreferences(JSON.parse(readFileSync(configFile(), "utf8"))));
  // Back again, nothing is left, and the version before can be played.
  answer(join(folder, "left"));
  // The place is the parent of the left game's `installRoot`, by which `leftIn` finds
  // `game.releases/now`. Its entry gives back the first folder and the version before, then leaves
  // the list. The tried folder is still empty, so it is removed.
  await chooseRepo(sender);
  expect(config).toMatchObject({ ...versions, leftInstalls: [] });
  expect(existsSync(tried)).toBe(false);
});

test("a game that the player has deleted is set up anew where it was, or in the launcher's folder while its drive is away", async () => {
  const asked = vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 1, checkboxChecked: false });
  const stick = join(folder, "stick");
  const before = join(stick, "Colosseum Game");
  const gone = {
    repo: join(stick, "Colosseum Game.releases/now"),
    installRoot: before,
    completedSetup: true,
  };
  changeConfig(gone);
  // `useFolder` makes only the last level of a new folder, so the data folder has to exist first.
  mkdirSync(join(folder, "launcher"), { recursive: true });
  await setUpAnew(sender);
  const own = gameFieldOptions.defaultRepo("colosseum");
  const leftInstalls = [{ repo: gone.repo, installRoot: before }];
  expect(config).toMatchObject({ repo: own, installRoot: null, completedSetup: false, leftInstalls });
  expect(asked.mock.lastCall?.at(-1)).toMatchObject({
    detail: expect.stringContaining(`If its drive comes back, the launcher removes the game in ${gone.repo}`),
  });

  // Now the place is there and the game isn't, so its first folder is free to use. That path
  // equals `installRoot`, which counts as the same game's place, so nothing is listed for removal.
  mkdirSync(stick);
  changeConfig({ ...gone, leftInstalls: [] });
  await setUpAnew(sender);
  expect(config).toMatchObject({
    repo: before,
    installRoot: null,
    completedSetup: false,
    leftInstalls: [],
  });
  // Chosen by its place, a deleted game is no choice of nothing new.
  rmSync(before, { recursive: true });
  // Set to true so that the false below proves the setup began anew; an early return would leave
  // it true.
  changeConfig({ completedSetup: true });
  answer(stick);
  await chooseRepo(sender);
  expect(config).toMatchObject({ repo: before, completedSetup: false });
});

test("a folder without setup files becomes the place for them, if the player agrees", async () => {
  const asked = vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 0, checkboxChecked: false });
  const before = config;
  answer(folder);
  await chooseRepo(sender);
  expect(config).toBe(before);
  asked.mockResolvedValue({ response: 1, checkboxChecked: false });
  // A folder with nothing but this file in it is still free to be used.
  writeFiles(folder, { "Colosseum Game/.DS_Store": "" });
  await chooseRepo(sender);
  expect(config).toMatchObject({ repo: join(folder, "Colosseum Game"), installRoot: null });
  // The launcher's data folder has a place for it too.
  answer(join(folder, "launcher"));
  await chooseRepo(sender);
  // `isEmptied` refuses folders inside the data folder except the games' own places, of which this
  // is one.
  expect(config.repo).toBe(join(folder, "launcher/Colosseum Game"));
});

test("folders that can't be the game's are refused", async () => {
  changeConfig({ completedSetup: false });
  const before = config;
  // With `build.sh` there but the rest missing, the folder is refused and not offered as a place
  // to download to.
  answer(writeFiles(join(folder, "half"), { "build.sh": "" }));
  await expect(chooseRepo(sender)).rejects.toThrow(
    "That folder does not have the setup files this launcher needs for Pokémon Colosseum.",
  );
  writeFiles(folder, { "Colosseum Game/notes.txt": "" });
  answer(folder);
  await expect(chooseLocation(sender)).rejects.toThrow("That location already has a game setup folder.");
  const begun = makeCheckout(join(folder, "Colosseum Game.download-part"));
  // Four reasons for one refusal: the current game's build folder, the running program's folder, a
  // folder in the data folder that is no game's place, and an unfinished download. The check comes
  // before anything is created, so `/now` needn't exist.
  for (const place of ["/now/build", dirname(process.execPath), join(folder, "launcher/hero-snag"), begun]) {
    answer(place);
    await expect(chooseLocation(sender)).rejects.toThrow(
      "The launcher removes what is in that folder at times.",
    );
  }
  // Told before gigabytes of build tools are downloaded for it.
  answer("/proc");
  await expect(chooseLocation(sender)).rejects.toThrow("mkdir '/proc/Colosseum Game'");
  // The folder is refused for its path alone, since XD's settings already name it.
  answer(makeCheckout(join(folder, "launcher/game-xd")));
  await expect(chooseRepo(sender)).rejects.toThrow("That folder is the other game's.");
  answer(null);
  await chooseRepo(sender);
  expect(config).toBe(before);
});

test("nothing changes while a task runs, though it began with the dialog open", async () => {
  const before = config;
  const disc = writeDisc(join(folder, "disc.iso"));
  const refusal = "Finish the current task before changing game files.";
  for (const [choose, path] of [
    [chooseRom, disc],
    [chooseRepo, makeCheckout(join(folder, "game"))],
    [chooseLocation, folder],
  ] as const) {
    // The first call fails at the check after the reply. The second finds the slot taken at the
    // start and opens no dialog, hence one dialog for two refusals.
    const asked = answer(path, () => {
      slots.operation = working;
    });
    await expect(choose(sender)).rejects.toThrow(refusal);
    await expect(choose(sender)).rejects.toThrow(refusal);
    expect(asked).toHaveBeenCalledTimes(1);
    slots.operation = null;
    vi.restoreAllMocks();
  }
  expect(config).toBe(before);
});
