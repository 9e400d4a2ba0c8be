/**
 * XD has no field model of the other heroes, but it has their battle models at the field's size. With Michael's clips
 * under Michael's numbers, one of those does the work of all his costumes.
 */
import { parseModel } from "../../formats/models/hsd-model.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { type ClipSlot, clipSlots, framesTo, wholeClips } from "../dat/clip-slots.ts";
import { type Clip, type TimedClip, type Timing, tolerancesFor } from "../dat/clip-writer.ts";
import { readDat } from "../dat/editable-dat.ts";
import { fieldDat, rigEdits } from "../dat/field-dat.ts";
import { asPkx, bareDat } from "../dat/pkx.ts";
import { withLimbsSet } from "../pose/as-drawn.ts";
import { movedChannels, steadyTurns } from "../pose/steady.ts";
import { fieldClip } from "./field-clip.ts";
import { type FieldRig, type Figure, figureOf, rigFor } from "./field-rig.ts";

const CLIP_SLOTS = 155;

function unexpected(): never {
  throw new Error("Michael's field model isn't as expected.");
}

function once<Value>(make: () => Value): () => Value {
  let made: Value | undefined;
  return () => {
    made ??= make();
    return made;
  };
}

type Costume = { slots: ClipSlot[]; figure(): Figure; clip(slot: number): TimedClip };

/** Michael's field models, the first first. Each is read when first needed, once for any number of heroes. */
export type FieldSources = [Costume, ...Costume[]];

function costume(file: Uint8Array): Costume {
  const slots = clipSlots(file);
  if (slots.length !== CLIP_SLOTS) unexpected();
  const figure = once(() => figureOf(parseModel(asPkx(file))));
  const bake = wholeClips(file, slots);
  const clips = slots.map((_, slot) =>
    once(() => {
      const clip = bake(slot);
      // In some costumes the game bends his limbs, whose own keys then hold a T-pose.
      return clip && clip.frames === framesTo(clip.end) ? withLimbsSet(figure().model, clip) : unexpected();
    }),
  );
  return { slots, figure, clip: (slot) => clips[slot]!() };
}

export const fieldSources = (field: Uint8Array, more: readonly Uint8Array[] = []): FieldSources => [
  costume(field),
  ...more.map(costume),
];

/** A copy of a clip of the hero's own for a slot; paced to the slot's clip, it ends exactly where that one does. */
export function inSlot({ frames, values }: Clip, { end, flags }: Timing): TimedClip {
  return { frames, values: values.slice(), end: frames === framesTo(end) ? end : frames - 1, flags };
}

type Options = {
  /** The hero's own clips, by the slot they stand in. */
  replace?: ReadonlyMap<number, Clip>;
  compact?: boolean;
};

/** A bare people model from a battle model file in Colosseum's layout. */
export function buildFieldModel(
  heroPkx: Uint8Array,
  sources: FieldSources,
  { replace, compact }: Options = {},
): Uint8Array {
  const hero = figureOf(parseModel(heroPkx));
  const rest = restValues(hero.model);
  const rigs = sources.map((source) => once((): FieldRig => rigFor(source.figure(), hero)));
  const { match } = rigs[0]!();
  const clips = Array.from({ length: CLIP_SLOTS }, (_, slot): TimedClip | null => {
    const from = sources.findIndex(({ slots }) => slots[slot]);
    const timing = sources[from]?.slots[slot];
    if (!timing) return null;
    const clip = inSlot(replace?.get(slot) ?? fieldClip(rigs[from]!(), sources[from]!.clip(slot)), timing);
    steadyTurns(clip, rest);
    return clip;
  });
  const file = bareDat(heroPkx);
  return fieldDat(file, clips, {
    keyed: movedChannels(clips, rest),
    tolerances: tolerancesFor(hero.body.height),
    edits: rigEdits(readDat(file), match),
    compact,
  });
}

/** Where a hero's numbers differ from Michael's in the game's people record, which calls the head's joint the neck. */
export function fieldInfo(
  heroPkx: Uint8Array,
  [first]: FieldSources,
): { neck: number; chest: number; legScale: number } {
  const { hero, legScale } = rigFor(first.figure(), figureOf(parseModel(heroPkx)));
  return { neck: hero.torso.head, chest: hero.torso.chest, legScale };
}
