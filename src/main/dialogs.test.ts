import { expect, test, vi } from "vitest";
import { dialog } from "../../world/electron.ts";
import { choosePaths, pressed } from "./dialogs.ts";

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
  // A Mac shows the message alone.
  expect(open).toHaveBeenLastCalledWith({ title: "A", message: "A" });
});

test("nor does it ask twice: it is answered as cancelled", async () => {
  const open = vi.spyOn(dialog, "showMessageBox").mockResolvedValue({ response: 0, checkboxChecked: false });
  const press = () =>
    pressed({ window: null }, { message: "Which?", buttons: ["A", "B", "Cancel"], cancelId: 2 });
  expect(await Promise.all([press(), press()])).toEqual([0, 2]);
  expect(open).toHaveBeenCalledTimes(1);
});
