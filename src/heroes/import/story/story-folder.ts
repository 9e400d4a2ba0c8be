/** Makes, once for a character, a disc and a choice of roles, the folder that a story takes its hero from. */
import { type Disc, withDisc } from "../../../formats/disc/disc.ts";
import { entries } from "../../../formats/disc/fsys.ts";
import { colosseumPkx } from "../../../formats/models/xd-model.ts";
import { BUILDER } from "../../builder.ts";
import type { Roles } from "../../catalogue/hero-record.ts";
import {
  MICHAEL_BATTLE,
  MICHAEL_FIELD,
  MICHAEL_MORE,
  MICHAEL_SNAG,
  PEOPLE_ARCHIVE,
  WES_BATTLE,
  WES_FIELD,
} from "../../catalogue/hero-table.ts";
import { archivesOf, type ReadArchive, storedModel } from "../../disc-models.ts";
import { madeOnce } from "../../made-once.ts";
import type { HeroJob } from "../../play/hero-files.ts";
import { buildVehicles, vehiclesOn } from "../../rides/rides.ts";
import { currentModel, sourceOf } from "../current-model.ts";
import { type Character, colosseumFiles, type GameFiles, xdFiles } from "./game-files.ts";

/** `data` is the folder of the store that has the character. */
export type CharacterJob = HeroJob & { data: string; id: string; roles: Roles | null };

/** The disc's models that the files are made from, and how. */
type Recipe = { sources: Uint8Array[]; make(character: Character): GameFiles };
type ReadModel = (file: string, entry?: number) => Uint8Array;

function modelsOf(disc: Disc, archives: ReadArchive): ReadModel {
  return (file, entry) => {
    // The disc's own reader says it best when a whole archive is missing.
    const found = storedModel((name) => archives(name) ?? entries(disc.file(name)), { file, entry });
    if (!found) throw new Error("The hero's models aren't on this disc.");
    return found;
  };
}

function colosseumRecipe(read: ReadModel): Recipe {
  const wes = { field: read(WES_FIELD.file, WES_FIELD.entry), battle: read(WES_BATTLE) };
  return { sources: [wes.field, wes.battle], make: (character) => colosseumFiles(character, wes) };
}

function xdRecipe(read: ReadModel): Recipe {
  const field = read(PEOPLE_ARCHIVE, MICHAEL_FIELD);
  const more = MICHAEL_MORE.map((id) => read(PEOPLE_ARCHIVE, id));
  const [wes, snagXd, throwXd] = [read(WES_BATTLE), read(MICHAEL_SNAG), read(MICHAEL_BATTLE)];
  return {
    sources: [field, ...more, snagXd, throwXd, wes],
    make: (character) => xdFiles(character, { field, more, snagXd, throwXd }, wes),
  };
}

export function storyFolder({ rom, game, root, roles, data, id }: CharacterJob): Promise<string> {
  const { recipe, vehicles } = withDisc(rom, (disc) => {
    const archives = archivesOf(disc);
    const read = modelsOf(disc, archives);
    return {
      vehicles: vehiclesOn(game, archives),
      recipe: game === "xd" ? xdRecipe(read) : colosseumRecipe(read),
    };
  });
  const character = { pkx: currentModel(data, id), ...sourceOf(data, id), roles };
  const inputs = [
    [game, character.turned, JSON.stringify(roles)].join(":"),
    character.glb,
    ...recipe.sources,
    ...vehicles.map(({ file }) => file),
  ];
  return madeOnce({ root, inputs, digits: 16, keep: "only this one" }, (write, key) => {
    const { field, battle, fit } = recipe.make(character);
    write("field.dat", field);
    write("battle.pkx", battle);
    if (fit) write("fit.txt", fit);
    // The battle model's is the mesh that the game can hold.
    const rides = buildVehicles(vehicles, game === "xd" ? colosseumPkx(battle) : battle);
    for (const { path, data } of rides.files) write(`vehicles/${path}`, data);
    return { version: BUILDER, key, rideFailures: rides.failed };
  });
}
