/*
 * Plays a scripted game through the play requests and checks what the player, the page and the
 * disk get from it. place.tell hands the game its instructions, the game prints the variables it
 * was given, and given() reads them back from the activity log. The tests share the config, the
 * running state and the additions, so the hooks around each test set up a new installation and
 * undo what was changed. Most tests begin a play without awaiting it, wait for signs of the
 * running game, then tell it how to end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { standAlone, withAdditions } from "../../world/alone.ts";
import { askerOf } from "../../world/asking.ts";
import { writeFiles } from "../../world/files.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { colosseumSave } from "../../world/saves/saves.ts";
import { eventually } from "../../world/test-time.ts";
import { sendEventsTo } from "../main/events.ts";
import { activityLog } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { offerOpengl, openglOffer } from "../main/reports/opengl-offer.ts";
import { reportOffer } from "../main/reports/report-offer.ts";
import { slots, stopActive } from "../main/tasks/task-slots.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { forgetHeldAnswer, heldGame } from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { binaryPath } from "../settings/game-paths.ts";
import { closeAdoptLink } from "./adoption.ts";
import { directPlayFailure, playDirectly } from "./direct-play.ts";
import { play } from "./play.ts";
import { playRequests } from "./play-requests.ts";

/**
 * vi.mock is moved above the imports, so the fakes it uses must be made there too; a plain const
 * would not exist yet.
 */
const builder = vi.hoisted(() => ({ build: vi.fn(), installTextures: vi.fn() }));
vi.mock("../build/build-game.ts", () => ({ build: builder.build }));
// Only the installing is faked. hdVisualsReady stays real, so the refusals over missing HD visuals
// are really tested.
vi.mock(import("../build/hd-visuals.ts"), async (original) => ({
  ...(await original()),
  installTextures: builder.installTextures,
}));

let place: ReturnType<typeof installedGames>;
let events: unknown[];
let others: ChildProcess[];

beforeEach(() => {
  place = installedGames();
  place.open("colosseum", { settings: { textures: false, renderer: "vulkan" } });
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  events = [];
  others = [];
  sendEventsTo((event, payload) => {
    // Log lines are read from activityLog instead. An event without a payload is kept as its bare
    // name, one with a payload as a pair, and the checks below compare with these two forms.
    if (event !== "log" && event !== "activity")
      events.push(payload === undefined ? event : [event, payload]);
  });
  forgetHeldAnswer();
  activityLog.reset();
});
afterEach(() => {
  closeAdoptLink();
  offerOpengl();
  standAlone();
  for (const game of others) game.kill("SIGKILL");
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  place.remove();
});

const ask = askerOf(playRequests);
const logged = () => activityLog.snapshot().map(({ text }) => text);
/** What the game printed of a variable, once for each of its starts. */
const given = (name: string) =>
  logged().flatMap((line) => (line.startsWith(`${name}=`) ? [line.slice(name.length + 1)] : []));
const noteFile = () => join(place.data, "game-running.json");
const card = () => join(place.cards.colosseum, "card-a");

test("a story is played over its soft resets, with one backup before and one after", async () => {
  const save = join(place.home, "new.dat");
  writeFileSync(save, colosseumSave({ trainer: "LATER" }));
  // Exit code 75 is a soft reset: the same play starts the game again. The second start has no
  // instructions left and stays open until it is told to exit with 0.
  place.tell("say here", `save ${save}`, "exit 75");
  const playing = ask("play");
  // Two values mean two starts, so from here on the checks look at the game after its reset.
  await eventually(() => expect(given("TEKO_LINK")).toHaveLength(2));
  await eventually(() =>
    expect(logged()).toContainEqual(
      expect.stringMatching(/^The game is linked to the launcher \(world\.1, .*trade\.1.*\)\.$/),
    ),
  );
  const note = JSON.parse(readFileSync(noteFile(), "utf8"));
  // The pid is that of the child running now, so the note follows the game over a reset.
  expect(note).toMatchObject({ game: "colosseum", pid: slots.active?.child?.pid, exe: "colosseum" });
  // The mask leaves only the permission bits: the owner may read and write, others nothing.
  expect(statSync(noteFile()).mode & 0o777).toBe(0o600);
  expect([running.storyGame, heldGame(), slots.active?.label]).toEqual([
    "colosseum",
    null,
    "Play Pokémon Colosseum",
  ]);
  // The list of saves is written anew for every start.
  expect(readFileSync(join(card(), "save-info.txt"), "utf8")).toMatch(/^trainer=LATER\n/);
  place.tell("exit 0");
  expect(await playing).toEqual({ ok: true });

  const [first, second] = given("TEKO_LINK");
  // Each start gets a link of its own; the first one's value is not used again.
  expect(first).not.toBe(second);
  // The newest comes first. Two starts still make one backup before the play, because backUpCard
  // skips a restarted run.
  expect(listBackups().map(({ reason }) => reason)).toEqual(["after-play", "before-play"]);
  expect([running.storyGame, running.onCard, existsSync(noteFile())]).toEqual([null, null, false]);
  expect(events.filter((event) => event === "jukebox-stop")).toHaveLength(1);
  expect(events).toContainEqual(["pokemon-changed", "colosseum"]);
  // The link may open only after the play has answered, so this waits for it; afterEach closes it.
  await eventually(() => expect(running.adoptLink?.port).toBeGreaterThan(0));
});

