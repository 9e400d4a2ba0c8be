import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { withDisc } from "../formats/disc/disc.ts";
import { colosseumLogo, type Logo } from "../formats/logos/colosseum-logo.ts";
import { xdLogo } from "../formats/logos/xd-logo.ts";
import { png } from "../formats/textures/png.ts";
import { writeWhole } from "../main/files/atomic-file.ts";
import { readRecord } from "../main/files/files.ts";
import { textureNames } from "../port/textures/texture-names.ts";
import { listOf } from "../rules/values.ts";
import { type GameId, get, identifyDisc } from "../settings/games.ts";

/** A game's title logo, read once from the player's own disc and then kept as a PNG. */

type PackFolder = string | null | undefined;
type LogoOptions = { language?: string; packFolder?: PackFolder };
type CachedLogo = { file: string; hdNames: string[] };

/** Where a language pack keeps its own logo scene. */
export const packLogoFile = (packFolder: PackFolder): string | null =>
  packFolder ? join(packFolder, "files", "title.fsys", "logo_demo.rdat") : null;

export function readLogo(game: GameId, rom: string, { packFolder }: LogoOptions = {}): Logo {
  return withDisc(rom, (disc) => {
    if (identifyDisc(disc.gameId)?.game.id !== game) {
      throw new Error(`The disc isn't ${get(game).name} (it is ${disc.gameId}).`);
    }
    if (game === "xd") return xdLogo(disc);
    const own = packLogoFile(packFolder);
    return colosseumLogo(disc, own && existsSync(own) ? readFileSync(own) : null);
  });
}

/** Another disc, language or pack logo gives another key, so a kept logo is never an old one. */
export function logoKey(game: GameId, rom: string, language = "en", packFolder?: PackFolder): string {
  const { size, mtimeMs } = statSync(rom);
  const own = packLogoFile(packFolder);
  const ownTime = (own && statSync(own, { throwIfNoEntry: false })?.mtimeMs) ?? null;
  const parts = JSON.stringify([game, resolve(rom), size, mtimeMs, language, ownTime]);
  return `${game}-${createHash("sha256").update(parts).digest("hex").slice(0, 20)}`;
}

function keptNames(file: string): string[] {
  const names = listOf(readRecord(file)?.hdNames);
  return names.filter((name): name is string => typeof name === "string");
}

/** The logo from the cache folder, which holds one for each game, or else from the disc. */
export async function cachedLogo(
  folder: string,
  game: GameId,
  rom: string,
  options: LogoOptions = {},
): Promise<CachedLogo> {
  const key = logoKey(game, rom, options.language, options.packFolder);
  const file = join(folder, `${key}.png`);
  const record = join(folder, `${key}.json`);
  if (existsSync(file)) return { file, hdNames: keptNames(record) };

  const { width, height, rgba, disc } = readLogo(game, rom, options);
  const hdNames = disc ? await textureNames(disc) : [];
  mkdirSync(folder, { recursive: true });
  for (const name of readdirSync(folder)) {
    if (name.startsWith(`${game}-`) && !name.startsWith(key)) rmSync(join(folder, name), { force: true });
  }
  writeWhole(record, JSON.stringify({ width, height, hdNames }));
  writeWhole(file, png(width, height, rgba));
  return { file, hdNames };
}

/** The image an HD texture pack has for the logo, or null. */
export function hdLogoFile(index: ReadonlyMap<string, string>, hdNames: readonly string[]): string | null {
  const name = hdNames.find((one) => index.has(one));
  return name === undefined ? null : index.get(name)!;
}
