/*
 * Turns the error of a failed build or download into one that tells the player the cause and what
 * to do. Makers return null when their cause doesn't fit, so hintedError can try them in turn and
 * take the first answer: full drive, network, then two troubles of Windows. Blocked and deleted
 * tools have makers of their own, which callers ask separately. The causes are read from the
 * output lines by shared patterns, and the platform can be passed in, with the running one as
 * default.
 */
import { statSync } from "node:fs";
import { posix, win32 } from "node:path";
import { attempt, freeBytes } from "../main/files/files.ts";
import { unreachable } from "../main/outside.ts";
import {
  CUT_OFF,
  DISK_FULL,
  DLL_INIT_FAILED,
  dllInitFailed,
  FORK_FAILED,
  forkFailed,
  GIT_DISTRUSTS,
  GIT_OFFLINE,
  outOfSpace,
  SCRIPT_OFFLINE,
  SERVER_DOWN,
  saidLine,
} from "../main/programs/failure-lines.ts";
import { mayPass, refused, type TaskError } from "../main/tasks/task-error.ts";
import { missingTools, missingToolsMessage, toolsFolderOf } from "./tools/tool-files.ts";

/** A failed step told by its cause, with what the player can do about it. */

type BuildHint = "disk-full" | "mandatory-aslr" | "dll-init-failed" | "damaged-compiler" | "unstable-pc";

/**
 * Without a game folder, just the data folder's drive is considered.
 */
type Folders = { dataFolder: string; gameFolder?: string | null; platform?: string };

/**
 * Without `output` the error gets no such property at all, rather than an undefined one.
 */
export const hinted = (message: string, buildHint: BuildHint, output?: string[]): TaskError =>
  mayPass(Object.assign(new Error(message), { buildHint, ...(output && { output }) }));

/**
 * Follows the platform asked about, not the running one, so C:\Data can be taken apart on Linux as
 * well.
 */
const pathsOf = (platform: string) => (platform === "win32" ? win32 : posix);

/**
 * On Windows c:\Game has the root c:\ and gives "c:". Elsewhere the root is / and the result is
 * empty, so it can't tell drives apart there.
 */
function driveOf(folder: string, platform: string): string {
  const { resolve, parse } = pathsOf(platform);
  return parse(resolve(folder)).root.replace(/[\\/]$/, "");
}

/**
 * Undefined for a folder that doesn't exist, where statSync would otherwise throw.
 */
const deviceOf = (folder: string) => statSync(folder, { throwIfNoEntry: false })?.dev;

/**
 * Device numbers come first, because they also tell apart drives mounted below one root. If either
 * folder is missing, the names decide; outside Windows those are both empty, so the folders then
 * count as being on one drive.
 */
function onSameDrive(one: string, other: string, platform: string): boolean {
  const [device, otherDevice] = [deviceOf(one), deviceOf(other)];
  if (device !== undefined && otherDevice !== undefined) return device === otherDevice;
  return driveOf(one, platform).toLowerCase() === driveOf(other, platform).toLowerCase();
}

/** More than the launcher clears away itself where a download or a build failed for want of room. */
const AMPLE = 10e9;

/**
 * Room that can't be measured counts as 0, which keeps the drive among those that may be full.
 */
const hasAmpleRoom = (folder: string): boolean => (freeBytes(folder) ?? 0) > AMPLE;

