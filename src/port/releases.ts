import { readRecord } from "../main/files.ts";
import { shippedFile } from "../main/folders.ts";
import type { AnyRecord } from "../rules/values.ts";
import { type GameId, get } from "./games.ts";

/** What a game version is built from: a pinned release, or a chosen source resolved to commits. */
export type GameRelease = {
  /** Absent for Colosseum. */
  game?: GameId;
  version: string;
  repository: string;
  branch: string | null;
  commit: string;
  /** The launcher's own patch to the port, among its scripts. */
  portPatch?: string;
  decompRepository: string;
  decomp: string;
  /** An older port only: the renderer's own sources, and the commit of the headers they use. */
  renderer?: { repository: string; commit: string; decompRepository: string; decomp: string };
  /** The game predates its native Apple Silicon build. */
  rosetta?: boolean;
  custom?: true;
  override?: SourceOverride;
};

export type SourcePart = { repository: string; ref: string };
/** What the player entered in place of the release; a part left out is the release's own. */
export type SourceOverride = { port: SourcePart | null; decomp: SourcePart | null };
export type ChosenSource = { override: SourceOverride; resolved: GameRelease };

/** A data file shipped with the launcher; null when it is missing or isn't a record. */
export const shippedRecord = (name: string): AnyRecord | null => readRecord(shippedFile("data", name));

const REQUIRED = ["version", "repository", "commit", "decompRepository", "decomp"] as const;

/** The game's pinned release, or null while the launcher ships none to build. */
export function pinnedRelease(id?: unknown): GameRelease | null {
  const pin = shippedRecord(get(id).release);
  if (!pin || REQUIRED.some((name) => typeof pin[name] !== "string" || !pin[name])) return null;
  return { branch: null, ...pin } as GameRelease;
}

/** The Discord application under which a game's presence shows; a game without one uses Colosseum's. */
export function discordAppId(id?: unknown): string | null {
  const apps = shippedRecord("discord-apps.json") ?? {};
  const own = apps[get(id).id] ?? apps.colosseum;
  return typeof own === "string" && own ? own : null;
}
