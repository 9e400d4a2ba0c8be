/*
 * Runs both renames with platform, move and wait handed in, so that Windows can be played on other
 * systems and no real time passes. The moves fail with prepared errors; what counts is the pauses
 * asked for, the number of tries, or the error that comes out at the end.
 */
import { expect, test, vi } from "vitest";
import { renameOver, renameRetrying } from "./busy-files.ts";

const busy = (code: string) => Object.assign(new Error(`${code}: busy`), { code });

function renaming(to: string, failures: Error[], platform: NodeJS.Platform = "win32") {
  const waits: number[] = [];
  // A copy, since each move takes one failure off the list and succeeds once it is empty; the same
  // array of 40 serves several calls below.
  const left = [...failures];
  const move = async () => {
    const error = left.shift();
    if (error) throw error;
  };
  const wait = async (ms: number) => {
    waits.push(ms);
  };
  return { waits, done: renameRetrying("C:\\Games\\new.tmp", to, { platform, move, wait }) };
}

test("a file that Windows keeps busy is waited for, ever longer up to two seconds", async () => {
  const { waits, done } = renaming("C:\\Games\\new", Array(9).fill(busy("EBUSY")));
  await done;
  // Each pause is 250 ms times the number of the try, at most 2000: the eighth try gives 2000, the
  // ninth would give 2250 and is cut.
  expect(waits).toEqual([250, 500, 750, 1000, 1250, 1500, 1750, 2000, 2000]);
});

test("after 40 tries the message says what keeps the file and what to do", async () => {
  const always = Array(40).fill(busy("EPERM"));
  await expect(renaming("C:\\Games\\new", always).done).rejects.toMatchObject({
    code: "EPERM",
    message:
      "Windows kept new.tmp in use, so it couldn't be moved into place (EPERM). Antivirus scanning new files usually causes this: try again, or exclude C:\\Games from scanning. (EPERM: busy)",
  });
  // The folder's name is recognised in lower case and with a suffix after ` - `, and changes the
  // advice.
  const syncing = (folder: string) => renaming(`C:\\ann\\onedrive - Work\\${folder}new`, always).done;
  await expect(syncing("")).rejects.toThrow("pause OneDrive and try again, or put the game in a folder");
  await expect(syncing("Teko-Launcher-Portable\\")).rejects.toThrow(
    "or move the launcher and its Teko-Launcher-Portable folder together to a folder OneDrive doesn't back up",
  );
});

test("elsewhere, and for other failures, the first failure stands", async () => {
  await expect(renaming("/games/new", [busy("EBUSY")], "linux").done).rejects.toThrow("EBUSY: busy");
  // Even on Windows, a code that doesn't mean busy is thrown at the first try.
  await expect(renaming("C:\\new", [busy("ENOENT")]).done).rejects.toThrow("ENOENT: busy");
});

test.each([
  ["win32", "EPERM", 3],
  ["win32", "ENOSPC", 1],
  ["linux", "EPERM", 1],
] as const)("on %s a rename that fails with %s is tried %d times", (platform, code, tries) => {
  const busy = () => {
    throw Object.assign(new Error(code), { code });
  };
  // Fails twice, then succeeds, so a busy file takes three tries and other failures end at one.
  const move = vi.fn<() => void>().mockImplementationOnce(busy).mockImplementationOnce(busy);
  const rename = () => renameOver("a", "b", { platform, move, wait: () => {} });
  if (tries === 1) expect(rename).toThrow(code);
  else rename();
  expect(move).toHaveBeenCalledTimes(tries);
});
