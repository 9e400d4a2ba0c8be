/** What the page's every refresh costs a player with thousands of backups and every save slot taken. */
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { state } from "../../src/app/state.ts";
import { useFolders } from "../../src/main/folders.ts";
import { config, readPreferences, useConfig } from "../../src/main/preferences.ts";
import { identity } from "../../src/port/versions/versions.ts";
import { backupRoot } from "../../src/saves/backups/backups.ts";
import { slotDirectory } from "../../src/saves/card-folders.ts";
import type { GameRelease } from "../../src/settings/game-source.ts";
import { writeDisc } from "../../world/discs/disc.ts";
import { writeFiles } from "../../world/files.ts";
import { makeResources } from "../../world/port/releases.ts";
import { colosseumSave } from "../../world/saves/saves.ts";
import { median, type Row, took } from "../measuring.ts";

const PIN: GameRelease = {
  version: "1.0",
  repository: "https://host.invalid/port.git",
  branch: "main",
  commit: "1".repeat(40),
  portPatch: "port-launcher.patch",
  decompRepository: "https://host.invalid/decomp.git",
  decomp: "2".repeat(40),
};

/** What every player has who has saves: a disc, and the game built from it. */
function makeGame(): void {
  const files = {
    "build.sh": "",
    "run.sh": "",
    "tools/befix.py": "",
    "host/saveslots.c": "",
    ".git/HEAD": PIN.commit,
    "deps/colosseum-decomp/configure.py": "",
    "deps/colosseum-decomp/.git/HEAD": PIN.decomp,
    "build/colosseum": "",
    "build/launcher-build.json": JSON.stringify(identity(process.platform, process.arch, PIN)),
  };
  writeDisc(config.rom);
  writeFiles(config.repo, files);
}

type Home = { folder: string; times: number[] };

/** Has the launcher live in a home. */
function enter({ folder }: Home): void {
  process.env.HOME = folder;
  process.env.XDG_DATA_HOME = join(folder, "data");
  useFolders({ data: folder, resources: join(folder, "resources") });
  useConfig(readPreferences({ rom: join(folder, "disc.iso") }));
}

/** A home with so many saves and backups; every backup is of one of the saves. */
function makeHome(saves: number, backups: number): Home {
  const home = { folder: mkdtempSync(join(tmpdir(), "bench-saves-")), times: [] };
  makeResources(join(home.folder, "resources"), {
    "game-release.json": PIN,
    "tool-assets.json": { platforms: { [process.platform]: { name: "tools", url: "", sha256: "" } } },
  });
  enter(home);
  makeGame();
  const save = colosseumSave();
  for (let slot = 1; slot <= saves; slot++) {
    mkdirSync(slotDirectory("colosseum", slot), { recursive: true });
    writeFileSync(join(slotDirectory("colosseum", slot), "pokemon_colosseum.dat"), save);
  }
  for (let i = 0; i < backups; i++) {
    const time = new Date(1.7e12 + i * 60_000).toISOString();
    const folder = join(backupRoot(), `${time.replace(/[:.]/g, "-")}-000000`);
    mkdirSync(folder, { recursive: true });
    const source = slotDirectory("colosseum", (i % saves) + 1);
    const manifest = { version: 1, reason: "before-play", createdAt: time, source, files: [] };
    writeFileSync(join(folder, "manifest.json"), JSON.stringify(manifest));
  }
  // The last backup is from yesterday.
  const yesterday = Date.now() / 1000 - 86_400;
  utimesSync(backupRoot(), yesterday, yesterday);
  return home;
}

export function saves(): Row[] {
  const few = makeHome(1, 20);
  const many = makeHome(99, 2000);
  // In turns, so that both meet the same computer.
  for (let round = 0; round < 20; round++) {
    for (const home of [few, many]) {
      enter(home);
      state();
      home.times.push(median(Array.from({ length: 50 }, () => took(state))));
    }
  }
  // The round of each that other programs disturbed least.
  const value = Math.min(...many.times) / Math.min(...few.times);
  return [{ name: "The state record with 2,000 backups and 99 slots, against 20 and one", value, goal: 2 }];
}
