import { existsSync } from "node:fs";
import { join } from "node:path";
import type { GameFields } from "../settings/game-fields.ts";
import { binaryPath, dependencyPaths } from "../settings/game-paths.ts";

/** Whether a folder is a checkout of the port for this game. */
export function isPort(root: string | null | undefined, game?: unknown): boolean {
  if (!root) return false;
  const needed = [
    join(root, "build.sh"),
    join(root, "run.sh"),
    join(root, "tools", "befix.py"),
    join(dependencyPaths(root, game).decomp, "configure.py"),
  ];
  return needed.every((file) => existsSync(file));
}

/** Whether a finished game's folder is gone: its drive isn't connected, or the player has moved it. */
export const isAway = ({ completedSetup, repo }: Pick<GameFields, "completedSetup" | "repo">): boolean =>
  completedSetup && !existsSync(repo);

/** Whether a folder holds this game, built. */
export const binaryReady = (root: string | null | undefined, game?: unknown): boolean =>
  isPort(root, game) && existsSync(binaryPath(root as string, process.platform, game));
