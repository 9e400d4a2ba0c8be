import { join } from "node:path";
import { pruneSnapshots } from "../../src/port/versions/prune-versions.ts";

/** Removes the old versions of the game in a folder, in which `now` is played and `previous` was before. */
export const pruneGame = (folder: string): Promise<string[]> =>
  pruneSnapshots(
    join(folder, "game"),
    ["now", "previous"].map((name) => join(folder, "game.releases", name)),
  );
