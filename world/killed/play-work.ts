/*
 * Runs one named piece of work around a play. `doPlayWork` points the process's environment at the
 * home, opens the launcher there with the preferences stored in it, and only then starts the work.
 */
import "../alone.ts";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { exclusive, playLabel } from "../../src/main/tasks/tasks.ts";
import { keepGameSettings } from "../../src/play/game-settings.ts";
import { playInstalled } from "../../src/play/play.ts";
import { openLauncher } from "../port/open-launcher.ts";

/** What the launcher does around a play, in a home made by `installedGames`. */
export const PLAY_WORK = {
  "settings save": (home: string) => {
    const folder = join(home, "launcher", "game-cache");
    mkdirSync(folder, { recursive: true });
    // The file has to be there before `keepGameSettings` is called, which is given no path or
    // values.
    writeFileSync(join(folder, "game-settings.json"), '{"volumeMusic": "60"}');
    keepGameSettings();
  },
  play: () => exclusive("play", playLabel(), playInstalled, true),
};
export type PlayWork = keyof typeof PLAY_WORK;

export async function doPlayWork(name: string, home: string): Promise<void> {
  const data = join(home, "data");
  // Changes the environment of the whole process, so two homes can't be worked on in one process
  // at the same time.
  Object.assign(process.env, {
    HOME: home,
    XDG_DATA_HOME: data,
    WORLD_GAME_COMMANDS: join(home, "commands"),
  });
  openLauncher(
    home,
    "colosseum",
    JSON.parse(readFileSync(join(home, "launcher", "preferences.json"), "utf8")),
  );
  await PLAY_WORK[name as PlayWork](home);
}
