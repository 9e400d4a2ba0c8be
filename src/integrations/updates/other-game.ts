/*
 * Finds the first game other than the chosen one and tells whether its installed copy is behind
 * the release it should be at, or gives null when it has no fields or no ready binary.
 */
import { attempt } from "../../main/files/files.ts";
import { config, portableRoot } from "../../main/preferences.ts";
import { pinnedRelease } from "../../main/releases.ts";
import { binaryReady } from "../../port/checkout.ts";
import { isCurrent } from "../../port/versions/versions.ts";
import { allFields } from "../../settings/game-fields.ts";
import { type GameId, get, ids } from "../../settings/games.ts";

export type OtherGame = { id: GameId; name: string; needsUpdate: boolean };

/** The game that isn't chosen, when it is installed: an update can take it along. */
export const otherGameState = (): OtherGame | null =>
  attempt(() => {
    const id = ids().find((game) => game !== config.game);
    const fields = id && allFields(config)[id];
    if (!id || !fields || !binaryReady(fields.repo, id)) return null;
    // A release already resolved for this game goes before the pinned one. With neither, nothing
    // can be compared, so no update is reported.
    const source = fields.gameSource?.resolved ?? pinnedRelease(id);
    const needsUpdate = source !== null && !isCurrent(fields.repo, source, portableRoot());
    return { id, name: `Pokémon ${get(id).shortName}`, needsUpdate };
  });
