/*
 * Gives Electron's dialogs prepared answers and checks two rules: a question that is still open
 * isn't asked again at once, and a file dialog starts in the folder remembered for its kind. Each
 * test begins with a new data folder and preferences read from it, so that no remembered folder
 * passes from one test to the next.
 */
import { mkdtempSync, rmdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { dialog } from "../../world/electron.ts";
import { choosePaths, pressed } from "./dialogs.ts";
import { useFolders } from "./folders.ts";
import { readPreferences, savedPreferences, useConfig } from "./preferences.ts";

/**
 * Reads the saved preferences anew, which also serves as a restart in the middle of a test.
 */
const start = () => useConfig(readPreferences(savedPreferences()));
beforeEach(() => {
  const data = mkdtempSync(join(tmpdir(), "dialogs-"));
  useFolders({ data, resources: data });
  start();
});

test("the second half of a double click opens no second dialog, and another question does", async () => {
  const choose = (title: string) => choosePaths({ window: null }, { title });
  let answer = (_: { canceled: boolean; filePaths: string[] }) => {};
  // The first dialog stays open until `answer` is called; those after it give `/b` immediately.
  const open = vi.spyOn(dialog, "showOpenDialog").mockReturnValueOnce(
    new Promise((done) => {
      answer = done;
    }),
  );
  open.mockResolvedValue({ canceled: false, filePaths: ["/b"] });
  const first = choose("A");
  // The second A comes within 1000 ms of the first, which is still open, so it gets no paths. B
  // has other words and is asked.
  expect([await choose("A"), await choose("B")]).toEqual([[], ["/b"]]);
  answer({ canceled: false, filePaths: ["/a"] });
  // Answering the first A removes its entry, so the next A needn't wait out the 1000 ms.
  expect([await first, await choose("A")]).toEqual([["/a"], ["/b"]]);
  // A Mac shows the message alone.
  expect(open).toHaveBeenLastCalledWith(expect.objectContaining({ title: "A", message: "A" }));
});

test("a file dialog opens where the player last found a file of its kind, also after a restart", async () => {
  const music = mkdtempSync(join(tmpdir(), "music-"));
  const open = vi.spyOn(dialog, "showOpenDialog");
  const opensIn = async (title: string, name: string, filePaths: string[]) => {
    open.mockResolvedValueOnce({ canceled: !filePaths.length, filePaths });
    await choosePaths({ window: null }, { title, filters: [{ name, extensions: ["x"] }] });
    return open.mock.lastCall?.[0];
  };
  expect(await opensIn("For the first song", "Music", [join(music, "a.x")])).toHaveProperty(
    "defaultPath",
    undefined,
  );
  // The title is new, but the filter's name is the kind, so the folder of `a.x` is offered.
  expect(await opensIn("For the second song", "Music", [])).toHaveProperty("defaultPath", music);
  expect(await opensIn("Your disc", "Discs", ["/discs/a.x"])).toHaveProperty("defaultPath", undefined);
  start();
  expect(await opensIn("For the third song", "Music", [])).toHaveProperty("defaultPath", music);
  // The folder stays in the preferences, but one that no longer exists isn't offered.
  rmdirSync(music);
  expect(await opensIn("For the fourth song", "Music", [])).toHaveProperty("defaultPath", undefined);
});

test("nor does it ask twice: it is answered as cancelled", async () => {
  const open = vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 0, checkboxChecked: false });
  const press = () =>
    pressed({ window: null }, { message: "Which?", buttons: ["A", "B", "Cancel"], cancelId: 2 });
  // The first press gets button 0; the second never reaches the dialog and gets its `cancelId`, 2.
  expect(await Promise.all([press(), press()])).toEqual([0, 2]);
  expect(open).toHaveBeenCalledTimes(1);
});
