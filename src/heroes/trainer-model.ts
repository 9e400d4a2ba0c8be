/** A trainer's battle model, posed for a portrait. */
import { withDisc } from "../formats/disc/disc.ts";
import { isXd } from "../formats/disc/game-tables.ts";
import { archivedModel } from "../formats/disc/model-archives.ts";
import { parseClip, parseModel } from "../formats/models/hsd-model.ts";
import type { BakedClip } from "../formats/models/model-data.ts";
import { colosseumPkx } from "../formats/models/xd-model.ts";
import type { PosedModel } from "../pokedex/entries.ts";
import { colosseumSlotClip } from "./dat/pkx.ts";

const IDLE_SLOT = 0;

/**
 * Nine numbers per joint make up a frame, so the leading joints * 9 values are the whole first
 * frame: 50 joints keep 450. A material track keeps the four numbers of its first frame, an alpha
 * track its one.
 */
const firstFrame = ({ fps, values, materials, alphas }: BakedClip, joints: number): BakedClip => ({
  frames: 1,
  fps,
  values: values.slice(0, joints * 9),
  particleKeys: [],
  materials: materials.map((track) => ({ ...track, values: track.values.slice(0, 4) })),
  alphas: alphas.map((track) => ({ ...track, values: track.values.slice(0, 1) })),
});

export function readTrainer(rom: string, archive: string): PosedModel {
  const pkx = withDisc(rom, (disc) => {
    const file = archivedModel(disc, archive);
    // Both the parser and the slot lookup below are given Colosseum's layout, so an XD file is
    // converted first.
    return isXd(disc) ? colosseumPkx(file) : file;
  });
  const { textures, ...model } = parseModel(pkx);
  // An idle slot without a clip falls back to clip 0, and a model without animations then gets a
  // null clip.
  const idle = colosseumSlotClip(pkx, IDLE_SLOT) ?? 0;
  return {
    model: { ...model, textures: textures.map(({ disc: _disc, ...texture }) => texture) },
    clip: idle < model.animations.length ? firstFrame(parseClip(pkx, idle), model.joints.length) : null,
  };
}
