import { existsSync } from "node:fs";
import { join } from "node:path";
import { firstBytes, readRecord, readText } from "../main/files/files.ts";
import { recordOf } from "../rules/values.ts";
import { launcherScript } from "./launcher-scripts.ts";

/** What a checkout, or a converter's output, can do: read from its files, never failing. */

const MEGA_EFFECT_VERSION = 4;
const ITEM_ICONS_VERSION = 1;
const DEFAULT_PACKS_MIB = 512;

/** The number a version file begins with; NaN without one. */
const versionIn = (...path: string[]): number => Number.parseInt(readText(join(...path)) ?? "", 10);

/** The Pokémon among `numbers` whose Battle Revolution models a newer converter makes differently. */
export const pbrOutdated = (root: string, models: string, numbers: number[]): number[] =>
  outdated(join(root, "tools", "pbr2pkx", "remade.json"), models, numbers);

export const usumOutdated = (models: string, numbers: number[]): number[] =>
  outdated(launcherScript("3ds2pkx/remade.json"), models, numbers);

function outdated(list: string, models: string, numbers: number[]): number[] {
  const remade = Object.entries(recordOf(readRecord(list)?.remade));
  if (!remade.length) return [];
  return numbers.filter((number) => {
    const made = versionIn(models, String(number), "models-version.txt") || 1;
    return remade.some(
      ([version, changed]) => Number(version) > made && Array.isArray(changed) && changed.includes(number),
    );
  });
}

export function megaEffectFile(models: string): string | null {
  const file = join(models, "mega-evolution.bin");
  const header = firstBytes(file, 8);
  if (header?.length !== 8) return null;
  const known = header.toString("latin1", 0, 4) === "MGFX" && header.readUInt32BE(4) === MEGA_EFFECT_VERSION;
  return known ? file : null;
}

export const itemIconsReady = (out: string): boolean =>
  versionIn(out, "item-icons-version.txt") === ITEM_ICONS_VERSION;

export const pbrMakesCries = (root: string): boolean =>
  existsSync(join(root, "tools", "pbr2pkx", "cries.py"));

export const playsOwnModels = (root: string): boolean => existsSync(join(root, "host", "packlooks.c"));

export const playsPackCries = (root: string): boolean => existsSync(join(root, "host", "packcries.c"));

/** The most bytes of the Pokémon packs file that this version of the game reads. */
export function packsFileLimit(root: string): number {
  const header = readText(join(root, "host", "teko.h")) ?? "";
  const limit = /^#define TEKO_PACKS_FILE_MIB (\d+)\b/m.exec(header)?.[1];
  return Number(limit ?? DEFAULT_PACKS_MIB) * 1024 * 1024;
}
