import { setTimeout as sleep } from "node:timers/promises";
import { broadcast } from "../main/events.ts";
import { log } from "../main/logs/log.ts";
import type { TaskRecord } from "../main/state-record.ts";
import { programEnded } from "../main/tasks/task-slots.ts";
import { GameLink, type Hello } from "../port/running/game-link.ts";
import {
  forgetGameRunning,
  forgetHeldAnswer,
  gameProcessAlive,
  heldGame,
  readNote,
  shortGameName,
  writeGameLink,
} from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { storySave } from "../saves/access/live-game.ts";
import { makeSaveBackup } from "../saves/cards.ts";
import { gameFromBefore } from "../saves/presence.ts";
import { type GameId, get, ids } from "../settings/games.ts";
import { followGameSettings, keepGameSettings } from "./game-settings.ts";
import { capabilityList, closeStoryLink, storyEnded, unwireStoryLive, wireStoryLive } from "./story-link.ts";

/**
 * A game plays on when the launcher closes. The next launcher listens for it, and takes it for the running
 * story once it links.
 */

/** Rises with each end of listening, which then also ends a listener that is only just starting. */
let adoptEpoch = 0;

/** Ends the following of what the player changes in the adopted game. */
let endSettings = (): void => {};

/** How long a game may take to end after its connection did, before it counts as still running. */
const EXIT_WAIT_MS = 5000;

const adoptable = (): boolean =>
  !running.adoptLink && !running.storyGame && !storySave.live && !running.onCard;

/** Listens for a game left running, when nothing plays. Never fails. */
export async function openAdoptLink(): Promise<void> {
  if (!adoptable()) return;
  // What was changed in a game that outlived its launcher: later it would undo the player's newer choices.
  keepGameSettings();
  const epoch = adoptEpoch;
  const link = new GameLink({ log });
  try {
    await link.listen();
  } catch {
    return; // The link has logged why.
  }
  if (!adoptable() || epoch !== adoptEpoch) {
    link.close();
    return;
  }
  running.adoptLink = link;
  writeGameLink(link);
  link.on("hello", (hello) => adopt(link, hello));
  const held = heldGame();
  if (held) void waitForEnd(link, held.game);
}

/** For the page, which shows it as it does a game of this launcher's own. */
export function gameLeftRunning(): TaskRecord | null {
  const left = gameFromBefore();
  if (!left) return null;
  const { game, message: detail } = left;
  const canStop = readNote()?.game === game;
  return { kind: "play", label: `Play ${get(game).name}`, detail, percent: null, startedAt: 0, canStop };
}

export function closeAdoptLink(): void {
  adoptEpoch++;
  const link = running.adoptLink;
  if (!link) return;
  running.adoptLink = null;
  leave();
  closeStoryLink(link);
}

/** The game that was adopted is no longer the running story. */
function leave(): void {
  if (!running.adopted) return;
  running.adopted = false;
  running.storyGame = null;
  endSettings();
  forgetHeldAnswer();
}

function adopt(link: GameLink, hello: Hello): void {
  const game = ids().find((id) => id === hello.game);
  if (!game || running.storyGame || running.adoptLink !== link) {
    log("Launcher link: a game linked while another plays: let go.");
    closeAdoptLink();
    void openAdoptLink();
    return;
  }
  running.adopted = true;
  running.storyGame = game;
  endSettings = followGameSettings();
  forgetHeldAnswer();
  wireStoryLive(link, game);
  link.once("close", () => {
    if (running.adoptLink === link) void waitForEnd(link, game);
  });
  log(
    `${shortGameName(game)} was already running (it was open when the launcher closed): it's linked to the launcher again, and trades go through the game (${capabilityList(hello)}).`,
  );
  broadcast("pokemon-changed", game);
}

/**
 * A game that isn't linked may play on, be it that its connection broke or that it never had one. Until its process is
 * gone the link goes on listening for it, and its note keeps everyone off its save.
 */
async function waitForEnd(link: GameLink, game: GameId): Promise<void> {
  let told = !running.adopted;
  leave();
  unwireStoryLive(link);
  const note = readNote();
  const since = performance.now();
  while (note?.game === game && gameProcessAlive(note)) {
    const isLate = performance.now() - since >= EXIT_WAIT_MS;
    if (isLate && !told) {
      told = true;
      log(`${shortGameName(game)} lost its link to the launcher, but still runs.`);
      broadcast("pokemon-changed", game);
    }
    await sleep(isLate ? 1000 : 50, undefined, { ref: false });
    // It linked again, or a play has begun.
    if (running.adoptLink !== link || running.adopted) return;
  }
  running.adoptLink = null;
  closeStoryLink(link);
  forgetGameRunning();
  log(`${shortGameName(game)} closed (the game that was running from before).`);
  storyEnded(game);
  // No task ends with it, and so the page wouldn't ask for the state.
  broadcast("settings-changed");
  void openAdoptLink();
  // The player may be building a game meanwhile, and no backup is made beside that.
  await programEnded();
  await backUpAfterPlay(game);
}

/** Never fails: the play is over, and what it saved is on the card. */
export async function backUpAfterPlay(game: GameId): Promise<void> {
  try {
    await makeSaveBackup("after-play", game);
  } catch (error) {
    const message = `Your save couldn't be backed up after playing. ${(error as Error).message}`;
    log(message);
    broadcast("backup-failed", message);
  }
}
