import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { generationDataFolder, useGenerationData } from "../src/generations/data-files.ts";
import { useFolders } from "../src/main/folders.ts";
import { endWorkers } from "../src/main/workers/workers.ts";
import { buildWorkers } from "../tools/build.ts";

/** Bundles these `….worker.ts` files as the build does and has the launcher run them; gives the clean-up. */
export async function useWorkers(...files: string[]): Promise<() => void> {
  const workers = mkdtempSync(join(tmpdir(), "launcher-workers-"));
  await buildWorkers(files, workers);
  useFolders({ workers });
  // A bundle has no data files beside it.
  useGenerationData(generationDataFolder());
  return () => {
    endWorkers();
    rmSync(workers, { recursive: true, force: true });
  };
}
