import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { renameOver } from "./busy-files.ts";
import { storedRecord } from "./stored-record.ts";

vi.mock("./busy-files.ts", { spy: true });
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  return { ...fs, readFileSync: vi.fn(fs.readFileSync) };
});

let folder: string;
const file = () => join(folder, "state.json");
const store = (journal = false) =>
  storedRecord({ file, name: "The list", accepts: ({ version }) => version === 1, journal });

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "stored-"));
  return () => rmSync(folder, { recursive: true, force: true });
});

test("a missing file is a first run, and what is written is the owner's alone", () => {
  expect(store().read()).toBeNull();
  store().write({ version: 1 });
  expect(store().read()).toEqual({ version: 1 });
  expect(statSync(file()).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(["state.json"]);
});

test.each(["{ half", "[]", '{"version":2}'])("%s is set aside before the first write", (content) => {
  writeFileSync(file(), content);
  const list = store();
  expect(list.read()).toBeNull();
  list.write({ version: 1 });
  expect(readFileSync(`${file()}.damaged`, "utf8")).toBe(content);
});

test("a file that Windows keeps busy for a moment is not taken for a damaged one", () => {
  store().write({ version: 1, mine: true });
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  onTestFinished(() => platform.mockRestore());
  vi.mocked(readFileSync).mockImplementationOnce(() => {
    throw Object.assign(new Error("in use"), { code: "EBUSY" });
  });
  expect(store().read()).toEqual({ version: 1, mine: true });
});

test("a file that the player saved in Notepad is read as it is", () => {
  writeFileSync(file(), '\uFEFF{"version":1,\r\n"mine":true}');
  expect(store().read()).toEqual({ version: 1, mine: true });
});

test("setting aside stays owed while the file is locked, and no write gets past it", () => {
  writeFileSync(file(), "{ half");
  const list = store();
  list.read();
  vi.mocked(renameOver).mockImplementationOnce(() => {
    throw new Error("EBUSY");
  });
  expect(() => list.write({ version: 1 })).toThrow("The list can't be saved");
  expect(readFileSync(file(), "utf8")).toBe("{ half");
  list.write({ version: 1 });
  expect(readFileSync(`${file()}.damaged`, "utf8")).toBe("{ half");
});

test("a journal takes a whole write that was cut, and fails rather than start afresh while locked", () => {
  writeFileSync(file(), "");
  writeFileSync(`${file()}.tmp`, '{"version":1,"key":"a"}');
  expect(store(true).read()).toEqual({ version: 1, key: "a" });
  expect(readdirSync(folder).sort()).toEqual(["state.json", "state.json.damaged"]);

  rmSync(file());
  mkdirSync(file());
  expect(() => store(true).read()).toThrow("EISDIR");
});