export function outOfSpaceError(error: TaskError, options: Folders): TaskError | null {
  // Leaves an error alone that has a hint already, so that its first cause stands.
  if (error.buildHint || !outOfSpace(error)) return null;
  const { dataFolder, gameFolder, platform = process.platform } = options;
  const place = ({ what, folder }: (typeof drives)[number]) =>
    platform === "win32"
      ? `your ${driveOf(folder, platform)} drive (${what}, ${folder})`
      : `the drive holding ${what} (${folder})`;
  const drives = [{ what: "the launcher's data folder", folder: dataFolder }];
  if (gameFolder && !onSameDrive(dataFolder, gameFolder, platform)) {
    drives.push({ what: "the game folder", folder: gameFolder });
  }
  // If both drives have ample room by now, the measurement can't say which was full, and both are
  // named rather than none.
  const tight = drives.filter(({ folder }) => !hasAmpleRoom(folder));
  const places = (tight.length ? tight : drives).map(place);
  const full = places.join(" or ").replace(/^./, (letter) => letter.toUpperCase());
  // Quotes the matched words, not the line, which may hold a long path. When the error's code
  // alone told of the full drive, no line matches and ENOSPC is given.
  const why = DISK_FULL.exec(saidLine(error, DISK_FULL) ?? "")?.[0] ?? "ENOSPC";
  return hinted(
    `${full} is full (${why}). Free up space on it, then try again: the build tools take a few GB, and HD textures need about 4 GB more. Settings, Manage game, Free up space removes old game versions the launcher no longer uses.`,
    "disk-full",
  );
}

function offlineError(error: TaskError): TaskError | null {
  const passing = (message: string) => mayPass(refused(message));
  // Runs the pattern again on the line that was found, to get at its named groups.
  const said = (pattern: RegExp) => pattern.exec(saidLine(error, pattern) ?? "");
  const hostOf = (address = "") => attempt(() => new URL(address).host) ?? address;
  const down = said(SERVER_DOWN)?.groups;
  if (down) {
    // Some of these lines hold a status but no address, so a general name takes its place.
    const host = down.address ? hostOf(down.address) : "The server with the game's files";
    return passing(`${host} can't answer at the moment (error ${down.status}). Try again in a few minutes.`);
  }
  const git = said(GIT_OFFLINE)?.groups;
  if (git) return unreachable(hostOf(git.address), git.why!);
  const distrusted = said(GIT_DISTRUSTS)?.groups;
  if (distrusted) {
    return passing(
      `Something stands between the launcher and ${hostOf(distrusted.address)}, and its certificate isn't trusted (${distrusted.why}). Usually it is an antivirus or a company's network that looks into secure connections: turn that off in your antivirus, or use another network, then try again. A wrong date on this computer does it too.`,
    );
  }
  if (said(CUT_OFF)) {
    return passing(
      "The connection broke during the download. Check your internet connection, then try again.",
    );
  }
  // The script's line is already written for the player, so the match is the message and just gets
  // its full stop. With no match, this null is the result.
  const script = said(SCRIPT_OFFLINE);
  return script && passing(`${script[0]}.`);
}

/**
 * The same "fork: retry" line on Linux gives null, since forkFailed holds on Windows alone.
 */
function forkFailedError(error: TaskError, platform: string = process.platform): TaskError | null {
  if (error.buildHint || !forkFailed(error, platform)) return null;
  return hinted(
    `Windows stopped the build tools from starting their own programs (${saidLine(error, FORK_FAILED)}). Windows Security's Mandatory ASLR setting usually causes this: open Windows Security, App & browser control, Exploit protection settings, and set "Force randomization for images (Mandatory ASLR)" back to "Use default (Off)". Then restart the computer and try again.`,
    "mandatory-aslr",
  );
}

/**
 * Programs may print this status in decimal: 3221225794 is 0xC0000142.
 */
function dllInitFailedError(error: TaskError, platform: string = process.platform): TaskError | null {
  if (error.buildHint || !dllInitFailed(error, platform)) return null;
  return hinted(
    `Windows could not start some of the build's programs (${saidLine(error, DLL_INIT_FAILED)}; 0xC0000142 means a DLL failed to start inside them). Programs that put their own DLLs into every other program usually cause this: antivirus, overlays and screen recorders (such as MSI Afterburner or RivaTuner, Razer Synapse or Cortex, Nahimic, OBS) or custom Exploit protection settings. Close those programs, or add the launcher's folder to your antivirus's exclusions, restart the computer, and try again.`,
    "dll-init-failed",
  );
}

