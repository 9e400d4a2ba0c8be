import { expect, test, vi } from "vitest";
import { dialog } from "../../world/electron.ts";
import { choosePaths, chooseSavePath } from "./dialogs.ts";

test("the second half of a double click opens no second file dialog", async () => {
  const sender = { window: null };
  let answer = (_: { canceled: boolean; filePaths: string[] }) => {};
  const open = vi.spyOn(dialog, "showOpenDialog").mockReturnValue(
    new Promise((done) => {
      answer = done;
    }),
  );
  const first = choosePaths(sender, {});
  expect([await choosePaths(sender, {}), await chooseSavePath(sender, {})]).toEqual([[], null]);
  answer({ canceled: false, filePaths: ["/a"] });
  expect([await first, await choosePaths(sender, {})]).toEqual([["/a"], ["/a"]]);
  expect(open).toHaveBeenCalledTimes(2);
});
