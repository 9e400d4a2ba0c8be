/** Makes, once for a disc, the models that a story loads when it is played as another hero than the game's own. */
import { type Disc, withDisc } from "../../formats/disc/disc.ts";
import { colosseumPkx } from "../../formats/models/xd-model.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import { discHeroesFor, fieldHero } from "../catalogue/catalogue.ts";
import { WES_BATTLE } from "../catalogue/hero-table.ts";
import { archivesOf, battleFile, michaelFiles } from "../disc-models.ts";
import { fieldSources, withClipsOf } from "../field/field-model.ts";
import { madeOnce } from "../made-once.ts";
import { buildVehicles, type RideFailures, vehiclesOn } from "../rides/rides.ts";
import {
  buildColosseumSnagModel,
  buildSnagModel,
  CAMERA_SCALE,
  COLOSSEUM_SCALE,
} from "../snag/snag-model.ts";

export type HeroJob = { rom: string; game: GameId; root: string };

const ONE_DISC = { digits: 16, keep: "only this one" } as const;

const otherHeroes = (game: GameId) =>
  discHeroesFor(game).filter(({ id, playable }) => playable !== false && id !== fieldHero(game));

/** What a game's models are made from beside the heroes' battle model files, and how. */
type Recipe = {
  inputs: (string | Uint8Array)[];
  field?(battle: Uint8Array): Uint8Array;
  snag(battle: Uint8Array, hero: string): Uint8Array;
};

function xdRecipe(disc: Disc): Recipe {
  const { field, more, snagXd, throwXd } = michaelFiles(disc);
  let sources: ReturnType<typeof fieldSources> | undefined;
  return {
    inputs: [field, ...more, snagXd, throwXd],
    field(battle) {
      sources ??= fieldSources(field, more);
      return withClipsOf(sources, colosseumPkx(battle));
    },
    snag: (battle, hero) => buildSnagModel(battle, snagXd, { throwXd, cameraScale: CAMERA_SCALE[hero] }),
  };
}

function colosseumRecipe(disc: Disc): Recipe {
  const wes = battleFile(disc, WES_BATTLE);
  return {
    inputs: [wes],
    snag: (battle, hero) => buildColosseumSnagModel(battle, wes, { cameraScale: COLOSSEUM_SCALE[hero] }),
  };
}

/** The folder of each hero's snag model, `<hero>.pkx`, and for XD their field model, `<hero>.dat`. */
export function fieldModels({ rom, game, root }: HeroJob): Promise<string> {
  const { heroes, recipe } = withDisc(rom, (disc) => ({
    heroes: otherHeroes(game).map(({ id, battle }) => ({ id, battle: battleFile(disc, battle.file) })),
    recipe: game === "xd" ? xdRecipe(disc) : colosseumRecipe(disc),
  }));
  const inputs = [...recipe.inputs, ...heroes.map(({ battle }) => battle)];
  return madeOnce({ root, inputs, ...ONE_DISC }, (write) => {
    const snags: string[] = [];
    const failed: Record<string, string> = {};
    for (const { id, battle } of heroes) {
      if (recipe.field) write(`${id}.dat`, recipe.field(battle));
      let snag: Uint8Array;
      // A model that can't be built stays so for this disc; a file that can't be written is tried again next time.
      try {
        snag = recipe.snag(battle, id);
      } catch (error) {
        failed[id] = asError(error).message;
        continue;
      }
      write(`${id}.pkx`, snag);
      snags.push(id);
    }
    return { heroes: heroes.map(({ id }) => id), snags, failed };
  });
}

/** The folder that holds a folder of rides for each hero; its marker says by hero what couldn't be made. */
export function rides({ rom, game, root }: HeroJob): Promise<string> {
  const { heroes, vehicles } = withDisc(rom, (disc) => ({
    heroes: otherHeroes(game)
      .filter(({ battle }) => disc.files.has(battle.file))
      .map(({ id, battle }) => {
        const file = battleFile(disc, battle.file);
        return { id, pkx: game === "xd" ? colosseumPkx(file) : file };
      }),
    vehicles: vehiclesOn(game, archivesOf(disc)),
  }));
  const inputs = [game, ...vehicles.map(({ file }) => file), ...heroes.flatMap(({ id, pkx }) => [id, pkx])];
  return madeOnce({ root, inputs, ...ONE_DISC }, (write) => {
    const failed: Record<string, RideFailures> = {};
    for (const { id, pkx } of heroes) {
      const made = buildVehicles(vehicles, pkx);
      for (const { path, data } of made.files) write(`${id}/${path}`, data);
      if (Object.keys(made.failed).length) failed[id] = made.failed;
    }
    return { heroes: heroes.map(({ id }) => id), failed };
  });
}
