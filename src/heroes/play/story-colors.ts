/** Gives a story the heroes in their Customize colours. Where that fails it is logged, and the play goes on. */
import { join } from "node:path";
import { attempt } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { jobWorker } from "../../main/workers/workers.ts";
import type { Run } from "../../play/run.ts";
import { textureFoldersOf } from "../colours/texture-folders.ts";
import { readLooks } from "../looks/looks-file.ts";
import type { StoryOperations } from "./hero-story.worker.ts";
import { knownFolder } from "./known-folders.ts";
import { paintedHeroes } from "./story-models.ts";

const painter = jobWorker<StoryOperations>({
  name: "hero-story",
  ended: "the work stopped before it was done",
});

type Story = Pick<Run, "game" | "disc" | "root" | "texturesFirst"> & { settings: { textures: boolean } };

export async function storyColors({ game, disc, root, settings, texturesFirst }: Story): Promise<void> {
  const looks = game.features.has("customize") ? attempt(readLooks) : null;
  if (!looks || !paintedHeroes(looks, game.id).length) return;
  try {
    const order = {
      rom: disc,
      game: game.id,
      colors: looks.colors,
      root: join(dataFolder(), "story-heroes"),
      folders: textureFoldersOf(game.id, root, settings.textures),
    };
    const make = () => painter.ask("storyPack", order);
    const besides = JSON.stringify(looks.colors);
    // Only reading the models tells which HD images count, so with any there is no short way.
    texturesFirst.unshift(await (order.folders.length ? make() : knownFolder({ ...order, besides }, make)));
    log("The story shows the heroes in their Customize colours.");
  } catch (thrown) {
    const error = asError(thrown);
    const ending = "inMaking" in error ? "; it shows their own." : ".";
    log(`The heroes' colours couldn't be made for the story (${error.message})${ending}`);
  }
}
