import { relOf } from "../../formats/disc/common-rel.ts";
import { type Disc, withDisc } from "../../formats/disc/disc.ts";
import { isXd, MESSAGES, TABLES } from "../../formats/disc/game-tables.ts";
import { readMessages } from "../../formats/disc/messages.ts";
import type { DiscStory } from "../story-data.ts";
import { readBattles } from "./battles.ts";
import { readColosseum } from "./colosseum.ts";
import { placeTrainers } from "./place-tree.ts";
import { readShops } from "./shops.ts";
import { type OpenStory, readTables, trainerModels } from "./tables.ts";
import { readXd } from "./xd.ts";

const LONGEST_MESSAGE = 200;

export function storyOn(disc: Disc): DiscStory {
  const game = isXd(disc) ? "xd" : "colosseum";
  const data = relOf(disc);
  const messages = readMessages(data, LONGEST_MESSAGE, game === "xd" ? [TABLES.messages] : MESSAGES);
  const story: OpenStory = { disc, game, data, messages };
  const tables = readTables(story);
  const cast = game === "xd" ? readXd(story) : readColosseum(story);
  const models = trainerModels(story);
  for (const trainer of cast.trainers) if (!models[trainer.model]) trainer.model = 0;
  const battles = readBattles(story, new Set(cast.trainers.map(({ key }) => key)));
  return {
    game,
    ...tables,
    ...cast,
    places: placeTrainers(cast.trainers, battles, game),
    shops: readShops(story),
    trainerModels: models,
  };
}

export const readStoryData = (rom: string): DiscStory => withDisc(rom, storyOn);
