import type { StateRecord } from "../../main/state-record.ts";
import type { GameId } from "../../settings/games.ts";
import type { Release, WhatsNew } from "../changelog/changelog.ts";

/** What there is to get, and how far getting it has come. The launcher comes first, then the game it brings. */

export type UpdateData = Pick<StateRecord, "appUpdate" | "game" | "binaryReady" | "active" | "otherGame">;
export type Notes = Pick<WhatsNew, "releases" | "beta"> | null;

type Versions = { from: string | null; to: string | null };

export type Plan = {
  launcher:
    | (Versions & {
        kind: "auto" | "portable";
        state: "available" | "downloading" | "ready";
        percent: number | null;
      })
    | null;
  game: Versions | null;
  /** The new launcher may bring a game that this one can't name yet. */
  laterGame: boolean;
};

export type Flow = {
  phase: "launcher" | "restart" | "game" | "other" | "done" | "error";
  launcher?: Versions | null;
  game?: { to: string | null } | null;
  laterGame?: boolean;
  /** Begun by the launcher before the restart. */
  resumed?: boolean;
  /** For a task, the game or a setup action to end. */
  waiting?: boolean;
  /** The download has been asked for. */
  started?: boolean;
  gameSkipped?: boolean;
  error?: string;
  /** The phase that an error ended. */
  stoppedIn?: Flow["phase"];
  other?: { id: GameId; name: string; state?: "done" | "skipped" } | null;
};

export const NOTHING: Plan = { launcher: null, game: null, laterGame: false };

export function releaseOf(notes: Notes, version: string | null): Release | null {
  const wanted = [version, version?.split("-")[0]];
  return notes?.releases.find((release) => wanted.includes(release.version)) ?? null;
}

function launcherPlan({ appUpdate, game }: UpdateData): Plan["launcher"] {
  const { kind, state, version, percent } = appUpdate;
  if (kind === "none" || (state !== "available" && state !== "downloading" && state !== "ready")) return null;
  return { kind, from: game.launcherVersion, to: version, state, percent };
}

export function plan(data: UpdateData, notes: Notes): Plan {
  const launcher = launcherPlan(data);
  if (!data.binaryReady) return { ...NOTHING, launcher };
  const { installedVersion: from, availableVersion, needsUpdate } = data.game;
  const pinned = launcher && releaseOf(notes, launcher.to)?.game?.version;
  if (pinned && pinned !== from) return { launcher, game: { from, to: pinned }, laterGame: false };
  if (needsUpdate) return { launcher, game: { from, to: availableVersion }, laterGame: false };
  return { launcher, game: null, laterGame: launcher !== null && !pinned };
}

export const hasUpdate = ({ launcher, game }: Plan): boolean => launcher !== null || game !== null;
