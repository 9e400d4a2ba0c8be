import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, describe, expect, test } from "vitest";
import { createActivityLog } from "./activity-log.ts";
import { createSessionLog } from "./session-log.ts";

describe("the activity log", () => {
  test("keeps a growing line as one entry, and the newest lines only", () => {
    const log = createActivityLog(3);
    const first = log.write("Unpack", "stdout");
    log.write("two");
    const grown = log.write("Unpacking", "stdout", first);
    expect(log.snapshot().map(({ id, sequence, text }) => [id, sequence, text])).toEqual([
      [1, 3, "Unpacking"],
      [2, 2, "two"],
    ]);
    log.write("three");
    log.write("four");
    // Dropped already, and not among the newest.
    log.write("Unpacking done", "stdout", grown);
    expect(log.snapshot().map(({ text }) => text)).toEqual(["two", "three", "four"]);
  });

  test("is the same on the page, in whatever order its entries arrive", () => {
    const main = createActivityLog();
    const writes = [main.write("a"), main.write("b", "stdout")];
    writes.push(main.write("bc", "stdout", writes[1]), main.write("d"));
    const page = createActivityLog();
    for (const entry of [writes[3]!, writes[2]!, writes[0]!, writes[1]!, writes[2]!]) page.merge(entry);
    expect(page.snapshot()).toEqual(main.snapshot());
    expect(page.write("e")).toMatchObject({ id: 4, sequence: 5 });
  });

  test("forgets what was written before a reset, also when it comes late", () => {
    const main = createActivityLog();
    const late = main.write("old");
    main.reset();
    const page = createActivityLog();
    expect(page.resetSequence()).toBe(-1);
    page.reset(main.resetSequence());
    page.merge(late);
    page.reset(1);
    page.merge(main.write("new"));
    expect(page.snapshot().map(({ text }) => text)).toEqual(["new"]);
    expect(page.resetSequence()).toBe(2);
  });
});

describe("the session log", () => {
  let folder = "";
  const make = () => {
    folder = mkdtempSync(join(tmpdir(), "session-"));
    const errors: string[] = [];
    return { log: createSessionLog(folder, (error) => errors.push(error.message)), errors };
  };
  afterEach(() => rmSync(folder, { recursive: true }));
  const partial = [{ id: 9, sequence: 9, stream: "stdout" as const, text: "half a li" }];

  test("holds every line, and copies with the unfinished ones last", async () => {
    const { log } = make();
    log.write("before", "launcher");
    log.reset();
    log.write("Größe", "stderr");
    expect(readFileSync(log.file(), "utf8")).toBe("[stderr] Größe\n");
    if (process.platform !== "win32") expect(statSync(log.file()).mode & 0o777).toBe(0o600);
    const text = "[stderr] Größe\n[stdout] half a li\n";
    expect(await log.read(partial)).toEqual({ text, isWhole: true });
    await log.save(join(folder, "copy.log"), partial);
    expect(readFileSync(join(folder, "copy.log"), "utf8")).toBe(text);
  });

  test("copies the beginning and the end of a log too large for any clipboard", async () => {
    const { log } = make();
    log.write("first", "launcher");
    const size = 3 * 1024 ** 3;
    truncateSync(log.file(), size);
    log.write("last", "launcher");
    const { text, isWhole } = await log.read(partial);
    expect([isWhole, text.length < 5 * 1024 ** 2]).toEqual([false, true]);
    expect(text).toMatch(
      /^\[launcher\] first\n.* bytes of the log left out .*\[launcher\] last\n\[stdout\] half a li\n$/s,
    );
  });

  test("keeps those of the last few starts, and what else lies beside them", () => {
    const { log } = make();
    const name = (n: number) => `activity-2026-01-0${n}T10-00-00-000Z-77.log`;
    const others = ["activity.txt", ...[1, 2, 3, 4, 5, 6].map(name)];
    mkdirSync(join(folder, "logs"));
    for (const other of others) writeFileSync(join(folder, "logs", other), "");
    log.write("now", "launcher");
    const kept = [...[3, 4, 5, 6].map(name), basename(log.file()), "activity.txt"];
    expect(readdirSync(join(folder, "logs")).sort()).toEqual(kept.sort());
  });

  test("says once that it can't write, and tries again at the next new log", async () => {
    const { log, errors } = make();
    writeFileSync(join(folder, "logs"), "in the way");
    log.write("lost", "launcher");
    log.write("lost too", "launcher");
    expect(errors).toHaveLength(1);
    await expect(log.read()).rejects.toThrow("The session log could not be copied. See the activity log.");
    await expect(log.save("x")).rejects.toThrow("The session log could not be saved. See the activity log.");
    rmSync(join(folder, "logs"));
    mkdirSync(join(folder, "logs"));
    log.reset();
    log.write("kept", "launcher");
    expect(await log.read()).toMatchObject({ text: "[launcher] kept\n" });
  });
});
