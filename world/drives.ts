import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { onTestFinished, vi } from "vitest";

/** Until the test ends, a folder's drive has as much room as `free` says; null leaves it as it is. */
export function withRoom(free: (folder: string) => number | null): void {
  const { statfsSync } = fs;
  const told = vi.spyOn(fs, "statfsSync").mockImplementation((folder) => {
    const bytes = free(String(folder));
    return bytes === null ? statfsSync(folder) : ({ bavail: bytes, bsize: 1 } as fs.StatsFs);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    told.mockRestore();
    syncBuiltinESMExports();
  });
}
