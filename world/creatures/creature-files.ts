/*
 * Draws one creature and encodes it in the forms a pack needs. Number, form and types become a
 * kin; the creature grows from that kin, and the models and pictures come from the creature, while
 * the cry is sung from the kin alone. Nothing is written to disk.
 */
import { colosseumModel } from "../models/model.ts";
import { creatureOf } from "./art/creature.ts";
import { kinOf } from "./art/kin.ts";
import { modelOf } from "./art/model.ts";
import { pngOf } from "./art/pictures.ts";
import { bodyPicture, portrait, shinyPicture } from "./art/sprites.ts";
import { CRY_RATE, cryOf } from "./art/voice.ts";

type Wanted = { form?: number; types?: string[]; bodySize?: number; faceSize?: number };

/** A creature of any National number up to 807, as a pack holds one: Colosseum's pkx, PNG pictures, a cry's samples. */
export function creatureFiles(national: number, { form, types, bodySize = 128, faceSize = 42 }: Wanted = {}) {
  const kin = kinOf(national, form, types);
  const creature = creatureOf(kin);
  // Each picture is drawn once and its shiny look is a filtered copy, so the outlines agree. The
  // shiny model is built anew instead.
  const [body, face] = [bodyPicture(creature, bodySize), portrait(creature, faceSize)];
  return {
    model: colosseumModel(modelOf(creature)),
    modelShiny: colosseumModel(modelOf(creature, { shiny: true })),
    body: pngOf(body),
    bodyShiny: pngOf(shinyPicture(body, creature.genes.shiny)),
    face: pngOf(face),
    faceShiny: pngOf(shinyPicture(face, creature.genes.shiny)),
    cry: { rate: CRY_RATE, samples: Int16Array.from(cryOf(kin), (sample) => sample * 32767) },
  };
}
