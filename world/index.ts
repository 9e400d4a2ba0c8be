import { appendFileSync, cpSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeDisc } from "./discs/disc.ts";
import { titleFiles } from "./discs/title-logos.ts";
import { makeReleases } from "./port/releases.ts";
import { makeTools } from "./port/tools.ts";
import { cardSave, gciFile } from "./saves/saves.ts";
import { startServer } from "./servers/server.ts";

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
  /** Tells the game that runs, or the next one to start, what to do; see `world/game`. */
  tell(...commands: string[]): void;
  /** Ships a newer Colosseum with the launcher, changed in these files; it sees it from its next start on. */
  shipGame(version: string, files: Record<string, string>): void;
  close(): Promise<void>;
};

export async function makeWorld(folder: string): Promise<World> {
  const home = join(folder, "home");
  const discs = join(home, "Discs");
  const downloads = join(home, "Downloads");
  const data = join(folder, "launcher");
  for (const made of [discs, downloads, data]) mkdirSync(made, { recursive: true });

  writeDisc(join(discs, "Pokémon Colosseum.iso"), { files: titleFiles("colosseum") });
  writeDisc(join(discs, "Pokémon XD.iso"), { game: "xd", files: titleFiles("xd") });
  writeFileSync(join(downloads, "Colosseum save.gci"), gciFile(cardSave("colosseum")));

  const server = await startServer();
  const { port, resources } = makeReleases(folder, server, makeTools(server).data);
  const app = join(folder, "app");
  for (const part of [DIST, resources]) cpSync(part, app, { recursive: true });
  // Without it the game would leave at once.
  const commands = join(folder, "game-commands");
  writeFileSync(commands, "");
  return {
    data,
    home,
    env: {
      WORLD_GAME_COMMANDS: commands,
      HOME: home,
      USERPROFILE: home,
      APPDATA: join(home, "AppData", "Roaming"),
      LOCALAPPDATA: join(home, "AppData", "Local"),
      XDG_STATE_HOME: join(home, ".local", "state"),
      XDG_CONFIG_HOME: join(home, ".config"),
      XDG_DATA_HOME: join(home, ".local", "share"),
      XDG_CACHE_HOME: join(home, ".cache"),
    },
    args: [],
    app,
    tell: (...told) => appendFileSync(commands, told.map((line) => `${line}\n`).join("")),
    shipGame(version, files) {
      const release = port.release("colosseum", version, port.port.commit(files));
      writeFileSync(join(app, "data", "game-release.json"), JSON.stringify(release));
    },
    close: () => server.close(),
  };
}
