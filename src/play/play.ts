import { existsSync } from "node:fs";
import { build } from "../build/build-game.ts";
import { hdVisualsReady, installTextures } from "../build/hd-visuals.ts";
import { requireRepo } from "../build/tools/prepare-tools.ts";
import { broadcast } from "../main/events.ts";
import { activeGame, binaryOf, config } from "../main/preferences.ts";
import { type LaunchResult, launch } from "../main/programs/child-runner.ts";
import { vulkanDeviceLost } from "../main/programs/exit-explanations.ts";
import { noteCrashReport } from "../main/reports/crash-reports.ts";
import { offerOpengl } from "../main/reports/opengl-offer.ts";
import { asError, type TaskError } from "../main/tasks/task-error.ts";
import { hooks } from "../main/tasks/task-hooks.ts";
import type { TaskKind } from "../main/tasks/task-kinds.ts";
import { slots } from "../main/tasks/task-slots.ts";
import { exclusive, playLabel } from "../main/tasks/tasks.ts";
import { gameRunCommand } from "../port/commands.ts";
import { validateRom } from "../port/disc-check.ts";
import type { GameLink } from "../port/running/game-link.ts";
import { forgetGameRunning, noteGameRunning } from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { updateWaits } from "../port/source/source-tasks.ts";
import { playOnCard } from "../saves/card-lock.ts";
import { refuseBesideGameFromBefore } from "../saves/presence.ts";
import type { GameId } from "../settings/games.ts";
import { backUpAfterPlay, closeAdoptLink, openAdoptLink } from "./adoption.ts";
import { gameEnvironment } from "./game-environment.ts";
import { followGameSettings, keepGameSettings } from "./game-settings.ts";
import { additions } from "./play-additions.ts";
import { prepare } from "./play-steps.ts";
import { type Battle, type Installation, newRun, type Run, type RunRequest } from "./run.ts";
import { closeStoryLink, openStoryLink, storyEnded } from "./story-link.ts";

/** From the request to play to the game's exit. Always inside the one-task gate. */

/** The game that has saved on its card since the last backup. Soft resets need none, so long as one follows. */
let played: GameId | null = null;

/** Plays until the player leaves the game, over all its soft resets. */
export async function play(installation?: Installation | null, battle?: Battle): Promise<LaunchResult> {
  refuseBesideGameFromBefore();
  broadcast("jukebox-stop");
  additions.stopMusic();
  if (battle) return playGame({ installation, battle });
  await additions.itemPictures();
  try {
    let result = await playGame({ installation });
    while (result.softReset) result = await playGame({ installation, restarted: true });
    return result;
  } finally {
    // Also when the game couldn't start again after a soft reset.
    if (played) await backUpAfterPlay(played);
    played = null;
    void openAdoptLink();
  }
}

/** One run of the game. */
async function playGame(request: RunRequest): Promise<LaunchResult> {
  // Before the run's settings are read: a game that crashed may have left some.
  keepGameSettings();
  const run = newRun(request);
  if (!run.battle) return playOnCard(run.game.id, () => playStory(run));
  await prepare(run);
  return run.battle.calledOff?.() ? { ok: true } : runGame(run, null);
}

async function playStory(run: Run): Promise<LaunchResult> {
  await prepare(run);
  closeAdoptLink();
  const link = await openStoryLink(run.game.id);
  try {
    return await runGame(run, link);
  } finally {
    // Also when the game was never started.
    closeStoryLink(link);
  }
}

/** Starts the game and waits for its end. Only a story has a link. */
async function runGame(run: Run, link: GameLink | null): Promise<LaunchResult> {
  const environment = gameEnvironment(run, link);
  const { command, args, cwd, env } = gameRunCommand(
    run.root,
    run.disc,
    process.platform,
    environment,
    undefined,
    run.game.id,
  );
  const since = Date.now();
  additions.startPresence(since, run.battle !== null);
  const endSettings = followGameSettings();
  if (link) running.storyGame = run.game.id;
  try {
    const playing = launch(command, args, { cwd, env }, "play", playLabel());
    const { kind, child } = slots.active ?? {};
    if (link && child?.pid && kind === "play") noteGameRunning(run.game.id, child.pid, command);
    return await playing;
  } catch (thrown) {
    throw explained(asError(thrown), run, since);
  } finally {
    additions.stopPresence();
    endSettings();
    if (link) endStory(run.game.id, link);
  }
}

function explained(error: TaskError, { own, again }: Run, since: number): TaskError {
  noteCrashReport(error, since);
  if (own.renderer === "vulkan" && vulkanDeviceLost(error)) offerOpengl(error, again);
  return error;
}

function endStory(game: GameId, link: GameLink): void {
  running.storyGame = null;
  closeStoryLink(link);
  forgetGameRunning(process.pid);
  storyEnded(game);
  played = game;
}

/** Runs a story's play as the one task, with a log of its own. In a battle the next game needs that place. */
export async function asStory<T>(kind: TaskKind, label: string, playing: () => Promise<T>): Promise<T> {
  if (hooks.inBattle()) throw new Error("Leave the battle on the Online page before playing your story.");
  return exclusive(kind, label, playing, true);
}

/** Makes the game ready, with `update` also up to date, and plays it. */
export async function launchGame(update: boolean = config.settings.autoUpdate): Promise<LaunchResult> {
  keepGameSettings();
  requireRepo();
  validateRom(config.rom, activeGame().id);
  refuseBesideGameFromBefore();
  if (!existsSync(binaryOf(config.repo)) || (update && updateWaits())) await build();
  if (!hdVisualsReady(config.repo, config.settings)) await installTextures();
  if (update) await additions.ensureModelAssets();
  await additions.ensureModelTextures();
  return play();
}

/** Plays what is installed: nothing is downloaded or built. */
export const playInstalled = async (): Promise<LaunchResult> => play({ repo: requireRepo() });

export async function playPrevious(): Promise<LaunchResult> {
  if (!config.previousInstall) throw new Error("There is no previous version available.");
  return play(config.previousInstall);
}
