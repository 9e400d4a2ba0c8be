/*
 * Plays through a newcomer's first hours in a real launcher window, once for Colosseum with
 * buttons and dialogs and once for XD with a controller. `world` stands for the surroundings: it
 * ships game sources, and `world.tell` instructs the running game to save, change settings or
 * exit. The tests mostly wait for words on the screen before the next step, so the order of reads
 * and presses is what keeps them in step with builds and games. The launcher is closed and started
 * again along the way, while the world and its folder stay the same.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { writeDisc } from "../../world/discs/disc.ts";
import { makeWorld, type World } from "../../world/index.ts";
import { closeBy, type Launcher, openLauncher } from "../../world/launcher.ts";
import { plugInController } from "../../world/page/controller.ts";
import { playerAt } from "../../world/page/player.ts";
import { cardSave } from "../../world/saves/saves.ts";
import type { GameId } from "../settings/games.ts";

/** A new player's way to their game, taken only with what its windows show. */

let folder: string;
let world: World;
/**
 * Replaced by each `start`. The helpers below look it up when they are called, so they act on the
 * current window after a restart.
 */
let launcher: Launcher;
const start = async () => {
  launcher = await openLauncher(world);
  await launcher.page.emulateMedia({ reducedMotion: "reduce" });
};
beforeEach(async () => {
  // The spaces, apostrophe, ampersand and accent are deliberate: every path in the world contains
  // them, so setup, build and play have to cope with them.
  folder = mkdtempSync(join(tmpdir(), "A player's & friends' Pokémon "));
  world = await makeWorld(folder);
});
afterEach(async () => {
  // The launcher goes first, since it works in the world and its folder.
  await launcher.close();
  await world.close();
  rmSync(folder, { recursive: true, force: true });
});

const read = (words: string | RegExp) => playerAt(launcher).read(words);
const press = (name: string) => playerAt(launcher).press(name);
const go = (name: string) => playerAt(launcher).go(name);
const chooseFile = (file: string) => playerAt(launcher).answer("Open", file);

/**
 * Writes a memory card on which the trainer has this name and returns its path for the `save`
 * instruction. The name then shows on the Saves page, which is how the tests tell saves apart.
 */
function saveOf(trainer: string, game: GameId = "colosseum"): string {
  const file = join(folder, `${trainer}.dat`);
  writeFileSync(file, cardSave(game, { trainer }));
  return file;
}

