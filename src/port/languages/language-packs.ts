import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { namesIn, readRecord } from "../../main/files/files.ts";
import { shippedRecord } from "../../main/releases.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import { type GameId, get } from "../../settings/games.ts";
import { LANGUAGE_CODE, normalizeLanguage } from "../../settings/language.ts";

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

type Choice = {
  code: string;
  name: string;
  builtIn?: boolean;
  installed?: boolean;
  local?: boolean;
  missing?: true;
};

type Settings = { language?: unknown };

const GAMES: Readonly<Record<GameId, { folder: string; catalog: string }>> = {
  colosseum: { folder: "languages", catalog: "language-packs.json" },
  xd: { folder: "languages-xd", catalog: "xd-language-packs.json" },
};

/** Written last, so a pack with it is whole. */
export const MARKER = ".release";

export const folder = (dataFolder: string, game?: unknown): string =>
  join(dataFolder, GAMES[get(game).id].folder);

export function catalogFor(game?: unknown): CatalogPack[] {
  const packs = shippedRecord(GAMES[get(game).id].catalog)?.packs;
  return Array.isArray(packs) ? packs : [];
}

const catalogPack = (code: string, catalog: readonly CatalogPack[]): CatalogPack | null =>
  catalog.find((pack) => pack.code === code) ?? null;

const installed = (languages: string, pack: CatalogPack): boolean =>
  readRecord(join(languages, pack.code, MARKER))?.sha256 === pack.sha256;

/** Whether a pack's text is for the game whose languages folder this is; a pack that names none is Colosseum's. */
function forFolder(languages: string, pack: AnyRecord | null): boolean {
  const owner = Object.entries(GAMES).find(([, game]) => game.folder === basename(languages))?.[0];
  const discId = typeof pack?.game === "string" ? pack.game : get("colosseum").discId;
  return !owner || get(owner).discId === discId;
}

/** The packs found in a languages folder. */
export function localPacks(languages: string): { code: string; name: string; version: string }[] {
  const packs = namesIn(languages).flatMap((code) => {
    const pack = LANGUAGE_CODE.test(code) ? readRecord(join(languages, code, "pack.json")) : null;
    if (!pack || !forFolder(languages, pack)) return [];
    const name = textOf(pack.name).trim();
    return [{ code, name: name || code, version: textOf(pack.version) }];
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
      .map(({ code, name }) => ({ code, name, installed: true, local: true })),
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
