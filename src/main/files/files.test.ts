import { mkdtempSync, openSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { contentOf } from "./busy-files.ts";
import { firstBytes, inside, readRecord, readText } from "./files.ts";

vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, openSync: vi.fn(fs.openSync), readFileSync: vi.fn(fs.readFileSync) };
});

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

test("a file that another program keeps to itself is waited for once: some are read at every drawing", () => {
  const file = join(mkdtempSync(join(tmpdir(), "files-")), "held");
  writeFileSync(file, "text");
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  vi.spyOn(Atomics, "wait").mockReturnValue("timed-out");
  onTestFinished(() => void vi.resetAllMocks());
  const tries = vi.mocked(readFileSync).mockImplementation(() => {
    throw Object.assign(new Error("in use"), { code: "EBUSY" });
  });
  const triesOf = (read: () => unknown) => {
    tries.mockClear();
    read();
    return tries.mock.calls.length;
  };
  expect([1, 2].map(() => triesOf(() => readText(file)))).toEqual([20, 1]);
  tries.mockReset();
  expect(readText(file)).toBe("text");
});

test.each([readText, readRecord, contentOf, (file: string) => firstBytes(file, 9)])(
  "what another program has open for a moment on Windows isn't taken for missing",
  (read) => {
    const file = join(mkdtempSync(join(tmpdir(), "files-")), "card-slot");
    writeFileSync(file, '{"slot":3}');
    const content = read(file);
    expect(content).not.toBeNull();
    vi.spyOn(process, "platform", "get").mockReturnValue("win32");
    onTestFinished(() => void vi.resetAllMocks());
    const busy = () => {
      throw Object.assign(new Error("in use"), { code: "EBUSY" });
    };
    vi.mocked(openSync).mockImplementationOnce(busy);
    vi.mocked(readFileSync).mockImplementationOnce(busy);
    expect(read(file)).toEqual(content);
    expect(read(`${file}-2`)).toBeNull();
  },
);
