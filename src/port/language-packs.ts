import { createHash } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { mkdir, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renameRetrying } from "../build/rename.ts";
import { zipContent, zipDirectory } from "../build/zip.ts";
import type { AnyRecord } from "../rules/values.ts";
import { type GameId, get } from "./games.ts";
import { CODE, normalizeLanguage } from "./languages.ts";
import { isThere } from "./paths.ts";
import { readRecord } from "./record-file.ts";
import { shippedRecord } from "./releases.ts";

/**
 * The game's texts, fonts and menu pictures in other languages: packs that the launcher downloads, and
 * folders that players put beside them. They lie outside the game versions, which all share them.
 */

export type CatalogPack = {
  code: string;
  name: string;
  version: string;
  url: string;
  sha256: string;
  size: number;
};

export type Choice = {
  code: string;
  name: string;
  builtIn?: true;
  installed?: boolean;
  local?: true;
  missing?: true;
};

type Settings = { language?: unknown };
type PackFile = { name: string; data: Uint8Array };

const GAMES: Readonly<Record<GameId, { folder: string; catalog: string }>> = {
  colosseum: { folder: "languages", catalog: "language-packs.json" },
  xd: { folder: "languages-xd", catalog: "xd-language-packs.json" },
};

/** Written last, so a pack with it is whole. */
const MARKER = ".release";
const LONGEST_ZIP_COMMENT = 65535;
const SILENCE_MS = 30_000;

export const folder = (dataFolder: string, game?: unknown): string =>
  join(dataFolder, GAMES[get(game).id].folder);

export function catalogFor(game?: unknown): CatalogPack[] {
  const packs = shippedRecord(GAMES[get(game).id].catalog)?.packs;
  return Array.isArray(packs) ? packs : [];
}

export const catalogPack = (code: string, catalog: readonly CatalogPack[]): CatalogPack | null =>
  catalog.find((pack) => pack.code === code) ?? null;

export const installed = (languages: string, pack: CatalogPack): boolean =>
  readRecord(join(languages, pack.code, MARKER))?.sha256 === pack.sha256;

/** Whether a pack's text is for the game whose languages folder this is; a pack that names none is Colosseum's. */
function forFolder(languages: string, pack: AnyRecord | null): boolean {
  const owner = Object.entries(GAMES).find(([, game]) => game.folder === basename(languages))?.[0];
  const discId = typeof pack?.game === "string" ? pack.game : get("colosseum").discId;
  return !owner || get(owner).discId === discId;
}

/** The packs found in a languages folder. */
export function localPacks(languages: string): { code: string; name: string; version: string }[] {
  let names: string[];
  try {
    names = readdirSync(languages);
  } catch {
    return [];
  }
  const packs = names.flatMap((code) => {
    const pack = CODE.test(code) ? readRecord(join(languages, code, "pack.json")) : null;
    if (!pack || !forFolder(languages, pack)) return [];
    const name = typeof pack.name === "string" ? pack.name.trim() : "";
    return [{ code, name: name || code, version: typeof pack.version === "string" ? pack.version : "" }];
  });
  return packs.sort((a, b) => a.name.localeCompare(b.name));
}

/** The languages that Settings offers. One chosen for the other game, or since removed, stays listed. */
export function choices(languages: string, catalog: readonly CatalogPack[], chosen: unknown): Choice[] {
  const offered: Choice[] = [
    { code: "en", name: "English", builtIn: true },
    ...catalog.map((pack) => ({ code: pack.code, name: pack.name, installed: installed(languages, pack) })),
    ...localPacks(languages)
      .filter(({ code }) => !catalogPack(code, catalog))
      .map(({ code, name }) => ({ code, name, installed: true, local: true as const })),
  ];
  const code = normalizeLanguage(chosen);
  if (offered.some((choice) => choice.code === code)) return offered;
  const known = catalogPack(code, catalogFor("colosseum")) ?? catalogPack(code, catalogFor("xd"));
  return [...offered, { code, name: known?.name ?? code, missing: true }];
}

/** The folder of the pack to play with, or null for English. */
export function chosenFolder(settings: Settings, languages: string): string | null {
  const code = normalizeLanguage(settings.language);
  if (code === "en") return null;
  const chosen = join(languages, code);
  const usable = existsSync(join(chosen, "pack.json"))
    ? forFolder(languages, readRecord(join(chosen, "pack.json")))
    : existsSync(join(chosen, "text.txt"));
  return usable ? chosen : null;
}

export function environment(settings: Settings, languages: string): { TEKO_LANGUAGE?: string } {
  const chosen = chosenFolder(settings, languages);
  return chosen ? { TEKO_LANGUAGE: chosen } : {};
}

