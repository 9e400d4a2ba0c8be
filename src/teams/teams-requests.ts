/*
 * Gathers the team builder's data from the party's disc and hands it to the page as a row of JSON
 * texts. builderData loads the disc's data, derives the later generations' offers from it and has
 * withDex add a list of Pokémon to each. The request then splits the result: the first text holds
 * all but the generations, and each generation follows as a text of its own.
 */
import { setImmediate } from "node:timers/promises";
import { moveCategories } from "../generations/lookups.ts";
import type { Answers } from "../main/bridge.ts";
import { log } from "../main/logs/log.ts";
import { config, requireFeature } from "../main/preferences.ts";
import { asError } from "../main/tasks/task-error.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { binaryReady } from "../port/checkout.ts";
import { partyDisc } from "../port/team-disc.ts";
import { loadBattleData } from "./battle-data/battle-data.ts";
import { fairyBattleData } from "./battle-data/fairy-data.ts";
import { generationDex } from "./battle-data/generation-dex.ts";
import { laterNames } from "./battle-data/later-offer.ts";
import { type BuilderData, type LaterOffer, laterOffers } from "./battle-data/offers.ts";
import type { teamsChannels } from "./teams-channels.ts";

/**
 * A list that fails is logged and left empty. Otherwise one failure would reject the Promise.all
 * in builderData and take the other generations with it.
 */
async function withDex(rom: string, offer: LaterOffer) {
  const dex = await generationDex(rom, offer.generation).catch((error) => {
    log(
      `Team builder: couldn't list the Generation ${offer.generation} Pokémon (${asError(error).message}).`,
    );
    return [];
  });
  return [offer.generation, { ...offer, dex }] as const;
}

/**
 * The feature is checked before any disc is read.
 */
export async function builderData(): Promise<BuilderData> {
  requireFeature("teamBuilder", "The team builder");
  const rom = partyDisc();
  const data = await loadBattleData(rom);
  const later = laterOffers(data);
  return {
    ...data,
    generations: Object.fromEntries(await Promise.all(later.map((offer) => withDex(rom, offer)))),
    laterNames: later.length ? null : laterNames(),
    // Its moves come with the later generations' files.
    fairy: later.length ? fairyBattleData() : null,
    gameTakesSets: !binaryReady(config.repo, config.game) || onlineFeatures(config.repo).members,
    categories: Object.fromEntries(later.map(({ generation }) => [generation, moveCategories(generation)])),
  };
}

export const teamsRequests = {
  "battle-data": async () => {
    const { generations, ...data } = await builderData();
    const texts = [JSON.stringify(data)];
    for (const offer of Object.values(generations)) {
      // Lets waiting work run before each long text is made, as JSON.stringify can't be
      // interrupted.
      await setImmediate();
      texts.push(JSON.stringify(offer));
    }
    return texts;
  },
} satisfies Answers<typeof teamsChannels>;
