import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { pathKey, readText, realPath } from "../main/files/files.ts";
import { root } from "../main/portable.ts";
import type { GameId } from "../settings/games.ts";

/** Whose folders are asked for: this computer's, or in a test another's. */
export type Computer = { env: NodeJS.ProcessEnv; platform: string };
export const HERE: Computer = { env: process.env, platform: process.platform };

export const MAX_SLOT = 99;

export function homeFolder({ env, platform }: Computer): string {
  return (platform === "win32" ? env.USERPROFILE : env.HOME) || homedir();
}

const DATA = "teko-port";

/** Where the games keep their memory cards. The game works this folder out itself, so the two must agree. */
export function portDataDirectory(computer: Computer = HERE): string {
  const { env, platform } = computer;
  const portable = root(env, platform);
  if (portable) return resolve(portable, "saves", DATA);
  if (platform === "win32") {
    return resolve(env.APPDATA || join(homeFolder(computer), "AppData", "Roaming"), DATA);
  }
  return resolve(env.XDG_DATA_HOME || join(homeFolder(computer), ".local", "share"), DATA);
}

/**
 * The card that a backup belongs to, by the folder that it was made of. Backups go along to another computer, where
 * accounts have other names, and the portable folder to another drive: there the path's end tells which card it was.
 */
export function cardHere(source: string, computer: Computer = HERE): string {
  const parts = source.split(/[\\/]/);
  const at = parts.lastIndexOf(DATA);
  if (at < 0) return source;
  const recorded = source.slice(0, parts.slice(0, at + 1).join("/").length);
  const own = portDataDirectory(computer);
  // The portable folder may have been copied. One player's home may have two names, by a link.
  const isAnothers =
    !root(computer.env, computer.platform) &&
    recorded !== own &&
    existsSync(recorded) &&
    pathKey(realPath(recorded)) !== pathKey(realPath(own));
  return isAnothers ? source : join(own, ...parts.slice(at + 1));
}

/** What keeps a portable game's cards, caches and crash reports in the portable folder. */
export function gameDataEnvironment({ env, platform }: Computer = HERE): Record<string, string> {
  const portable = root(env, platform);
  return portable ? { APPDATA: join(portable, "saves"), LOCALAPPDATA: join(portable, "cache") } : {};
}

/** Each game has cards of its own: the two saves together don't fit on one. */
export function gameCardsDirectory(game: GameId, computer?: Computer): string {
  const data = portDataDirectory(computer);
  return game === "xd" ? join(data, "xd") : data;
}

export const slotName = (slot: number): string => (slot === 1 ? "card-a" : `card-a-${slot}`);

export function slotDirectory(game: GameId, slot = 1, computer?: Computer): string {
  if (!Number.isInteger(slot) || slot < 1 || slot > MAX_SLOT)
    throw new Error(`There is no save slot ${slot}.`);
  return join(gameCardsDirectory(game, computer), slotName(slot));
}

export const slotFile = (game: GameId, computer?: Computer): string =>
  join(gameCardsDirectory(game, computer), "card-slot");

/** The save the game plays next. The game chooses too, so it is never remembered here. */
export function activeSlot(game: GameId, computer?: Computer): number {
  const slot = Number.parseInt(readText(slotFile(game, computer)) ?? "", 10);
  return slot >= 1 && slot <= MAX_SLOT ? slot : 1;
}

export const saveDirectory = (game: GameId, computer?: Computer): string =>
  slotDirectory(game, activeSlot(game, computer), computer);
