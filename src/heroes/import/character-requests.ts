/*
 * Answers the requests that import, save, remove, turn and give roles to characters. Each first
 * checks that the feature is on. Importing and turning are handed to `importer`, while the rest
 * goes through the `characters()` store or the disc. Removing and turning also stop the hero
 * worker, so that it doesn't go on with an old model.
 */
import { basename } from "node:path";
import { copy } from "../../formats/bytes.ts";
import { withDisc } from "../../formats/disc/disc.ts";
import { discModelFiles, madeModelName } from "../../formats/models/model-file.ts";
import type { Answers, Sender } from "../../main/bridge.ts";
import { choosePaths } from "../../main/dialogs.ts";
import { firstBytes } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { config, requireFeature } from "../../main/preferences.ts";
import { refusedForNow } from "../../main/tasks/task-error.ts";
import { chosenDisc } from "../../pokedex/chosen-disc.ts";
import { saveModel } from "../../pokedex/save-model.ts";
import { oneOf, textOf } from "../../rules/values.ts";
import { discHeroIn, drawnModel } from "../catalogue/catalogue.ts";
import { heroStopWorker } from "../customize/reader-thread.ts";
import type { heroesChannels } from "../heroes-channels.ts";
import type { CharacterEntry } from "./character.ts";
import { checkHead, GLB_HEAD } from "./gltf/glb.ts";
import { characters, importer } from "./importer.ts";
import { isBeingPlayed } from "./story/story-character.ts";

/**
 * A function, so that the preference is looked up at each request and not once at load.
 */
const requireCustomize = () => requireFeature("customize", "Customize");

async function importModel(sender: Sender): Promise<CharacterEntry | null> {
  requireCustomize();
  const [file] = await choosePaths(sender, {
    title: "Import a character model",
    properties: ["openFile"],
    filters: [
      { name: "glTF binary model", extensions: ["glb"] },
      { name: "All files", extensions: ["*"] },
    ],
  });
  if (!file) return null;
  // Before it is read whole: it may be a disc image.
  const head = firstBytes(file, GLB_HEAD);
  if (!head)
    throw new Error(`${basename(file)} couldn't be read. Check that it is still there, and yours to open.`);
  // The dialog also offers all files, so the name proves nothing about the content.
  checkHead(head);
  // The importer gets the path, not the bytes; only the head has been read here.
  const entry = await importer.ask("importCharacter", file, dataFolder());
  const { id, triangles, joints, clips } = entry;
  log(
    `Customize: imported ${basename(file)} as ${id} (${triangles} triangles, ${joints} joints, ${clips.length} animations)`,
  );
  return entry;
}

/**
 * Imported characters are looked up first, and for them `kind` plays no part and no disc is
 * needed. Any other id has to be a hero of the current game's disc.
 */
function modelFiles(id: string, kind: unknown): Parameters<typeof saveModel>[1] {
  const store = characters();
  const own = store.list().find((entry) => entry.id === id);
  if (own) return [{ name: madeModelName(own.label), data: copy(store.readModel(id)) }];
  const hero = discHeroIn(id, config.game);
  if (!hero) throw new Error("There's no such hero.");
  // `battle` is the fallback when `kind` is neither `stand` nor `field`.
  const model = drawnModel(hero, oneOf(["stand", "field"], kind, "battle"));
  return withDisc(chosenDisc(), (disc) => discModelFiles(disc, hero.label, model));
}

export const characterRequests = {
  "hero-import-model": importModel,
  "hero-save-model": (sender, id, kind) => {
    requireCustomize();
    return saveModel(sender, modelFiles(textOf(id), kind));
  },
  "hero-remove-model": (_, id) => {
    requireCustomize();
    // Comes before anything is stopped or removed, so a refusal leaves all as it was.
    if (isBeingPlayed(textOf(id)))
      throw refusedForNow(
        "The story is being played as this character. Close the game first, then remove it.",
      );
    heroStopWorker();
    return characters().remove(textOf(id));
  },
  "hero-import-roles": (_, id, roles) => {
    requireCustomize();
    const entry = characters().setRoles(textOf(id), roles);
    // Logs the roles of the entry that the store gave back, not those that were asked for.
    log(`Customize: ${entry.label} stands, walks and runs with ${JSON.stringify(entry.roles)}`);
    return entry;
  },
  "hero-import-turn": async (_, id) => {
    requireCustomize();
    // Awaited before the worker is stopped: a request that came in during the turning could
    // otherwise start it again with the old model.
    await importer.ask("turnRound", dataFolder(), textOf(id));
    // It may hold the model as it was.
    heroStopWorker();
  },
} satisfies Partial<Answers<typeof heroesChannels>>;
