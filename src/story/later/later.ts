/** What an edit may add to a disc's story, and whether the installed game gets it with the settings of now. */
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { withFairyType } from "../../packs/playable-settings.ts";
import { onlineFeatures } from "../../port/capabilities.ts";
import { binaryReady } from "../../port/checkout.ts";
import { teamDisc } from "../../port/team-disc.ts";
import { type GenerationSettings, normalize } from "../../rules/generations.ts";
import type { GameId } from "../../settings/games.ts";
import type { Settings } from "../../settings/settings.ts";
import { tradeReceiver } from "../../trades/trade-access.ts";
import { ADDED_SHADOWS } from "../edit-rules.ts";
import type { DiscStory, Later, StoryData } from "../story-data.ts";
import { competitiveSets } from "./competitive-sets.ts";
import { namedLists, storyAbilities, storyLaterLists } from "./lists.ts";
import { packsState } from "./packs-time.ts";

/** A game that isn't built yet will take all of it. */
export const gameTakes = (
  capability: `story${"Edits" | "Later" | "Prices" | "Hidden" | "Teams"}`,
  root: string,
  game: GameId,
): boolean => !binaryReady(root, game) || onlineFeatures(root, game)[capability];

type Sources = {
  disc: string | null;
  root: string;
  chosen: GenerationSettings;
  takes: Record<"later" | "prices" | "hidden", boolean>;
};

/**
 * Each list is read on its own, so one that can't be read leaves the others usable: what comes
 * back keeps its whole shape, with empty lists or no abilities in the gap. The caller needs
 * allRead to know whether the result may be kept.
 */
async function makeLater(story: DiscStory, { disc, root, chosen, takes }: Sources) {
  let allRead = true;
  async function orLogged<Made>(what: string, make: () => Made | Promise<Made>): Promise<Made | undefined> {
    try {
      // Awaited inside the try, so a maker that throws at once and one whose promise rejects end
      // up in the same catch.
      return await make();
    } catch (error) {
      log(`Story editor: ${what} couldn't be read (${asError(error).message}).`);
      allRead = false;
      return undefined;
    }
  }

  // This comes first because the abilities and the movesets below are made from its lists. Without
  // a disc there are names but nothing that can be played.
  const read = disc
    ? await orLogged("the later generations' Pokémon", () =>
        storyLaterLists(story, disc, { chosen, takes: takes.later, root }),
      )
    : await orLogged("the later generations' names", () => namedLists(story, chosen));
  const lists = read ?? { species: [], moves: [], items: [] };
  const abilities = disc
    ? await orLogged("the Pokémon's abilities under your battle rules", () =>
        storyAbilities(story, disc, lists.species, chosen),
      )
    : undefined;
  // A disc that is there but can't be read sets partial and not needsDisc; failed abilities or
  // movesets change neither.
  const later: Later = {
    ...lists,
    shadows: { ok: takes.later, pool: ADDED_SHADOWS[story.game] },
    prices: { ok: takes.prices },
    hidden: { ok: takes.hidden, on: chosen.mechanics.includes("hiddenAbilities") },
    abilities: abilities ?? {},
    partial: !disc || !read,
    needsDisc: !disc,
    sets: await orLogged("the competitive movesets", () => competitiveSets(story, lists, chosen)),
  };
  return { later, allRead };
}

/**
 * One slot, for the last story and key. It holds the promise and not its result, so calls made
 * while the lists are still being read share one reading.
 */
let made: { story: DiscStory; key: string; data: Promise<StoryData> } | null = null;

/** Never fails. Making the lists is slow, so whole ones are kept while nothing changes that they are made from. */
export function storyLater(
  story: DiscStory,
  { rom, root, settings }: { rom: string; root: string; settings: Settings },
): Promise<StoryData> {
  const { game } = story;
  const sources: Sources = {
    disc: game === "colosseum" ? rom : attempt(() => teamDisc()),
    root,
    chosen: normalize(withFairyType(settings, root)),
    takes: {
      later: gameTakes("storyLater", root, game),
      prices: gameTakes("storyPrices", root, game),
      hidden: gameTakes("storyHidden", root, game),
    },
  };
  // Everything besides the story that the lists depend on: settings, disc path, pack files and
  // what a save takes. The story itself is compared by identity.
  const key = JSON.stringify([sources, packsState(), tradeReceiver(game)]);
  if (made?.story !== story || made.key !== key) {
    const data = makeLater(story, sources).then(({ later, allRead }) => {
      // An incomplete result is handed out once and then forgotten, so the next call reads again.
      // The comparison protects a newer entry that took the slot while this one was still being
      // made.
      if (!allRead && made?.data === data) made = null;
      return { ...story, later };
    });
    made = { story, key, data };
  }
  return made.data;
}
