/*
 * Gives one test a home folder of its own and returns helpers that put saves and files there,
 * script the answers of Electron's dialogs and ask the given handlers. The environment, folders
 * and preferences are set first, so that the helpers find them in place. Much of this state is
 * global to the process, so a hook undoes it when the test ends. The function must therefore be
 * called while a test is running.
 */
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { Handlers } from "../../src/app/channels.ts";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import { slots } from "../../src/main/tasks/task-slots.ts";
import { running } from "../../src/port/running/running.ts";
import { storySave } from "../../src/saves/access/live-game.ts";
import { cardDirectory } from "../../src/saves/cards.ts";
import { readCard } from "../../src/saves/model/card.ts";
import type { GameId } from "../../src/settings/games.ts";
import { askerOf } from "../asking.ts";
import { dialog } from "../electron.ts";
import { writeFiles } from "../files.ts";
import { cardsHome, putSave } from "../saves/cards.ts";

/** A player's home for one test, in which requests are answered without a window. */
export function windowlessPlayer(handlers: Partial<Handlers>, preferences: Record<string, unknown> = {}) {
  const place = cardsHome();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  useFolders({ data: place.home, resources: place.home, downloads: place.home });
  useConfig(readPreferences(preferences));
  // Runs after a failed test as well. The shared state is cleared before the folder that it may
  // refer to is removed.
  onTestFinished(() => {
    running.storyGame = null;
    storySave.live = null;
    slots.operation = null;
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    place.remove();
  });
  return {
    home: place.home,
    save: (game: GameId, content?: Parameters<typeof putSave>[2]) =>
      putSave(cardDirectory(game), game, content),
    saved: (game: GameId) => readCard(cardDirectory(game), game),
    file: (name: string, bytes: Uint8Array | string): string =>
      join(writeFiles(place.home, { [name]: bytes }), name),
    /** What the file dialogs answer from now on; nothing cancels them. */
    picks: (...filePaths: string[]) =>
      vi.spyOn(dialog, "showOpenDialog").mockResolvedValue({ canceled: !filePaths.length, filePaths }),
    /** The button pressed in the questions from now on, after what happens while one is open. */
    presses: (response: number, meanwhile = () => {}) =>
      vi.spyOn(dialog, "showMessageBox").mockImplementation(async () => {
        // Runs before the promise resolves, so a test can change something while the question
        // still counts as open.
        meanwhile();
        return { response, checkboxChecked: false };
      }),
    // Occupies the slot without starting any work, so requests meet a task in progress.
    beginTask(): void {
      slots.operation = { kind: "build", label: "Build", detail: "", percent: null, startedAt: 0 };
    },
    ask: askerOf(handlers),
  };
}
