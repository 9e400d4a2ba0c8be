/*
 * Answers the two requests for Jirachi by loading the receiving code when one comes and passing on
 * its sentence. Refusals reject the request.
 */
import type { Answers } from "../../main/bridge.ts";
import type { StateRecord } from "../../main/state-record.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";

/** It stands on the import's judging, which no start should wait for. */
const receiving = () => import("./receive.ts");

export const jirachiRequests = ({ state }: { state(): StateRecord }) =>
  ({
    async "receive-jirachi"(sender, socket) {
      const message = await (await receiving()).receiveOnSocket(sender, socket);
      // state() is called once receiving is over, so that it shows what is true afterward.
      return { ...state(), message };
    },
    "receive-jirachi-colosseum": async (sender) => ({
      message: await (await receiving()).receiveInColosseum(sender),
    }),
  }) satisfies Partial<Answers<typeof pokemonChannels>>;
