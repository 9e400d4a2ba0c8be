import type { AnyRecord } from "../rules/values.ts";
import type { GameRelease, RendererAddresses } from "../settings/game-source.ts";
import { get } from "../settings/games.ts";
import { fileMemory } from "./files/file-memory.ts";
import { readRecord } from "./files/files.ts";
import { shippedFile } from "./folders.ts";

const shipped = fileMemory<AnyRecord | null>();

/** A data file shipped with the launcher; null when it is missing or isn't a record. Not to be changed. */
export function shippedRecord(name: string): AnyRecord | null {
  const file = shippedFile("data", name);
  return shipped(file, () => readRecord(file));
}

const REQUIRED = ["version", "repository", "commit", "decompRepository", "decomp"] as const;

/** The game's pinned release, or null while the launcher ships none to build. */
export function pinnedRelease(id?: unknown): GameRelease | null {
  const pin = shippedRecord(get(id).release);
  if (!pin || REQUIRED.some((name) => typeof pin[name] !== "string" || !pin[name])) return null;
  return { branch: null, ...pin } as GameRelease;
}

/** Where an older port's renderer and its headers come from; null while the launcher ships none. */
export function olderRenderer(): RendererAddresses | null {
  const { repository, decompRepository } = shippedRecord("older-renderer.json") ?? {};
  if (typeof repository !== "string" || typeof decompRepository !== "string") return null;
  return { repository, decompRepository };
}

/** The Discord application under which a game's presence shows; a game without one uses Colosseum's. */
export function discordAppId(id?: unknown): string | null {
  const apps = shippedRecord("discord-apps.json") ?? {};
  const own = apps[get(id).id] ?? apps.colosseum;
  return typeof own === "string" && own ? own : null;
}
