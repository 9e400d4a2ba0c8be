/*
 * Checks the heartbeat's values against an installed game and a task placed in the slots by hand.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { app } from "../../../world/electron.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { config } from "../../main/preferences.ts";
import { slots } from "../../main/tasks/task-slots.ts";
import { exclusive, playLabel } from "../../main/tasks/tasks.ts";
import { heartbeatPayload } from "./usage.ts";

afterEach(() => {
  // The slots are shared by the whole module, so a task left here would make a later heartbeat
  // claim that a game is running.
  slots.active = null;
  vi.restoreAllMocks();
});

test("a heartbeat tells the chosen game's version, and whether it is being played", async () => {
  vi.spyOn(app, "getVersion").mockReturnValue("0.1.0");
  const place = installedGames();
  place.open("xd");
  writeFileSync(join(config.repo, "build", "launcher-build.json"), '{"gameVersion":"1.2"}');
  expect(heartbeatPayload()).toMatchObject({ launcherVersion: "0.1.0", gameVersion: "1.2", playing: false });
  // Play's own task is named for what comes before the game.
  await exclusive("update", "Prepare game", () => {
    const child = { detail: "", percent: null, startedAt: 0, child: null };
    // Play may build before the game opens. The heartbeat goes by the task's kind, so this build
    // doesn't count as playing, and only the "play" task below does.
    slots.active = { kind: "build", label: "Build game", ...child };
    expect(heartbeatPayload().playing).toBe(false);
    slots.active = { kind: "play", label: playLabel(), ...child };
    expect(heartbeatPayload().playing).toBe(true);
  });
  place.remove();
});
