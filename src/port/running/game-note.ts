import { execFile } from "node:child_process";
import { readlinkSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { broadcast } from "../../main/events.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { readRecord } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { endProcessTree } from "../../main/programs/end-tree.ts";
import { system32 } from "../../main/programs/system32.ts";
import { slots } from "../../main/tasks/task-slots.ts";
import { textOf } from "../../rules/values.ts";
import { type GameId, get } from "../../settings/games.ts";
import type { GameLink } from "./game-link.ts";
import { running } from "./running.ts";

/**
 * Two files by which the next launcher recognises a game that outlived this one: the note says which process
 * has a card open, and the link file tells the game where to find the launcher.
 */

export type GameNote = {
  game: GameId;
  pid: number;
  /** The game's program, without its folder. */
  exe: string;
  /** The process id of the launcher that started it. */
  launcher: number;
  at: number;
};

/** By then the process id is some other program's. */
const RUNNING_KEPT_MS = 3 * 24 * 60 * 60 * 1000;
const ANSWER_KEPT_MS = 2000;

export const linkFile = (): string => join(dataFolder(), "game-link");
const noteFile = (): string => join(dataFolder(), "game-running.json");

export const shortGameName = (game: unknown): string => get(game).shortName;

/** Under a name of this process: two launchers may write while one of them closes. */
function writeOwnerOnly(file: string, line: string): void {
  writeWhole(file, `${line}\n`, { mode: 0o600, temporary: `${file}.${process.pid}.tmp` });
}

export function writeGameLink({ port, token }: GameLink): void {
  try {
    writeOwnerOnly(linkFile(), `${port}:${token}`);
  } catch (error) {
    log(`Launcher link: couldn't write the link file (${(error as Error).message}).`);
  }
}

/** The times are the launcher's own, as the computer's clock may be set meanwhile. */
let answer: { held: GameNote | null; at: number } | null = null;

export function forgetHeldAnswer(): void {
  answer = null;
}

export function noteGameRunning(game: GameId, pid: number, program: string): void {
  forgetHeldAnswer();
  const note: GameNote = { game, pid, exe: basename(program), launcher: process.pid, at: Date.now() };
  try {
    writeOwnerOnly(noteFile(), JSON.stringify(note));
  } catch (error) {
    log(`Couldn't note the running game (${(error as Error).message}).`);
  }
}

/** The note as it is on the drive, whatever became of its game. */
export function readNote(): GameNote | null {
  const note = readRecord(noteFile());
  if (!note) return null;
  const { pid, launcher, at } = note as GameNote;
  return { game: get(note.game).id, pid, exe: textOf(note.exe), launcher, at };
}

/** Removes the note; given a launcher, only one that this launcher wrote. */
export function forgetGameRunning(launcher?: number): void {
  forgetHeldAnswer();
  const writer = launcher === undefined ? undefined : readNote()?.launcher;
  if (writer !== undefined && writer !== launcher) return;
  try {
    rmSync(noteFile(), { force: true });
  } catch (error) {
    log(`Couldn't remove the note of the running game (${(error as Error).message}).`);
  }
}

/** The game is the player's own process. Only Windows shuts it off, when it was started as administrator. */
function mayBeGame(pid: number, platform: string): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return platform === "win32" && (error as NodeJS.ErrnoException).code === "EPERM";
  }
}

/** On Linux: whether a process runs the program, also one that an update has replaced on the drive since. */
function runs(pid: number, exe: string): boolean {
  try {
    return basename(readlinkSync(`/proc/${pid}/exe`)).replace(/ \(deleted\)$/, "") === exe;
  } catch {
    // Another user's, or an ended process that nobody has taken leave of.
    return false;
  }
}

/** The one process as Windows lists it, in CSV, or its program's path on a Mac. */
function taskList(pid: number, platform: string): Promise<string> {
  const [program, args] =
    platform === "win32"
      ? [system32("tasklist.exe"), ["/FI", `PID eq ${pid}`, "/FO", "CSV", "/NH"]]
      : ["/bin/ps", ["-ww", "-o", "comm=", "-p", `${pid}`]];
  return new Promise((resolve, reject) => {
    execFile(program, args, { windowsHide: true, timeout: 8000 }, (error, text) =>
      error ? reject(error) : resolve(text),
    );
  });
}

/** Whether the task list's answer names the program. */
const isImage = (text: string, exe: string): boolean => {
  const [first = ""] = text.split(/\r?\n/).filter(Boolean);
  const [image = ""] = first.split('","');
  return basename(image.replace(/^"/, "")).toLowerCase() === exe.toLowerCase();
};

/** Whether a process is the game, on Windows and a Mac: yes until the system's task list has answered. */
const gameProcessNames = new Map<string, { isGame: boolean; askedAt: number }>();
/** An ended process's id is soon another's. */
const NAME_KEPT_MS = 10_000;

function isNamed({ pid, exe, game }: GameNote, platform: string, list: typeof taskList): boolean {
  const key = `${pid}:${exe}`;
  const now = performance.now();
  const known = gameProcessNames.get(key);
  if (known && now - known.askedAt < NAME_KEPT_MS) return known.isGame;
  const name = { isGame: known?.isGame ?? true, askedAt: now };
  gameProcessNames.set(key, name);
  list(pid, platform).then(
    (text) => {
      name.isGame = isImage(text, exe);
      if (name.isGame) return;
      forgetHeldAnswer();
      broadcast("pokemon-changed", game);
    },
    () => {},
  );
  return name.isGame;
}

/** Whether the process that a note names is still the game, as far as the system tells. */
export function gameProcessAlive(
  note: GameNote,
  { platform = process.platform as string, list = taskList } = {},
): boolean {
  if (!mayBeGame(note.pid, platform)) return false;
  if (platform === "linux") return runs(note.pid, note.exe);
  return !note.exe || isNamed(note, platform, list);
}

const isStale = (note: GameNote): boolean =>
  // Zero and negative ids stand for groups of processes.
  !Number.isInteger(note.pid) ||
  note.pid <= 0 ||
  note.launcher === process.pid ||
  Date.now() - note.at > RUNNING_KEPT_MS ||
  !gameProcessAlive(note);

function findHeldGame(): GameNote | null {
  const note = readNote();
  if (!note || !isStale(note)) return note;
  forgetGameRunning();
  return null;
}

/**
 * The game that an earlier launcher left running and that hasn't linked to this one: its card is open, so
 * nobody may touch its save.
 */
export function heldGame(): { game: GameId; pid: number } | null {
  if (running.adopted || slots.active?.kind === "play") return null;
  const now = performance.now();
  if (!answer || now - answer.at >= ANSWER_KEPT_MS) answer = { held: findHeldGame(), at: now };
  return answer.held && { game: answer.held.game, pid: answer.held.pid };
}

/** Ends the game that the note names. Its process id may be another's by now: here the system's word is waited for. */
export async function stopNotedGame(platform: string = process.platform, list = taskList): Promise<boolean> {
  const note = readNote();
  if (!note || isStale(note)) return false;
  if (platform !== "linux" && !isImage(await list(note.pid, platform), note.exe)) return false;
  await endProcessTree(note.pid);
  return true;
}
