import "../alone.ts";
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { build } from "../../src/build/build-game.ts";
import { removeOldVersions } from "../../src/build/old-versions.ts";
import { useFolders } from "../../src/main/folders.ts";
import { binaryOf, config } from "../../src/main/preferences.ts";
import { exclusive } from "../../src/main/tasks/tasks.ts";
import { updatePort } from "../../src/play/setup.ts";
import { loadConfig } from "../../src/port/start-preferences.ts";

/** What changes the game that is played: a new version beside it, or a new build in its place. */
const UPDATE_WORK = {
  update: () => exclusive("update", "Update game", updatePort),
  rebuild: () => exclusive("build", "Build game", () => build()),
};
export type UpdateWork = keyof typeof UPDATE_WORK;

/** Where the games' memory cards are: a player may have put them into a build folder. */
export const cardsIn = (home: string): string => join(home, "launcher", "game", "build", "data");

/** Opens the launcher in a player's home. */
export async function startLauncher(home: string, resources: string): Promise<void> {
  Object.assign(process.env, { HOME: home, XDG_DATA_HOME: cardsIn(home), JOBS: "2" });
  useFolders({ data: join(home, "launcher"), resources, downloads: home });
  await loadConfig();
}

/** What a game says of itself; fails when it doesn't run. */
export const playedVersion = (repo: string): string =>
  execFileSync(binaryOf(repo), { encoding: "utf8" }).trim();

/** From the launcher's start to the end of the work. However the last launcher ended, there is a game to play. */
export async function doUpdateWork(name: string, home: string, resources: string): Promise<void> {
  await startLauncher(home, resources);
  playedVersion(config.repo);
  await removeOldVersions();
  playedVersion(config.repo);
  await UPDATE_WORK[name as UpdateWork]();
}
