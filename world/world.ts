import { appendFileSync, cpSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { GameId } from "../src/settings/games.ts";
import { DIST } from "./launcher.ts";
import type { WorldPort } from "./port/port.ts";
import { makeReleases } from "./port/releases.ts";
import { makeTools } from "./port/tools.ts";
import { startServer } from "./servers/server.ts";
import { type Service, startServices } from "./services.ts";

/** Where things lie in a world's folder. */
export function placesIn(folder: string) {
  const home = join(folder, "home");
  const discs: Record<GameId, string> = {
    colosseum: join(home, "Discs", "Pokémon Colosseum.iso"),
    xd: join(home, "Discs", "Pokémon XD.iso"),
  };
  const card = join(home, ".local", "share", "teko-port");
  const cards: Record<GameId, string> = { colosseum: join(card, "card-a"), xd: join(card, "xd", "card-a") };
  return {
    /** The player's home, where file dialogs begin. */
    home,
    downloads: join(home, "Downloads"),
    /** The launcher's data folder. */
    data: join(folder, "launcher"),
    discs,
    /** The memory card of each game's first save slot. */
    cards,
  };
}

export type Places = ReturnType<typeof placesIn>;

/**
 * A whole generated world: a player's home with discs and saves, and everything the launcher downloads.
 * `openLauncher(world)` opens the launcher in it.
 */
export type World = Places & {
  env: Record<string, string>;
  args: string[];
  /** The built launcher with this world's own shipped files. */
  app: string;
  services: Awaited<ReturnType<typeof startServices>>;
  /** Tells the game that runs, or the next one to start, what to do; see `world/game`. */
  tell(...commands: string[]): void;
  /** Ships a newer Colosseum with the launcher, changed in these files; it sees it from its next start on. */
  shipGame(version: string, files: Record<string, string>): void;
  close(): Promise<void>;
};

/** Starts all that is around a home: the servers, and a launcher that pins this port. */
export async function openWorld(folder: string, port: WorldPort): Promise<World> {
  const places = placesIn(folder);
  const { home, data, downloads } = places;
  for (const made of [downloads, data]) mkdirSync(made, { recursive: true });

  const server = await startServer();
  const services = await startServices({ folder, home, data, server, commit: port.release().commit });
  const running: Service[] = Object.values(services);
  const shipped = Object.assign(makeTools(server).data, ...running.map((service) => service.shipped));
  const { resources } = makeReleases(folder, server, shipped, port);
  const app = join(folder, "app");
  rmSync(app, { recursive: true, force: true });
  for (const part of [DIST, resources]) cpSync(part, app, { recursive: true });
  // Without it the game would leave at once. In a world opened again the game goes on where it stopped reading.
  const commands = join(folder, "game-commands");
  appendFileSync(commands, "");
  const env = {
    WORLD_GAME_COMMANDS: commands,
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, "AppData", "Roaming"),
    LOCALAPPDATA: join(home, "AppData", "Local"),
    XDG_STATE_HOME: join(home, ".local", "state"),
    XDG_CONFIG_HOME: join(home, ".config"),
    XDG_DATA_HOME: join(home, ".local", "share"),
    XDG_CACHE_HOME: join(home, ".cache"),
  };
  return {
    ...places,
    env: Object.assign(env, ...running.map((service) => service.env)),
    args: [],
    app,
    services,
    tell: (...told) => appendFileSync(commands, told.map((line) => `${line}\n`).join("")),
    shipGame(version, files) {
      const release = port.release("colosseum", version, port.port.commit(files));
      writeFileSync(join(app, "data", "game-release.json"), JSON.stringify(release));
    },
    async close() {
      await Promise.all([server, ...running].map((service) => service.close?.()));
    },
  };
}
