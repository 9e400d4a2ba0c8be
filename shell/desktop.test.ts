/*
 * Tests opening and trashing files on Linux inside a throwaway home. `XDG_DATA_HOME` and `PATH`
 * point into it, so the trash lands there and the `xdg-open` found is the one a test has written.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openFolder } from "../src/main/open-folder.ts";
import { shell } from "./desktop.ts";

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "desktop-"));
  vi.stubEnv("XDG_DATA_HOME", join(home, "data"));
  vi.stubEnv("PATH", join(home, "bin"));
  mkdirSync(join(home, "bin"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

function desktopOpens(script: string): void {
  // `/bin/sh` is an absolute path and `echo` is built into the shell, so the scripts work with the
  // narrowed `PATH`.
  writeFileSync(join(home, "bin", "xdg-open"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

test.runIf(process.platform === "linux")(
  "opens what the desktop can open, and says when it can't",
  async () => {
    const opened = join(home, "opened");
    desktopOpens(`echo "$1" > "${opened}"`);
    const folder = join(home, "a & b");
    mkdirSync(folder);
    expect(await openFolder(folder)).toBe("");
    // Polled, because the opening may be reported before the script has written its file.
    await expect.poll(() => readFileSync(opened, "utf8")).toBe(`${folder}\n`);
    expect(await shell.openPath(join(home, "gone"))).not.toBe("");

    desktopOpens("exit 3");
    await expect(shell.openExternal("https://example.invalid/")).rejects.toThrow();
  },
);

test.runIf(process.platform === "linux")("puts files in the trash beside others of their name", async () => {
  const trash = join(home, "data", "Trash");
  for (const text of ["first", "second"]) {
    writeFileSync(join(home, "save é.gci"), text);
    await shell.trashItem(join(home, "save é.gci"));
  }
  expect(existsSync(join(home, "save é.gci"))).toBe(false);
  expect(readFileSync(join(trash, "files", "save é.gci"), "utf8")).toBe("first");
  // The number goes before the extension, and the first file keeps its plain name.
  expect(readFileSync(join(trash, "files", "save é.2.gci"), "utf8")).toBe("second");
  const note = readFileSync(join(trash, "info", "save é.2.gci.trashinfo"), "utf8");
  // The note percent-encodes the path's UTF-8 bytes but keeps its slashes: the space is `%20`, `é`
  // is `%C3%A9`.
  expect(note).toContain(`Path=${home}/save%20%C3%A9.gci\n`);
  await expect(shell.trashItem(join(home, "gone"))).rejects.toThrow();
});
