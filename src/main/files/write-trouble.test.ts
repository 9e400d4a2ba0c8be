/*
 * Feeds made-up system errors to `writeTrouble` and checks which are reworded for the player and
 * which come back untouched. The outcome hangs on the error's code and system call, on whether the
 * caller names the written file, and on whether that file lies in the data folder set here as
 * /data.
 */
import { expect, test } from "vitest";
import { useFolders } from "../folders.ts";
import { writeTrouble } from "./write-trouble.ts";

/**
 * `writeTrouble` reads the code, the call and the places, while the system's wording must not
 * reach the player.
 */
const failure = (code: string, syscall: string, places: { path?: string; dest?: string } = {}) =>
  Object.assign(new Error(`${code}: as the system says it, ${syscall}`), { code, syscall, ...places });

const OURS =
  "The launcher can't save anything in its data folder (/data). Check that its drive isn't write-protected and that you may change the folder, then try again.";
/**
 * A file under /data is told as /data itself, however deep it lies; any other by its own folder,
 * so /media/stick/save.gci gives /media/stick.
 */
const full = (folder: string) => `The drive holding ${folder} is full. Free up space on it, then try again.`;

// Where the third value is undefined, the place comes from the error, `dest` before `path`: the
// copy from /data/log is blamed on /media/stick.
test.each<[string, Error, string | undefined, string]>([
  ["a full stick", failure("ENOSPC", "write"), "/media/stick/save.gci", full("/media/stick")],
  [
    "a copy to it",
    failure("ENOSPC", "copyfile", { path: "/data/log", dest: "/media/stick/log" }),
    undefined,
    full("/media/stick"),
  ],
  [
    "a full drive with the launcher's own files",
    failure("ENOSPC", "write"),
    "/data/prompts/a",
    full("/data"),
  ],
  ["a full drive that isn't named", failure("ENOSPC", "write"), undefined, full("/data")],
  [
    "our own folder, missing and not to be made",
    failure("ENOENT", "mkdir", { path: "/data/game-cache" }),
    undefined,
    OURS,
  ],
  [
    "a file where a folder belongs",
    failure("ENOTDIR", "mkdir", { path: "/media/backups/a" }),
    undefined,
    "Nothing can be saved in /media/backups. Choose another folder, or check that its drive isn't write-protected.",
  ],
  ["a file in it", failure("EACCES", "open", { path: "/data/a.tmp" }), "/data/a", OURS],
  [
    "a folder that Windows guards against ransomware",
    failure("ENOENT", "open", { path: "/home/documents/a.tmp" }),
    "/home/documents/a",
    "Nothing can be saved in /home/documents. Choose another folder, or check that its drive isn't write-protected.",
  ],
  [
    "another's folder",
    failure("EACCES", "open", { path: "/media/dvd/a" }),
    "/media/dvd/a",
    "Nothing can be saved in /media/dvd. Choose another folder, or check that its drive isn't write-protected.",
  ],
  [
    "a file that may not be removed",
    failure("EACCES", "unlink", { path: "/media/card/a" }),
    undefined,
    "Nothing can be saved in /media/card. Choose another folder, or check that its drive isn't write-protected.",
  ],
])("%s is told in the player's words", (_what, error, file, message) => {
  // Must come first: a full drive with no file named asks for the data folder, which throws until
  // it is set.
  useFolders({ data: "/data" });
  const told = writeTrouble(error, file);
  expect(told).toMatchObject({ message, noReport: true, cause: error });
  // An error already told is marked `noReport`, so an outer caller naming another file can't
  // reword it.
  expect(writeTrouble(told, "/elsewhere")).toBe(told);
});

test("a file that Windows keeps in use is named", () => {
  for (const code of ["EBUSY", "EPERM"]) {
    // The platform is passed in, as elsewhere a refused unlink is told as a folder that takes no
    // files.
    const held = failure(code, "unlink", { path: "C:\\Music\\a.ogg" });
    expect(writeTrouble(held, undefined, "win32").message).toBe(
      "Windows doesn't let the launcher change C:\\Music\\a.ogg. Close the programs that may have it open, then try again.",
    );
  }
});

test("a file that can't be read, or is in use, isn't taken for one that can't be written", () => {
  // No file is passed, so a failed open may have been a read; a missing file to unlink is no
  // refusal.
  for (const error of [
    failure("EACCES", "open", { path: "/media/disc.iso" }),
    failure("EPERM", "rename", { path: "/data/a.tmp", dest: "/data/a" }),
    failure("ENOENT", "open", { path: "/data/a" }),
    failure("ENOENT", "unlink", { path: "/data/a" }),
  ]) {
    expect(writeTrouble(error)).toBe(error);
  }
});
