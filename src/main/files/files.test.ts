import { expect, test } from "vitest";
import { inside } from "./files.ts";

test.each<[platform: string, folder: string, path: string, lies: boolean]>([
  ["linux", "/games/xd", "/games/xd/build", true],
  ["linux", "/games/xd", "/games/xd", true],
  ["linux", "/games/xd", "/games/XD/build", false],
  ["linux", "/games/xd", "/games/xd2", false],
  ["linux", "/games/xd", "/games/..xd", false],
  ["linux", "/games", "/games/..xd", true],
  // One folder to a Mac, whichever way its é is written.
  ["darwin", "/Users/Ren\u00e9/Games", "/users/rene\u0301/games/build", true],
  ["darwin", "/Users/Ren\u00e9/Games", "/Users/Rene/Games/build", false],
])("on %s, %s and %s", (platform, folder, path, lies) => {
  expect(inside(folder, path, platform)).toBe(lies);
});
