import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import { listDiscPokemon } from "../../src/teams/battle-data/generation-dex.ts";
import { builderData } from "../../src/teams/teams-requests.ts";
import { fullDisc } from "../discs/full-disc.ts";

/** What the team builder is given by a launcher that has only the world's Colosseum disc, for tests without a window. */
export async function worldBuilderData() {
  const folder = mkdtempSync(join(tmpdir(), "builder-data-"));
  const rom = await fullDisc("colosseum");
  useFolders({ data: folder, resources: folder, downloads: folder });
  useConfig(readPreferences({ rom }));
  const remove = () => rmSync(folder, { recursive: true, force: true });
  return { rom, data: await builderData(), disc: await listDiscPokemon(rom), remove };
}
