import "../alone.ts";
import { join } from "node:path";
import { clean } from "../../src/build/cleanup.ts";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";

/** Free up space, for the player whose home this is. */
export async function freeUpSpace(home: string): Promise<void> {
  useFolders({ data: join(home, "launcher"), resources: home });
  useConfig(readPreferences({ repo: join(home, "game") }));
  await clean(false);
}