/** A clearer error for a failed step, or null. A hint once given is never replaced. */
export const hintedError = (error: TaskError, options: Folders): TaskError | null =>
  error.noReport
    ? null
    : (outOfSpaceError(error, options) ??
      offlineError(error) ??
      forkFailedError(error, options.platform) ??
      dllInitFailedError(error, options.platform));

/** Tools that were there when the build began and are gone now. */
export function deletedToolsError(data: string, platform: string = process.platform): TaskError | null {
  // Null and an empty list both mean that there is nothing to tell.
  const missing = missingTools(data, platform);
  if (!missing?.length) return null;
  const told = missingToolsMessage(data, missing, platform);
  return mayPass(new Error(`${told} Then try again: the launcher sets the build tools up again.`));
}

/** How GCC, clang, Ninja, the shell and Windows itself say that a program may not run. */
const BLOCKED_TOOL = [
  /cannot execute '(?<tool>[^']+)': CreateProcess: (?<reason>.+)/i,
  /unable to execute command: .*'(?<tool>[^']+\.exe)'(?:: (?<reason>.+))?/i,
  /CreateProcess(?: failed)?: (?<reason>Access is denied|The system cannot find the file specified)/i,
  /(?<tool>[^\s:'"]+\.exe): (?<reason>Permission denied|Access is denied|cannot execute binary file)/i,
  /(?<reason>Operation did not complete successfully because the file contains a virus or potentially unwanted software)/i,
];
/**
 * For patterns that capture no tool. Takes the first program in the line without its folders:
 * C:\t\as.exe gives as.exe.
 */
const PROGRAM_NAME = /[^\s/\\:'"]+\.exe\b/i;

/** The last line that says so: its program, when it names one, and the reason given. */
function blockedTool(lines: readonly string[]): { tool?: string; reason?: string } | null {
  // toReversed works on a copy, so the caller's lines keep their order.
  for (const line of lines.toReversed()) {
    // The order matters within a line: patterns that capture the tool come before the bare
    // CreateProcess one, which would match some of the same lines.
    for (const pattern of BLOCKED_TOOL) {
      const found = pattern.exec(line)?.groups;
      if (found) return { tool: found.tool ?? PROGRAM_NAME.exec(line)?.[0], reason: found.reason };
    }
  }
  return null;
}

/**
 * GCC says cc1plus, which becomes cc1plus.exe; a path ending in ld.lld.exe just loses its folders.
 * The Windows rules take both kinds of slash.
 */
const programName = (tool: string): string => {
  const name = win32.basename(tool);
  return win32.extname(name) ? name : `${name}.exe`;
};

/** A program of the build that Windows would not run, most often because antivirus holds it. */
export function blockedToolError(
  data: string,
  lines: readonly string[],
  platform: string = process.platform,
): TaskError | null {
  const found = platform === "win32" ? blockedTool(lines) : null;
  if (!found) return null;
  const tool = found.tool ? programName(found.tool) : "one of the build tools";
  // The reason's own full stop goes, because the sentence sets one after the bracket.
  const reason = found.reason ? ` (${found.reason.trim().replace(/\.$/, "")})` : "";
  const [what, which] = found.tool ? ["it", "it"] : ["the build tools", "any"];
  const message = `Windows wouldn't run ${tool} while building the game${reason}. Antivirus usually causes this: restore ${what} from your antivirus's quarantine if it took ${which}, and allow ${toolsFolderOf(data, platform)} in your antivirus (in Windows Security: Virus & threat protection, Manage settings, Exclusions), then try again: the launcher sets up any build tools that are missing again.`;
  // Holds the general words too when no program was named, so it is never empty.
  return mayPass(Object.assign(new Error(message), { blockedTool: tool }));
}
