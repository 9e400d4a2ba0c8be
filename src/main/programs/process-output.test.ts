import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { PassThrough } from "node:stream";
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ActivityEntry } from "../logs/activity-log.ts";
import { codePageDecoder } from "./code-page.ts";
import { observeProcess } from "./process-output.ts";

/** What is shown and what ends as a line when a program prints these pieces. */
async function printed(pieces: (string | number[])[], codePage: TextDecoder | null = null) {
  const stdout = new PassThrough();
  const child = Object.assign(new EventEmitter(), { stdout, stderr: null }) as unknown as ChildProcess;
  const shows: string[] = [];
  const lines: string[] = [];
  const done = observeProcess(child, {
    output: (text, stream, entry): ActivityEntry => {
      shows.push(text);
      return { id: entry?.id ?? 1, sequence: 1, stream, text };
    },
    line: (text) => lines.push(text),
    capture: true,
    codePage,
  });
  for (const piece of pieces) {
    stdout.write(typeof piece === "string" ? piece : Buffer.from(piece));
    await nextTurn();
    await nextTurn();
  }
  child.emit("close", 0, null);
  return { shows, lines, ...(await done) };
}

test("a character that comes in two parts waits for its rest", async () => {
  const { shows, lines } = await printed(["caf", [0xc3], [0xa9, 0x0a]]);
  expect(shows).toEqual(["caf", "café"]);
  expect(lines).toEqual(["café"]);
});

test("the beginning of an address isn't shown before it is known to hold no login", async () => {
  const { shows, lines } = await printed(["from https://ann:sec", "ret@host.invalid/a", "b\n"]);
  expect(shows.slice(0, 2)).toEqual(["from https://", "from https://ann:secret@host.invalid/a"]);
  expect(lines).toEqual(["from https://ann:secret@host.invalid/ab"]);
});

test.each<[pieces: string[], lines: string[]]>([
  [
    ["a\r", "\nb\r\n"],
    ["a", "b"],
  ],
  [["a\n\rb\n"], ["a", "", "b"]],
  [
    ["1%\r2%\r", "3%", "\n"],
    ["1%", "2%", "3%"],
  ],
  [["no end"], ["no end"]],
  [["\u001b[1mbold\u001b[0m\n"], ["bold"]],
])("%j is read as %j", async (pieces, lines) => {
  const result = await printed(pieces);
  expect(result.lines).toEqual(lines);
  expect(result.stdout).toBe(pieces.join(""));
});

test("a line in the Windows code page reads right between two in UTF-8", async () => {
  const anna = [0xc0, 0xed, 0xed, 0xe0];
  const pieces = ["Путь\n", [...anna, 0x0a], "Путь\n", anna];
  const { lines } = await printed(pieces, codePageDecoder(1251));
  expect(lines).toEqual(["Путь", "Анна", "Путь", "Анна"]);
  expect((await printed([[0xc0, 0x0a]])).lines).toEqual(["\ufffd"]);
});

test("code pages that can't be read have no decoder", () => {
  expect(codePageDecoder(932)?.encoding).toBe("shift_jis");
  expect([65001, 0, -1, Number.NaN, 1.5, 437].map(codePageDecoder)).toEqual(Array(6).fill(null));
});
