/*
 * Describes the chosen game to the online code: what its build can do, and the build id and
 * versions by which rooms compare it with others. Preferences and the installed build are asked on
 * each call and nothing is kept here, so callers needn't reset anything after a change of game.
 */
import { appUpdate } from "../../integrations/updates/app-update.ts";
import { attempt } from "../../main/files/files.ts";
import { launcherVersion } from "../../main/launcher.ts";
import { activeGame, config } from "../../main/preferences.ts";
import { onlineFeatures } from "../../port/capabilities.ts";
import { binaryReady } from "../../port/checkout.ts";
import { updateWaits } from "../../port/source/source-tasks.ts";
import { installed } from "../../port/versions/versions.ts";
import type { Features } from "../battle/game-lines.ts";
import { buildId, crossBuildId, PROTOCOL } from "../rooms/builds.ts";
import type { MyVersions } from "../rooms/online-versions.ts";

/** The chosen game as rooms see it. */

export const gameIsSetUp = (): boolean => binaryReady(config.repo, config.game);

/** What the chosen game can do; nothing while it isn't built. */
export const gameCan = () => onlineFeatures(config.repo);

export function sessionFeatures(crossplay: boolean): Features {
  const { rules, picks } = gameCan();
  return { rules, picks, crossplay };
}

/** `cross`: for a room for both games. */
export function gameBuild(cross = false) {
  const { id, shortName } = activeGame();
  const built = installed(config.repo);
  const { battle } = gameCan();
  const version = built?.gameVersion ?? "";
  // Only Colosseum's version goes without a name in front. `standingOf` tells the host's game by
  // that beginning.
  return {
    build: cross ? crossBuildId(built, { battle }) : buildId(built, { battle, game: id }),
    version: id === "colosseum" ? version : `${shortName} ${version}`,
    launcher: launcherVersion(),
    battle,
  };
}

export function myOnlineVersions(): MyVersions {
  // Without a built game there are no build ids to compare, but the launcher and protocol are
  // still given.
  if (!gameIsSetUp()) return { build: null, launcher: launcherVersion(), protocol: PROTOCOL };
  return {
    ...gameBuild(),
    crossBuild: gameCan().crossplay ? gameBuild(true).build : null,
    protocol: PROTOCOL,
    waiting: {
      launcher: ["available", "downloading", "ready"].includes(appUpdate().state),
      game: attempt(updateWaits) ?? false,
    },
  };
}
