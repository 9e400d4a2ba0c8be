import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeDisc } from "./disc.ts";
import { makeReleases } from "./releases.ts";
import { cardSave, gciFile } from "./saves.ts";
import { startServer } from "./server.ts";
import { makeTools } from "./tools.ts";

const DIST = join(import.meta.dirname, "..", "dist");

/**
 * A whole generated world: a player's home with discs and saves, and everything the launcher downloads.
 * `openLauncher(world)` opens the launcher in it.
 */
export type World = {
  /** The launcher's data folder, still empty: its first start. */
  data: string;
  /** The player's home, where file dialogs begin. */
  home: string;
  env: Record<string, string>;
  args: string[];
  /** The built launcher with this world's own shipped files. */
  app: string;
  close(): Promise<void>;
};

export async function makeWorld(folder: string): Promise<World> {
  const home = join(folder, "home");
  const discs = join(home, "Discs");
  const downloads = join(home, "Downloads");
  const data = join(folder, "launcher");
  for (const made of [discs, downloads, data]) mkdirSync(made, { recursive: true });

  writeDisc(join(discs, "Pokémon Colosseum.iso"));
  writeDisc(join(discs, "Pokémon XD.iso"), { game: "xd" });
  writeFileSync(join(downloads, "Colosseum save.gci"), gciFile(cardSave("colosseum")));

  const server = await startServer();
  const { resources } = makeReleases(folder, server, makeTools(server).data);
  const app = join(folder, "app");
  for (const part of [DIST, resources]) cpSync(part, app, { recursive: true });
  return {
    data,
    home,
    env: {
      HOME: home,
      XDG_CONFIG_HOME: join(home, ".config"),
      XDG_DATA_HOME: join(home, ".local", "share"),
      XDG_CACHE_HOME: join(home, ".cache"),
    },
    args: [],
    app,
    close: () => server.close(),
  };
}
