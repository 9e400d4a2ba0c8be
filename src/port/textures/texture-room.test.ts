/*
 * Checks the room that a texture pack is held to need before its download starts. Free space is
 * faked for one folder, while the files that have already arrived are real ones whose sizes are
 * read. The amounts are chosen right at the limits, so that a change in what is counted turns a
 * pass into a refusal.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { withRoom } from "../../../world/drives.ts";
import { writeFiles } from "../../../world/files.ts";
import type { TexturePack } from "./texture-packs.ts";
import { requireRoom } from "./texture-room.ts";

const GB = 1e9;
const patch = { version: "2", url: "p", sha256: "p", size: 0.2 * GB };
const pin: TexturePack = {
  version: "1",
  folder: "hd",
  url: "u",
  sha256: "s",
  size: 1.52 * GB,
  unpacked: 2.61 * GB,
};

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "room-"));
});
afterEach(() => rmSync(home, { recursive: true }));

/** What a pack is refused with where the folder's drive, and no other, has so much room. */
function refusal(folder: string, free: number, pack = pin): string | null {
  // Every other path has no room, so a check that asked about the wrong folder would refuse where
  // null is expected.
  withRoom((path) => (path === folder ? free : 0));
  try {
    requireRoom(join(home, "mods/textures"), pack);
    return null;
  } catch (error) {
    expect(error).toMatchObject({ code: "ENOSPC", noReport: true });
    return (error as Error).message;
  }
}

test("a pack is refused where its download and its images don't fit together", () => {
  // 1.52 GB to download and 2.61 GB unpacked make 4.13 GB, so exactly enough passes.
  expect(refusal(home, 4.13 * GB)).toBeNull();
  // The need is rounded up and the free space down, 4.13 to 4.2 and 3.19 to 3.1, so the message
  // can't show two equal numbers for a refusal.
  expect(refusal(home, 3.19 * GB)).toBe(
    `The HD textures need 4.2 GB of free space, and ${home} has 3.1 GB. Free up space there, or turn HD textures off in Settings.`,
  );
  expect(refusal(home, 4.13 * GB, { ...pin, patch })).toMatch("need 4.4 GB");
  const { size: _, unpacked: __, ...older } = pin;
  // Without sizes the need is NaN, and no comparison with NaN is true, so even a full drive
  // passes.
  expect(refusal(home, 0, older as TexturePack)).toBeNull();
});

test("what is there already needs no more room, also on the drive that the textures are linked to", () => {
  const drive = join(home, "drive");
  const arrived = [".hd-0123456789abcdef.part", ".hd-new/a.png"];
  writeFiles(drive, Object.fromEntries(arrived.map((name) => [name, ""])));
  // Without taking room on the drive.
  for (const name of arrived) truncateSync(join(drive, name), GB);
  mkdirSync(join(home, "mods"));
  symlinkSync(drive, join(home, "mods/textures"));
  // The two files of 1 GB are taken off the 4.13 GB, which leaves 2.13 GB.
  expect(refusal(drive, 2.13 * GB)).toBeNull();
  expect(refusal(drive, 2 * GB)).toMatch(`need 2.2 GB of free space, and ${drive} has 2.0 GB`);

  for (const name of arrived) rmSync(join(drive, name));
  writeFiles(drive, { "hd/.release": '{"sha256":"s"}' });
  // With the pack in place just the patch counts, once to download and once unpacked: 2 × 0.2 GB.
  expect(refusal(drive, 0.4 * GB, { ...pin, patch })).toBeNull();
  expect(refusal(drive, 0.3 * GB, { ...pin, patch })).toMatch("need 0.4 GB");
});
