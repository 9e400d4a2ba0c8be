/*
 * Runs the stored colours against a real temporary folder, through a file that is cut short, then
 * whole again before the page saves.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { useFolders } from "../../main/folders.ts";
import { readLooks, saveLooks } from "./looks-file.ts";

vi.mock("../../main/logs/log.ts");

test("colours that the page never saw are kept aside, even when a play has read them since", () => {
  const data = mkdtempSync(join(tmpdir(), "looks-file-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  useFolders({ data });
  const file = join(data, "hero-looks.json");
  const whole = JSON.stringify({ colors: { wes: { coat: "#20a040" } } });
  // Ten characters are `{"colors":`, which doesn't parse, so `onThePage` holds defaults.
  writeFileSync(file, whole.slice(0, 10));
  const onThePage = readLooks();
  writeFileSync(file, whole);
  expect(readLooks().colors.wes).toEqual({ coat: "#20a040" });
  // Saves what came from the failed read, so the whole file must be moved aside.
  saveLooks(onThePage);
  expect(readFileSync(`${file}.damaged`, "utf8")).toBe(whole);
});
