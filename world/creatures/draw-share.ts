/** Run apart: draws some of the discs' creatures. */
import { readFileSync, writeFileSync } from "node:fs";
import { deserialize, serialize } from "node:v8";
import type { GameId } from "../../src/settings/games.ts";
import { join } from "../bytes.ts";
import { archive, type Entry } from "../discs/fsys.ts";
import { standaloneTexture } from "../discs/textures.ts";
import { colosseumModel, type ModelSpec, xdModel } from "../models/model.ts";
import { type Creature, creatureOf, doll } from "./art/creature.ts";
import type { Kin } from "./art/genes.ts";
import { modelOf } from "./art/model.ts";
import { RGB5A3, RGBA8, texels } from "./art/pictures.ts";
import type { Picture } from "./art/space.ts";
import { bodyPicture, portrait, shinyPicture } from "./art/sprites.ts";
import { modelEntry, pictureName, spriteEntry, stemsOf } from "./disc-names.ts";
import { type Species, speciesOf } from "./facts/facts.ts";

/** What each game's disc gets: whole files, and entries of the archives of pictures. */
export type Share = Record<GameId, { models: Record<string, Uint8Array>; bodies: Entry[]; faces: Entry[] }>;

const [BODY, FACE] = [96, 42];
/** XD keeps the shiny looks of this one's forms in files of their own. */
const DEOXYS = 386;
/**
 * Everything drawn in this process gathers here, and it is written out once at the end.
 */
const share: Share = {
  colosseum: { models: {}, bodies: [], faces: [] },
  xd: { models: {}, bodies: [], faces: [] },
};

/**
 * Files are keyed by stem, so a second model with the same stem would replace the first.
 */
function keepModel(game: GameId, stem: string, spec: ModelSpec, id: number, number: number): void {
  const data = game === "xd" ? xdModel(spec) : colosseumModel(spec);
  share[game].models[`pkx_${stem}.fsys`] = archive([{ name: stem, id, data, packed: true }], { number });
}

/**
 * The body's two looks become two entries, while the face's share one. All are found again by the
 * species' name and id, so this runs once for each species, not for each form.
 */
function picturesOf(species: Species, creature: Creature): Pick<Share["xd"], "bodies" | "faces"> {
  const file = (picture: Picture, kept: typeof RGBA8) =>
    standaloneTexture(picture, kept.code, texels(picture, kept));
  const [name, filter] = [pictureName(species), creature.genes.shiny];
  const [body, face] = [bodyPicture(creature, BODY), portrait(creature, FACE)];
  const bodies = [
    { name: `body${name}`, id: spriteEntry(species.id, false), data: file(body, RGB5A3), packed: true },
    {
      name: `body${name}_c`,
      id: spriteEntry(species.id, true),
      data: file(shinyPicture(body, filter), RGB5A3),
      packed: true,
    },
  ];
  // Both looks have the same width, so joining their bytes stacks them: the plain face fills rows
  // 0 to 41 and the shiny one rows 42 to 83.
  const both = { width: FACE, height: FACE * 2, rgba: join(face.rgba, shinyPicture(face, filter).rgba) };
  const id = 0x0e000000 + species.id * 0x10000;
  return { bodies, faces: [{ name: `face${name}`, id, data: file(both, RGBA8), packed: true }] };
}

function draw(kin: Kin): void {
  const species = speciesOf(kin.national);
  const creature = creatureOf(kin);
  // Only form 0 brings pictures; other forms would add entries with the same names and ids.
  const pictures = kin.form ? undefined : picturesOf(species, creature);
  const model = modelOf(creature);
  // Deoxys gets shiny models for its other forms only. Elsewhere the family number decides:
  // families 4, 29 and 54 get one, family 5 does not.
  const ownShiny = kin.national === DEOXYS ? kin.form > 0 : kin.family % 25 === 4;
  const shiny = ownShiny && modelOf(creature, { shiny: true });
  for (const game of ["colosseum", "xd"] as const) {
    const stem = stemsOf(species, game)[kin.form];
    // A game without this form or species has no stem at that place and gets neither model nor
    // pictures. Deoxys' form 1, for instance, is kept for XD but skipped for Colosseum.
    if (!stem) continue;
    share[game].bodies.push(...(pictures?.bodies ?? []));
    share[game].faces.push(...(pictures?.faces ?? []));
    keepModel(game, stem, model, modelEntry(species.id, kin.form), kin.form ? 0 : 1000 + species.id);
    // Shiny looks count from 32, clear of the plain ones: Unown's 28 forms take 0 to 27. The
    // highest, 32 + 27 = 59, adds 0xec00 to the id, which stays below the next species' 0x10000.
    if (shiny)
      keepModel(
        game,
        kin.form ? `${stem}_c` : `rare_${stem}`,
        shiny,
        modelEntry(species.id, 32 + kin.form),
        0,
      );
  }
}

/**
 * The one argument names a file that brings the work in and carries the result out.
 */
const [file = ""] = process.argv.slice(2);
const wanted: (Kin | "doll")[] = deserialize(readFileSync(file));
// The doll is no species, so it has no pictures, and its model takes id 0 in both games.
for (const kin of wanted) {
  if (kin !== "doll") draw(kin);
  else
    for (const game of ["colosseum", "xd"] as const)
      keepModel(game, "migawari", modelOf(doll()), modelEntry(0), 1000);
}
// This overwrites the list of work. The parent reads the same path once this process has ended, so
// it must come last.
writeFileSync(file, serialize(share));
