/** Shows both players of an online battle as their heroes, in their colours. Each launcher makes both from its own disc. */
import { join } from "node:path";
import { attempt } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { config, supports } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { jobWorker } from "../../main/workers/workers.ts";
import { chosenDisc } from "../../pokedex/chosen-disc.ts";
import { onlineFeatures } from "../../port/capabilities.ts";
import { saveHero } from "../../saves/stamps/hero-stamp.ts";
import { discHeroesFor, discHeroIn } from "../catalogue/catalogue.ts";
import { heroFolders } from "../colours/texture-folders.ts";
import { readLooks } from "../looks/looks-file.ts";
import type { BakeOperations } from "./hero-bake.worker.ts";
import { type Look, lookLines, type MadeLook, normalizeLook, onlineLook, painted } from "./look.ts";

const baker = jobWorker<BakeOperations>({
  name: "hero-bake",
  ended: "The heroes weren't made.",
  exited: (code) => `The heroes weren't made (${code}).`,
});

/** A battle may start while the player's own look is still being made ahead. */
const underWay = new Map<string, Promise<MadeLook>>();

/** Null for each look without colours. */
export async function makeLooks(looks: (Look | null)[]): Promise<(MadeLook | null)[]> {
  if (!looks.some(painted)) return looks.map(() => null);
  const root = join(dataFolder(), "online-heroes");
  const wardrobe = { rom: chosenDisc(), game: config.game, root, folders: heroFolders() };
  const keyOf = (look: Look) => JSON.stringify([wardrobe, look]);
  const wanted = new Map(looks.filter(painted).map((look) => [keyOf(look), look]));
  for (const key of underWay.keys()) wanted.delete(key);
  if (wanted.size) {
    const job = baker.ask("bakeLooks", wardrobe, [...wanted.values()]);
    for (const [at, key] of [...wanted.keys()].entries()) {
      underWay.set(
        key,
        job.then((made) => made[at]!).finally(() => underWay.delete(key)),
      );
    }
  }
  return Promise.all(looks.map((look) => (look && underWay.get(keyOf(look))) ?? null));
}

const takesLooks = (): boolean => supports("customize") && onlineFeatures(config.repo).looks;

/** For the hello to a room. Its making starts at once, to be done when the battle needs it. */
export function playerLook(): Look | null {
  const looks = supports("customize") ? attempt(readLooks) : null;
  if (!looks) return null;
  const available = discHeroesFor(config.game).map(({ id }) => id);
  const look = onlineLook(looks, saveHero(), available);
  // The battle's start tries again, and tells of a failure.
  if (takesLooks()) makeLooks([look]).catch(() => {});
  return look;
}

/** The game's look lines for a battle's start, and the folders of the repainted HD images. */
export async function dressPlayers(start: {
  players: readonly { look?: unknown }[];
}): Promise<{ lines: string[]; folders: string[] }> {
  if (!takesLooks()) return { lines: [], folders: [] };
  const looks = start.players
    .slice(0, 2)
    .map((player) => normalizeLook(player.look))
    .map((look) => (discHeroIn(look?.hero, config.game) ? look : null));
  const made = await makeLooks(looks).catch((error) => {
    const why = asError(error).message;
    log(`Online: the players' colours couldn't be made (${why}); they battle in their heroes' own.`);
    return [];
  });
  return { lines: lookLines(looks, made), folders: [...new Set(made.flatMap((one) => one?.hd ?? []))] };
}
