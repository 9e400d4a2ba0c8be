import type { Answers } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import type { playChannels } from "./play-channels.ts";
import { prepareGame, setupGame, updatePort } from "./setup.ts";

/** Making the game ready to play; each answers with what the launcher is like afterwards. */
export const setupRequests = ({ state }: { state: () => StateRecord }) =>
  ({
    "update-port": () => exclusive("update", "Update game", updatePort).then(state),
    "setup-game": () => exclusive("build", "Build game", setupGame).then(state),
    "prepare-game": () => exclusive("update", "Prepare game", prepareGame).then(state),
  }) satisfies Partial<Answers<typeof playChannels>>;
