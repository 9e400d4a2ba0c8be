import { readFileSync, rmSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { crc32 } from "node:zlib";
import { readRecord, readText } from "../../main/files/files.ts";
import { shippedRecord } from "../../main/releases.ts";
import type { AnyRecord } from "../../rules/values.ts";
import { get } from "../../settings/games.ts";
import { followedFiles } from "../followed-files.ts";

type Archive = { url: string; sha256: string; size: number };

/** An HD texture pack as the launcher's release pins it. */
export type TexturePack = {
  version: string;
  /** The folder the pack unpacks to. */
  folder: string;
  /** Absent when the pack comes in parts. */
  url?: string;
  /** A pack in parts is known by its first part's. */
  sha256: string;
  size: number;
  /** The bytes it takes once unpacked. */
  unpacked: number;
  /** A pack larger than one release file can hold, in order. */
  parts?: Archive[];
  /** Images the pack gets wrong: the game or model draws its own. */
  leaveOut?: string[];
  /** Images mended since the pack was published, unpacked over it. */
  patch?: Archive & { version: string };
};

/** A texture pack's pin, or null while the launcher ships none to download. */
function pinnedPack(name: string): TexturePack | null {
  const pin = shippedRecord(name);
  const complete = pin && typeof pin.folder === "string" && typeof pin.sha256 === "string";
  return complete && (pin.url || pin.parts) ? (pin as TexturePack) : null;
}

export const texturePack = (game?: unknown): TexturePack | null => pinnedPack(get(game).texturePack);
export const pbrTexturePack = (): TexturePack | null => pinnedPack("pbr-texture-pack.json");
export const usumTexturePack = (): TexturePack | null => pinnedPack("usum-texture-pack.json");

/** Whether a name beside a pack's folder is the launcher's own for what is arriving of the pack, or half unpacked. */
export const isArriving = (name: string, pack: string): boolean =>
  name.startsWith(`.${pack}-`) && /^(new|[\da-f]{16}\.(zip|part))$/.test(name.slice(pack.length + 2));

export const texturePackDirectory = (root: string): string => join(root, "mods", "textures");
export const pbrTextureDirectory = (work: string): string => join(work, "textures");

export const pbrTextureFolder = (work: string, pack = pbrTexturePack()): string =>
  join(pbrTextureDirectory(work), pack?.folder ?? "pbr-upscale-4x");

const marker = (folder: string): AnyRecord => readRecord(join(folder, ".release")) ?? {};

/** Whether the pack is in its folder, be it without its patch. */
export const hasPack = (directory: string, pack: TexturePack | null): boolean =>
  pack !== null && marker(join(directory, pack.folder)).sha256 === pack.sha256;

export function texturePackInstalled(root: string, game?: unknown): boolean {
  const pack = texturePack(game);
  if (!pack) return false;
  const { sha256, patch } = marker(join(texturePackDirectory(root), pack.folder));
  return sha256 === pack.sha256 && (!pack.patch || patch === pack.patch.sha256);
}

export const pbrTexturesInstalled = (work: string, pack = pbrTexturePack()): boolean =>
  hasPack(pbrTextureDirectory(work), pack);

type Settings = { textures?: unknown };

export const hdVisualsInstalled = (root: string, settings: Settings, game?: unknown): boolean =>
  !settings.textures || texturePackInstalled(root, game);

/** Removes the images the installed pack gets wrong; gives the names removed. */
export function dropLeftOutTextures(root: string, game?: unknown): string[] {
  const pack = texturePack(game);
  if (!pack?.leaveOut?.length || !texturePackInstalled(root, game)) return [];
  return drop(join(texturePackDirectory(root), pack.folder), pack.leaveOut);
}

export function dropLeftOutPbrTextures(work: string, pack = pbrTexturePack()): string[] {
  if (!pack?.leaveOut?.length || !pbrTexturesInstalled(work, pack)) return [];
  return drop(pbrTextureFolder(work, pack), pack.leaveOut);
}

const COPYING_MS = 3_600_000;

function changedAt(path: string): number {
  const { mtimeMs, ctimeMs } = statSync(path);
  return Math.max(mtimeMs, ctimeMs);
}

/** Whether an image is the pack's: the player may have put their own in its place. */
function isUnpacked(folder: string, name: string): boolean {
  const image = join(folder, name);
  const unpacked = readText(join(folder, ".files"));
  // Older launchers kept no list. Theirs is what hasn't changed since the pack was whole, or copied to its place.
  if (unpacked === null) return changedAt(image) <= changedAt(join(folder, ".release")) + COPYING_MS;
  const digest = crc32(readFileSync(image)).toString(16).padStart(8, "0");
  return unpacked.includes(`${digest} ${name}\n`);
}

function drop(folder: string, names: string[]): string[] {
  return names.filter((name) => {
    if (name !== basename(name) || name.includes("\\") || name === "." || name === "..") return false;
    try {
      if (!isUnpacked(folder, name)) return false;
      rmSync(join(folder, name));
      return true;
    } catch {
      return false; // Gone already, or left for the next play.
    }
  });
}

/** The player's own images, made for Dolphin; outside every game folder, so that all versions share them. */
export const customTextureDirectory = (data: string): string => join(data, "custom-textures");

export function customTexturesPresent(folder: string): boolean {
  for (const { name } of followedFiles(folder)) if (/^tex1_.*\.(dds|png)$/i.test(name)) return true;
  return false;
}

/** The folders the game reads its textures from; the first image found wins. */
export function texturePackFolders(
  settings: Settings,
  root: string,
  customTextures?: string | null,
  pbrTextures?: string | null,
  usumTextures?: string | null,
): string[] {
  const folders = [
    customTextures && customTexturesPresent(customTextures) ? customTextures : null,
    settings.textures ? texturePackDirectory(root) : null,
    pbrTextures,
    usumTextures,
  ];
  return folders.filter((folder): folder is string => Boolean(folder));
}