test("what was saved before a soft reset is backed up also when the game can't start again", async () => {
  const playing = ask("play");
  await eventually(() => expect(given("TEKO_DISC")).toHaveLength(1));
  // The first start has already passed checkDisc, so the missing disc is met only when the game is
  // to start again.
  rmSync(join(place.home, "colosseum.iso"));
  place.tell("exit 75");
  await expect(playing).rejects.toThrow(/^Your Pokémon Colosseum disc file isn't at/);
  expect(listBackups().map(({ reason }) => reason)).toEqual(["after-play", "before-play"]);
});

test("settings changed in the game are kept at once, also those a crashed game left", async () => {
  const file = join(place.data, "game-cache", "game-settings.json");
  mkdirSync(join(place.data, "game-cache"));
  // Lies there before the play begins, like the file of a game that crashed before its settings
  // were kept.
  writeFileSync(file, '{"vsync": "Adaptive"}');
  const playing = ask("play");
  // The very first start is already given the value, so the file was taken over before the game
  // began.
  await eventually(() => expect(given("ZRN_VSYNC")).toEqual(["adaptive"]));
  place.tell('settings {"volumeMusic": "60", "textures": "On"}');
  await eventually(() => expect(config.settings).toMatchObject({ volumeMusic: 60, textures: true }));
  const saved = JSON.parse(readFileSync(join(place.data, "preferences.json"), "utf8"));
  expect(saved.settings).toMatchObject({ vsync: "adaptive", volumeMusic: 60 });
  // The HD textures aren't there: the reset must not end the play for it.
  // Changing nothing is told to nobody.
  place.tell("exit 75", 'settings {"volumeMusic": "60"}', "exit 0");
  expect(await playing).toEqual({ ok: true });
  // Two starts but one entry: the first was given no volume, the second the 60 that was set in
  // between.
  expect(given("TEKO_MUSIC_VOLUME")).toEqual(["60"]);
  expect(logged().filter((line) => line.startsWith("Kept the settings"))).toEqual([
    "Kept the settings changed in the game: vsync adaptive.",
    "Kept the settings changed in the game: volumeMusic 60, textures true.",
  ]);
  // One for the vsync found at the start and one for the change during play. Setting the volume to
  // 60 again adds none.
  expect(events.filter((event) => event === "settings-changed")).toHaveLength(2);
});

test("Stop is no failure", async () => {
  const playing = ask("play");
  await eventually(() => expect(given("TEKO_DISC")).toHaveLength(1));
  stopActive();
  expect(await playing).toEqual({ ok: true });
  // The pattern would also catch the marks of a failed or finished task, so this one line proves
  // that neither was logged.
  expect(logged().filter((line) => /^✕|^✓|Stopped/.test(line))).toEqual(["Stopped the game."]);
  expect([reportOffer(), openglOffer()]).toEqual([null, null]);
  expect(listBackups().map(({ reason }) => reason)).toEqual(["after-play", "before-play"]);
});

test("a crash is told with the game's reason and report, and a lost device offers OpenGL", async () => {
  // Crash reports are looked for below this folder, which keeps the test away from those of the
  // computer it runs on.
  vi.stubEnv("XDG_STATE_HOME", place.home);
  const reports = join(place.home, "teko-port", "crashes");
  mkdirSync(reports, { recursive: true });
  writeFileSync(join(reports, "crash-1.log"), "");
  place.tell("fatal Vulkan: the device was lost.");
  await expect(ask("play")).rejects.toThrow(
    "Vulkan: the device was lost. Settings → Launcher can copy its crash report for a bug report.",
  );
  // The offer remembers which way of playing to repeat: play here, playPrevious for the earlier
  // version, and null after a battle.
  expect(openglOffer()?.again).toBe("play");
  expect(running.storyGame).toBe(null);

  // The disc file was damaged since, and another was chosen.
  const rom = join(place.home, "earlier.iso");
  // This could not pass as a disc, yet the play below gets as far as the game's own Vulkan
  // failure, so the damaged file is not what it was given.
  writeFileSync(rom, "half a disc");
  config.previousInstall = { repo: place.checkouts.colosseum, rom, settings: { textures: true } };
  place.tell("fatal Vulkan: the device was lost.");
  await expect(ask("play-previous")).rejects.toThrow("Vulkan");
  expect(openglOffer()?.again).toBe("playPrevious");
  // On a drive that can't link folders its textures have moved to the newer version.
  expect(logged()).toContain(
    "Playing the installed game without missing HD downloads. Your visual settings are saved for later setup.",
  );

  place.tell("fatal Vulkan: the device was lost.");
  await expect(
    exclusive("play", "Battle", () => play(null, { port: 1, looks: [], rules: {} })),
  ).rejects.toThrow();
  expect(openglOffer()?.again).toBe(null);
});

test("a battle plays on no save and ends with its first exit", async () => {
  const step = vi.fn();
  // One fake stands in three places, so a single check covers them. story() skips storyEdits and
  // coop in a battle, and itemPictures must not be asked for either.
  withAdditions({ itemPictures: step, storyEdits: step, coop: step });
  // Neither is there nor can be had now, and the opponent waits.
  Object.assign(config.settings, { textures: true, language: "de" });
  // Nothing answers on this local port, so the download fails. downloadLanguage throws that error
  // in a story but only logs it in a battle.
  const german = { code: "de", name: "Deutsch", url: "https://127.0.0.1:1/", sha256: "", size: 1 };
  writeFiles(join(place.home, "data"), { "language-packs.json": JSON.stringify({ packs: [german] }) });
  place.tell("exit 75");
  const battle = { port: 4242, looks: ["/looks"], rules: {} };
  const result = await exclusive("play", "Battle", () => play({ repo: config.repo }, battle));
  // The same exit code that restarts a story only ends a battle, and the result passes it on to
  // the caller.
  expect(result).toMatchObject({ softReset: true });
  expect(given("TEKO_ONLINE")).toEqual(["4242"]);
  expect(given("TEKO_SETTINGS_SAVE")).toHaveLength(1);
  expect([...given("TEKO_LINK"), ...given("TEKO_SOFT_RESET")]).toEqual([]);
  // Without HD textures there is nothing that the looks repaint.
  expect(given("ZRN_TEXTURE_PACKS")).toEqual(["0"]);
  expect(step).not.toHaveBeenCalled();
  // story() leaves out backUpCard and writeSlotInfos, and a battle's game gets no note.
  expect([listBackups(), existsSync(join(card(), "save-info.txt")), existsSync(noteFile())]).toEqual([
    [],
    false,
    false,
  ]);
});

test("what other subsystems add has its place, and the game's texture folders their order", async () => {
  config.settings.textures = true;
  const order: string[] = [];
  const adding = (name: string) => () => void order.push(name);
  withAdditions({
    itemPictures: async () => void order.push("itemPictures"),
    hostPokemon: adding("hostPokemon"),
    expansion: (run) => {
      order.push("expansion");
      run.variables.TEKO_POKEMON_PACKS = "packs.bin";
    },
    hdSprites: (run) => void run.texturesLast.push("/sprites"),
    storyColors: (run) => void run.texturesFirst.push("/colors"),
    pictures: (run) => {
      run.variables.TEKO_ITEM_SPRITES = "/pictures";
    },
    // Its place is after expansion and before pictures, so the first play ends midway through the
    // preparation.
    tradesIdle: () => {
      throw new Error("Shadowtrade is changing your save. Play again in a moment.");
    },
    startPresence: adding("startPresence"),
    stopPresence: adding("stopPresence"),
  });
  await expect(ask("play")).rejects.toThrow("Shadowtrade is changing your save.");
  // No startPresence: a play refused during its preparation is not shown as one.
  expect(order).toEqual(["itemPictures", "hostPokemon", "expansion"]);
  expect(running.onCard).toBeNull();

  // Replaces this one addition; those given above stay, as the order below shows.
  withAdditions({ tradesIdle: () => {} });
  place.tell("exit 0");
  await ask("play");
  // The first three entries come from the refused play.
  expect(order.slice(3)).toEqual([
    "itemPictures",
    "hostPokemon",
    "expansion",
    "startPresence",
    "stopPresence",
  ]);
  // hdSprites runs before storyColors, yet its folder comes later: the two lists decide the order,
  // not the steps.
  expect(given("ZRN_TEXTURE_PACKS")).toEqual(["/colors;/sprites"]);
  expect([...given("TEKO_POKEMON_PACKS"), ...given("TEKO_ITEM_SPRITES")]).toEqual(["packs.bin", "/pictures"]);
});

test("nothing is touched while a game left running has its card open", async () => {
  const program = binaryPath(place.checkouts.colosseum, "linux");
  const game = spawn(program, ["disc.iso"], { env: { ...process.env, ...place.env }, stdio: "ignore" });
  others.push(game);
  await once(game, "spawn");
  // Written by hand as an earlier launcher would leave it, with the pid of a process that really
  // runs the game's program.
  const note = { game: "colosseum", pid: game.pid, exe: "colosseum", launcher: 1, at: Date.now() };
  writeFileSync(noteFile(), JSON.stringify(note));
  const step = vi.fn();
  withAdditions({ itemPictures: step });
  for (const channel of ["play", "launch-game", "update-and-play"] as const) {
    await expect(ask(channel)).rejects.toThrow(
      "Colosseum is still running from before (it was open when the launcher closed). Close it first, then play.",
    );
  }
  // itemPictures runs even before the first preparation step, so the refusal comes earlier still.
  expect(step).not.toHaveBeenCalled();
  expect([listBackups(), existsSync(join(card(), "save-info.txt"))]).toEqual([[], false]);
  game.kill("SIGKILL");
  await once(game, "exit");
  // The answer that a game is still open was found before it ended; forgetting it makes the next
  // play look again.
  forgetHeldAnswer();
  place.tell("exit 0");
  expect(await ask("play")).toEqual({ ok: true });
});

test("what can't be played says why, before anything starts", async () => {
  await expect(ask("play-previous")).rejects.toThrow("There is no previous version available.");
  config.settings.textures = true;
  // play() itself refuses when the textures are missing. The play request goes through
  // playInstalled, which carries on without them.
  await expect(exclusive("play", "Play", () => play())).rejects.toThrow(/^HD visuals need to be set up\./);
  config.previousInstall = { repo: place.home };
  await expect(ask("play-previous")).rejects.toThrow("Set up this version of the game before playing.");
  config.rom = join(place.home, "xd.iso");
  await expect(ask("play")).rejects.toThrow(/XD/);
  // The wrong disc is still chosen, but the player hears of the missing folder: it is checked
  // first.
  config.repo = place.home;
  await expect(ask("play")).rejects.toThrow(
    "Download the setup files or choose a folder that already has them.",
  );
  place.open("xd");
  await expect(
    exclusive("play", "Play", () => play(null, { port: 1, looks: [], rules: {} })),
  ).rejects.toThrow();
  // None of the refusals above got as far as backUpCard.
  expect(listBackups()).toEqual([]);
});

test("a game is built before it is played when it is missing, or outdated and to be updated", async () => {
  const pin = { version: "2", repository: "r", commit: "c", decompRepository: "d", decomp: "e" };
  mkdirSync(join(place.home, "data"), { recursive: true });
  writeFileSync(join(place.home, "data", "game-release.json"), JSON.stringify(pin));
  // The pinned release makes the installed game outdated. Without automatic updates launch-game
  // still plays it, while update-and-play asks for the build by passing true.
  config.settings.autoUpdate = false;
  place.tell("exit 0");
  await ask("launch-game");
  expect(builder.build).not.toHaveBeenCalled();
  place.tell("exit 0");
  await ask("update-and-play");
  expect(builder.build).toHaveBeenCalledOnce();
  expect(builder.installTextures).not.toHaveBeenCalled();

  rmSync(binaryPath(place.checkouts.colosseum, "linux"));
  config.settings.textures = true;
  // Neither does anything here, so there is nothing to play.
  await expect(ask("launch-game")).rejects.toThrow("Set up this version of the game before playing.");
  // The count includes the build from update-and-play, so the missing program caused exactly one
  // more.
  expect(builder.build).toHaveBeenCalledTimes(2);
  expect(builder.installTextures).toHaveBeenCalledOnce();
});

test("--play plays without the window, or says why it opened", async () => {
  place.tell("exit 0");
  // True means the game was played and no window is needed; false means the launcher opens, with
  // the reason kept for it.
  expect(await playDirectly()).toBe(true);
  place.tell("fatal Out of memory.");
  expect(await playDirectly()).toBe(false);
  expect(directPlayFailure()).toContain("Out of memory.");
  config.settings.textures = true;
  expect(await playDirectly()).toBe(false);
  // Unlike the play request, a direct play does not go on without the missing textures.
  expect(logged().at(-1)).toBe("Opened the launcher instead of the game: HD visuals need to be set up.");
  config.repo = place.home;
  expect(await playDirectly()).toBe(false);
  expect(logged().at(-1)).toBe("Opened the launcher instead of the game: the game is not set up yet.");
});
