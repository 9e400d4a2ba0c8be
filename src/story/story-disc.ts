/** The story of the disc that was asked for last; it is read again only when the file has changed. */
import { imageStamp } from "../formats/disc/image-file.ts";
import { config } from "../main/preferences.ts";
import { chosenDisc } from "../pokedex/chosen-disc.ts";
import { readStoryData } from "./disc/read-story.ts";
import { storyLater } from "./later/later.ts";
import type { DiscStory, StoryData } from "./story-data.ts";

let storyDisc: { key: string; story: DiscStory } | null = null;

export function discStory(rom: string): DiscStory {
  const key = imageStamp(rom);
  if (storyDisc?.key !== key) storyDisc = { key, story: readStoryData(rom, key) };
  return storyDisc.story;
}

export const storyDiscData = (
  rom = chosenDisc(),
  root = config.repo,
  settings = config.settings,
): Promise<StoryData> => storyLater(discStory(rom), { rom, root, settings });