/** The chosen language's pack when it has to be downloaded before playing. */
export function needsInstall(
  settings: Settings,
  languages: string,
  catalog: readonly CatalogPack[],
): CatalogPack | null {
  const pack = catalogPack(normalizeLanguage(settings.language), catalog);
  return pack && !installed(languages, pack) ? pack : null;
}

type Progress = (have: number, size: number) => void;

/** Downloads and installs a pack; gives its folder, and where a folder of the player's own went. */
export async function install(
  languages: string,
  pack: CatalogPack,
  onProgress: Progress = () => {},
  silenceMs = SILENCE_MS,
): Promise<{ folder: string; aside: string | null }> {
  const zip = await download(pack, onProgress, silenceMs);
  const digest = createHash("sha256").update(zip).digest("hex");
  if (zip.length !== pack.size || digest !== pack.sha256) {
    throw new Error(`The ${pack.name} language pack download was incomplete or changed. Try again.`);
  }
  const files = packFiles(await unzip(zip), pack.code);

  const fresh = join(languages, `.${pack.code}-new`);
  await rm(fresh, { recursive: true, force: true });
  for (const { name, data } of files) {
    await mkdir(dirname(join(fresh, name)), { recursive: true });
    await writeFile(join(fresh, name), data);
  }
  const { version, sha256 } = pack;
  await writeFile(join(fresh, MARKER), `${JSON.stringify({ version, sha256 })}\n`);
  return replace(join(languages, pack.code), fresh);
}

/** Puts the new folder in place. One that the launcher didn't download is the player's, and is kept. */
async function replace(place: string, fresh: string): Promise<{ folder: string; aside: string | null }> {
  const own = isThere(place) && !existsSync(join(place, MARKER));
  const aside = own ? freeName(`${place} (yours)`) : join(dirname(place), `.${basename(place)}-old`);
  if (!own) await rm(aside, { recursive: true, force: true });
  const replaced = isThere(place);
  if (replaced) await renameRetrying(place, aside);
  try {
    await renameRetrying(fresh, place);
  } catch (error) {
    if (replaced) await renameRetrying(aside, place);
    throw error;
  }
  if (!own) await rm(aside, { recursive: true, force: true });
  return { folder: place, aside: own ? aside : null };
}

/** With its blank it is no language code, so the folder isn't taken for a pack. */
function freeName(path: string): string {
  for (let count = 1; ; count++) {
    const name = count > 1 ? `${path} ${count}` : path;
    if (!isThere(name)) return name;
  }
}

async function download(pack: CatalogPack, onProgress: Progress, silenceMs: number): Promise<Uint8Array> {
  const silence = new AbortController();
  const giveUp = () => silence.abort(new Error("the download stopped answering"));
  let timer = setTimeout(giveUp, silenceMs);
  try {
    const headers = { "User-Agent": "teko-launcher" };
    const answer = await fetch(pack.url, { headers, signal: silence.signal });
    if (!answer.ok) throw new Error(`The language pack download returned HTTP ${answer.status}.`);
    const chunks: Uint8Array[] = [];
    let have = 0;
    for await (const chunk of answer.body ?? []) {
      clearTimeout(timer);
      timer = setTimeout(giveUp, silenceMs);
      chunks.push(chunk);
      have += chunk.length;
      onProgress(have, pack.size);
      if (have > pack.size) break; // It can't be the pack any more.
    }
    return Buffer.concat(chunks);
  } catch (error) {
    // The client only says "fetch failed"; why stands in the cause.
    throw (error as Error).cause instanceof Error ? (error as Error).cause : error;
  } finally {
    clearTimeout(timer);
  }
}

export async function unzip(bytes: Uint8Array): Promise<PackFile[]> {
  const damaged = () => new Error("The language pack zip is damaged.");
  const directory = zipDirectory(bytes, LONGEST_ZIP_COMMENT);
  if (!directory) throw new Error("The language pack download is not a zip file.");
  if (!directory.whole) throw damaged();
  const files: PackFile[] = [];
  for (const entry of directory.entries) {
    if (entry.name.endsWith("/")) continue;
    const data = await zipContent(bytes, entry);
    if (data === "damaged") throw damaged();
    if (data === "unreadable") {
      throw new Error(`The language pack zip has an entry the launcher can't read (${entry.name}).`);
    }
    files.push({ name: entry.name, data });
  }
  return files;
}

/** The pack's files without the zip's top folder, which must be the pack's own. */
export function packFiles(files: readonly PackFile[], code: string): PackFile[] {
  const inside = files.map(({ name, data }) => {
    const [top, ...parts] = name.split("/");
    const unsafe = parts.some((part) => !part || part === ".." || /[\\:]/.test(part));
    if (top !== code || !parts.length || unsafe) {
      throw new Error(`The language pack has a file outside its folder (${name}).`);
    }
    return { name: parts.join("/"), data };
  });
  if (!inside.some(({ name }) => name === "text.txt")) throw new Error("The language pack has no text.");
  return inside;
}
