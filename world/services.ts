import { startDiscord } from "./desktop/discord.ts";
import { startCodeHost } from "./servers/code-host.ts";
import { startRoomServer } from "./servers/room-server.ts";
import type { WorldServer } from "./servers/server.ts";

/** The world that a service starts in. `server` serves files; `commit` is the one that its games are pinned at. */
export type Surroundings = {
  folder: string;
  home: string;
  data: string;
  server: WorldServer;
  commit: string;
};

/** Something that runs, or is shipped, for as long as a world stands. Its other fields are for tests to work it by. */
export type Service = {
  /** Added to the launcher's environment. */
  env?: Record<string, string>;
  /** Data files shipped with this world's launcher, by name. */
  shipped?: Record<string, unknown>;
  close?(): void | Promise<void>;
};

/** Every world starts these, each at hand as `world.services.<name>`. */
export async function startServices(around: Surroundings) {
  return {
    // One line each: name: await startIt(around),
    rooms: await startRoomServer({ rivals: { commit: around.commit } }),
    discord: await startDiscord(),
    codeHost: startCodeHost(around.server),
  } satisfies Record<string, Service>;
}
