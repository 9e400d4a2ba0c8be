/*
 * Reads a whole disc into one DiscStory. The game is settled first, because it chooses the message
 * tables and the reader of the trainers. The messages come next, as the story object handed to the
 * other readers carries them. Trainers must be read before the battles, which are given their
 * keys, and the place tree needs both.
 */
import { relOf } from "../../formats/disc/common-rel.ts";
import { type Disc, withDisc } from "../../formats/disc/disc.ts";
import { isXd, MESSAGES, TABLES } from "../../formats/disc/game-tables.ts";
import { readMessages } from "../../formats/disc/messages.ts";
import { onDemandImageUrl } from "../../pokedex/list-images.ts";
import type { DiscStory } from "../story-data.ts";
import { readBattles } from "./battles.ts";
import { readColosseum } from "./colosseum.ts";
import { placeTrainers } from "./place-tree.ts";
import { readShops } from "./shops.ts";
import { type OpenStory, readTables, type SpriteLink, trainerModels } from "./tables.ts";
import { readXd } from "./xd.ts";

const LONGEST_MESSAGE = 200;

function storyOn(disc: Disc, link: SpriteLink): DiscStory {
  const game = isXd(disc) ? "xd" : "colosseum";
  const data = relOf(disc);
  const messages = readMessages(data, LONGEST_MESSAGE, game === "xd" ? [TABLES.messages] : MESSAGES);
  const story: OpenStory = { disc, game, data, messages };
  const tables = readTables(story, link);
  const cast = game === "xd" ? readXd(story) : readColosseum(story);
  const models = trainerModels(story);
  // A model without an archive becomes 0, which stands for no model, so no trainer points at a
  // missing file.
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

/** `file` tells this state of this disc's file from every other, for the addresses of its pictures. */
export const readStoryData = (rom: string, file = rom): DiscStory =>
  withDisc(rom, (disc) => storyOn(disc, (species, make) => onDemandImageUrl(`${file}:${species}`, make)));
