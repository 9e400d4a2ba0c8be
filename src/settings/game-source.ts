import { isAbsolute } from "node:path";
import { isRecord, textOf } from "../rules/values.ts";
import type { GameId } from "./games.ts";

export type RendererAddresses = { repository: string; decompRepository: string };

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
  renderer?: RendererAddresses & { commit: string; decomp: string };
  /** The game predates its native Apple Silicon build. */
  rosetta?: boolean;
  custom?: true;
  override?: SourceOverride;
};

export type SourcePart = { repository: string; ref: string };
/** What the player entered in place of the release; a part left out is the release's own. */
export type SourceOverride = { port: SourcePart | null; decomp: SourcePart | null };
export type ChosenSource = { override: SourceOverride; resolved: GameRelease };

type PartInput = { repository?: unknown; ref?: unknown } | null;
export type SourceInput = { port?: PartInput; decomp?: PartInput } | null;

const ADDRESS = /^(?:https:\/\/|ssh:\/\/|file:\/\/|git@[A-Za-z0-9.-]+:)\S{1,400}$/;
const REF = /^[A-Za-z0-9_][A-Za-z0-9._/-]{0,199}$/;
const COMMIT = /^[0-9a-f]{40}$/;

export const isCommit = (value: unknown): value is string => typeof value === "string" && COMMIT.test(value);

const trimmed = (value: unknown): string => textOf(value).trim();

/** No report of the log would help with it. */
const mistyped = (message: string) => Object.assign(new Error(message), { noReport: true });

function normalizePart(
  input: PartInput | undefined,
  what: "game" | "decomp",
  released?: string,
): SourcePart | null {
  const ref = trimmed(input?.ref);
  const entered = trimmed(input?.repository);
  if (!entered && !ref) return null;
  const repository = entered || released || "";
  if (!ADDRESS.test(repository) && !isAbsolute(repository)) {
    throw mistyped(`Enter the ${what} repository as an https:// or git@ address, or a local folder.`);
  }
  if (!REF.test(ref) || ref.includes("..") || /(?:\/|\.lock)$/.test(ref)) {
    throw mistyped(`Enter a branch, tag or commit for the ${what}.`);
  }
  return { repository, ref };
}

/** What the player entered, checked; null for nothing entered, which is the release itself. */
export function normalizeOverride(
  input: SourceInput | undefined,
  pin: GameRelease | null,
): SourceOverride | null {
  const port = normalizePart(input?.port, "game", pin?.repository);
  const decomp = normalizePart(input?.decomp, "decomp", pin?.decompRepository);
  return port || decomp ? { port, decomp } : null;
}

/**
 * A game's chosen source as the preferences hold it; null when it doesn't read back whole. Its addresses are
 * the ones the player sees, and the patch and the renderer's addresses this launcher's own, whatever else is
 * stored.
 */
export function savedGameSource(
  saved: unknown,
  id: GameId,
  pin: GameRelease | null,
  olderRenderer: RendererAddresses | null,
): ChosenSource | null {
  if (!isRecord(saved) || !isRecord(saved.resolved)) return null;
  const { game: _, portPatch: __, ...resolved } = saved.resolved as unknown as GameRelease;
  try {
    const override = normalizeOverride(saved.override as SourceInput, pin);
    if (!override || !isCommit(resolved.commit) || !isCommit(resolved.decomp)) return null;
    const { renderer } = resolved;
    const from = renderer?.commit === pin?.renderer?.commit ? pin?.renderer : olderRenderer;
    if (renderer && !(from && isCommit(renderer.commit) && isCommit(renderer.decomp))) return null;
    const shown = {
      ...(id !== "colosseum" && { game: id }),
      ...(pin?.portPatch && { portPatch: pin.portPatch }),
      ...(renderer && from && { renderer: { ...from, commit: renderer.commit, decomp: renderer.decomp } }),
      repository: override.port?.repository ?? pin?.repository ?? resolved.repository,
      decompRepository: override.decomp?.repository ?? pin?.decompRepository ?? resolved.decompRepository,
    };
    return { override, resolved: { ...resolved, ...shown, custom: true, override } };
  } catch {
    return null;
  }
}
