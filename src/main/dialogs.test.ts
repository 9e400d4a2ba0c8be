import { expect, test, vi } from "vitest";
import { dialog } from "../../world/electron.ts";
import { choosePaths } from "./dialogs.ts";

test("the second half of a double click opens no second dialog, and another question does", async () => {
  const choose = (title: string) => choosePaths({ window: null }, { title });
  let answer = (_: { canceled: boolean; filePaths: string[] }) => {};
  const open = vi.spyOn(dialog, "showOpenDialog").mockReturnValueOnce(
    new Promise((done) => {
      answer = done;
    }),
  );
  open.mockResolvedValue({ canceled: false, filePaths: ["/b"] });
  const first = choose("A");
  expect([await choose("A"), await choose("B")]).toEqual([[], ["/b"]]);
  answer({ canceled: false, filePaths: ["/a"] });
  expect([await first, await choose("A")]).toEqual([["/a"], ["/b"]]);
});
