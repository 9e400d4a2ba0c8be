/** What a failed step said, read for causes that trying again can't mend. */

type Failure = Partial<Error> & { output?: string[]; code?: string };

/** How the system, Windows, MSYS2's package manager, git, tar and the compilers say that a drive is full. */
export const DISK_FULL =
  /\bENOSPC\b|No space left on device|There is not enough space on the disk|not enough free disk space|too full: \d+ blocks needed|\bdisk (?:is )?full\b|ERROR_DISK_FULL/i;

/** MSYS2's own way of starting programs fails while Windows' Mandatory ASLR moves their DLLs about. */
export const FORK_FAILED =
  /child_copy: .*copy failed|\bWin32 error 299\b|cannot fork\(\)|\bfork: (?:retry: )?Resource temporarily unavailable|died waiting for dll loading|address space needed by .+ is already occupied/i;

/** The message, then the last lines the program printed. */
export function errorLines(error: Failure | string[] | null | undefined): string[] {
  if (!error) return [];
  if (Array.isArray(error)) return error;
  return [error.message ?? "", ...(error.output ?? [])].filter(Boolean);
}

export const outOfSpace = (error: Failure | string[] | null | undefined): boolean =>
  (!Array.isArray(error) && error?.code === "ENOSPC") ||
  errorLines(error).some((line) => DISK_FULL.test(line));

export const forkFailed = (
  error: Failure | string[] | null | undefined,
  platform: string = process.platform,
): boolean => platform === "win32" && errorLines(error).some((line) => FORK_FAILED.test(line));
