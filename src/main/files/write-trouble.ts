import { dirname } from "node:path";
import { dataFolder, hasDataFolder } from "../folders.ts";
import { asError, mayPass, type TaskError } from "../tasks/task-error.ts";
import { isHeld } from "./busy-files.ts";
import { inside } from "./files.ts";

/**
 * Why a file couldn't be written, in the player's words: a full drive is named, a folder that takes no files, and a
 * file in use. Any other failure is given back as it is. `file` is what was written, where the failure doesn't say it.
 */
export function writeTrouble(thrown: unknown, file?: string, platform: string = process.platform): TaskError {
  const error: TaskError & { dest?: string } = asError(thrown);
  if (error.buildHint || error.noReport) return error;
  const written = file ?? error.dest ?? error.path;
  let message: string;
  if (isFull(error)) message = full(written && !isOurs(written) ? dirname(written) : dataFolder());
  else if (written && platform === "win32" && isInUse(error)) message = inUse(written);
  else if (written && isLocked(error, file !== undefined)) message = locked(written);
  else return error;
  return mayPass(Object.assign(new Error(message, { cause: error }), { code: error.code, noReport: true }));
}

/** Of the launcher's own files the player knows only where they all lie. */
const isOurs = (written: string): boolean => hasDataFolder() && inside(dataFolder(), written);

const isFull = ({ code }: TaskError): boolean => code === "ENOSPC" || code === "EDQUOT";

/** A file can also have been opened to be read, unless the caller knows better. */
function isLocked({ code, syscall }: TaskError, writing: boolean): boolean {
  if (code === "EROFS") return true;
  // Whoever may save nothing in a folder may also remove nothing from it.
  if (syscall === "unlink") return code === "EACCES" || code === "EPERM";
  // Made with all folders above it, a folder that may not be made is told as missing, and so is one that Windows
  // guards against ransomware when a file is made in it; ENOTDIR is a file in its way.
  const making = syscall === "mkdir" || (writing && syscall === "open");
  return making && ["EACCES", "EPERM", "ENOENT", "ENOTDIR"].includes(code ?? "");
}

/** Windows neither replaces nor removes a file that another program has open, or that is write-protected itself. */
const isInUse = (error: TaskError): boolean =>
  isHeld(error) && ["rename", "unlink", "rm"].includes(error.syscall ?? "");

const full = (folder: string): string =>
  `The drive holding ${folder} is full. Free up space on it, then try again.`;

const inUse = (written: string): string =>
  `Windows doesn't let the launcher change ${written}. Close the programs that may have it open, then try again.`;

const locked = (written: string): string =>
  isOurs(written)
    ? `The launcher can't save anything in its data folder (${dataFolder()}). Check that its drive isn't write-protected and that you may change the folder, then try again.`
    : `Nothing can be saved in ${dirname(written)}. Choose another folder, or check that its drive isn't write-protected.`;