test("Colosseum, from the first start to a game that outlives its launcher", async () => {
  const pause = join(folder, "pause.h");
  // Opening a named pipe for reading blocks until something opens it for writing. The source below
  // includes the pipe, so the build stands still there for as long as the test needs to view its
  // log and stop it.
  execFileSync("mkfifo", [pause]);
  world.shipGame("1.0", { "game/pause.c": `#include "${pause}"\n` });
  const europe = writeDisc(join(world.home, "Discs", "Europe.iso"), { gameId: "GC6P01" });

  await start();
  await press("Download setup files");
  await press("Choose disc image");
  await chooseFile(europe);
  await read(/^This is the European release of Pokémon Colosseum \(GC6P01\)\. Choose a copy of your own/);
  await press("Choose disc image");
  await chooseFile(join(world.home, "Discs", "Pokémon Colosseum.iso"));

  await press("Begin setup");
  await press("Skip");
  await read("Building your game");
  await press("View build log");
  await press("Stop build");
  await read("Stopped before it was finished. Start it again whenever you like.");
  await read("Begin setup");
  // An ordinary empty file takes the pipe's place, so the second build includes nothing and runs
  // through.
  rmSync(pause);
  writeFileSync(pause, "");
  await press("Begin setup");
  await press("Play");
  await read("Game running");

  // What is changed in the game shows in the launcher, and the game keeps it when it resets itself.
  await go("Settings");
  await press("Sound");
  world.tell('settings {"volumeMusic": "60"}');
  await read("60%");
  // Leaving with 75 makes the launcher start the game again, now with the volume changed during
  // play. The `exit 0` further down is what really ends it.
  world.tell(`save ${saveOf("WES")}`, "exit 75");
  await read(/TEKO_MUSIC_VOLUME=60/);
  world.tell("exit 0");
  await read("Ready to play");
  await go("Saves");
  await read("WES");
  const backups = launcher.page.getByLabel("Restore a backup");
  expect(await backups.innerText()).toMatch(/ · After playing · 1 file · WES$/);

  // A newer launcher brings a newer game.
  await launcher.close();
  // A second pipe holds up the update's build in the same way, so that its progress can be read.
  execFileSync("mkfifo", [`${pause}2`]);
  const version = '#define PORT_VERSION "2"\n';
  world.shipGame("2.0", { "game/version.h": version, "game/pause.c": `#include "${pause}2"\n` });
  await start();
  await read("Game update 2.0 is ready. Your saves carry over.");
  await press("Update & play");
  await read("Building your game");
  await read("Updating game…");
  // Opening the pipe and closing it without writing gives the waiting compiler an empty file, and
  // the build goes on.
  writeFileSync(`${pause}2`, "");
  await launcher.page.getByRole("button", { name: "Activity log" }).click();
  await read(/colosseum 2, decompilation 1/);
  world.tell("exit 0");
  await read("Ready to play");

  await go("Settings");
  await press("Manage game");
  await press("Play previous version");
  await read(/colosseum 1, decompilation 1/);
  // Playing the previous version replaces the save, so that restoring a backup afterwards has a
  // visible effect: SETH gives way to WES.
  world.tell(`save ${saveOf("SETH")}`, "exit 0");
  await go("Saves");
  await read("SETH");

  await launcher.page.getByLabel("Restore a backup").selectOption({ index: 1 });
  await press("Restore backup");
  await playerAt(launcher).answer("Restore memory card");
  await read(/^Backup restored\./);
  await read("WES");

  // The game plays on without its launcher, and the next one finds it.
  await go("Play");
  await press("Play");
  await read("Game running");
  // Listens before the window is closed, because an exit that came before the listener would be
  // missed and the wait would never end.
  const ended = once(launcher.process, "exit");
  await closeBy(launcher.page, () => launcher.page.getByRole("button", { name: "Close window" }).click());
  await ended;
  await start();
  await launcher.page.getByRole("button", { name: "Activity log" }).click();
  await read(/^\[launcher\] Colosseum was already running/);
  await read(/^Colosseum is still running from before .* Close it first, then play\.$/);
  // The game was started by the launcher before this one, yet its end is noticed here, and playing
  // is possible again.
  world.tell("exit 0");
  await read(/^\[launcher\] Colosseum closed/);
  await press("Play");
  await read("Game running");
  world.tell("exit 0");
  await read("Ready to play");
});

test("XD, with nothing but a controller", async () => {
  await start();
  const pad = await plugInController(launcher.page);
  /** Presses A as soon as these words have the focus. */
  const confirm = async (words: string) => {
    // Waiting for the focus, and not just for the words, matters because A acts on whatever has
    // the focus at that moment.
    await launcher.page.locator(":focus").getByText(words, { exact: true }).waitFor();
    await pad("confirm");
  };
  await pad("alternate");
  await confirm("Download setup files");
  await confirm("Choose disc image");
  // The system's own dialog.
  await chooseFile(join(world.home, "Discs", "Pokémon XD.iso"));
  await confirm("Begin setup");
  // Each page's number is awaited before A is pressed, so that a press can't fall on the page
  // before. The loop confirms pages 1 to 4; the fifth ends with `Done`.
  for (let page = 1; page < 5; page++) {
    await read(`CHOOSE HOW YOU PLAY · ${page} OF 5`);
    await pad("confirm");
  }
  await confirm("Done");
  await confirm("Play");
  await read("Game running");
  world.tell(`save ${saveOf("MICHAEL", "xd")}`, "exit 0");
  await read("Ready to play");
  await pad("next");
  await read("MICHAEL");
});
