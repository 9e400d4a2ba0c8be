/**
 * Gives a model the clips of the game's own hero, under his numbers. XD has no field model of the other heroes, but it
 * has their battle models at the field's size: with Michael's clips, one of those does the work of all his costumes.
 */
import { parseModel } from "../../formats/models/hsd-model.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { type ClipSlot, clipSlots, framesTo, wholeClips } from "../dat/clip-slots.ts";
import { type Clip, type TimedClip, type Timing, tolerancesFor } from "../dat/clip-writer.ts";
import { readDat } from "../dat/editable-dat.ts";
import { fieldDat, rigEdits } from "../dat/field-dat.ts";
import { asPkx, bareDat } from "../dat/pkx.ts";
import { withLimbsSet } from "../pose/as-drawn.ts";
import { type Body, bodyOf } from "../pose/body.ts";
import { carry } from "../pose/carry.ts";
import { movedWith, type Pairing, pairBodies } from "../pose/pairing.ts";
import { movedChannels, steadyTurns } from "../pose/steady.ts";

const PEOPLE_SLOTS = 155;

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

/** A bare model whose clips others play. It is read when first needed, once for any number of heroes. */
export type Source = { slots: ClipSlot[]; body(): Body; clip(slot: number): TimedClip };

export function sourceOf(file: Uint8Array): Source {
  const slots = clipSlots(file);
  const body = once(() => bodyOf(parseModel(asPkx(file))));
  const bake = wholeClips(file, slots);
  const clips = slots.map((_, slot) =>
    once(() => {
      const clip = bake(slot);
      return clip && clip.frames === framesTo(clip.end) ? withLimbsSet(body().model, clip) : unexpected();
    }),
  );
  return { slots, body, clip: (slot) => clips[slot]!() };
}

/** Michael's field models, the first first. */
export function fieldSources(field: Uint8Array, more: readonly Uint8Array[] = []): [Source, ...Source[]] {
  const sources: [Source, ...Source[]] = [sourceOf(field), ...more.map(sourceOf)];
  if (sources.some(({ slots }) => slots.length !== PEOPLE_SLOTS)) unexpected();
  return sources;
}

/** A copy of a clip of the hero's own for a slot; paced to the slot's clip, it ends exactly where that one does. */
function inSlot({ frames, values }: Clip, { end, flags }: Timing): TimedClip {
  return { frames, values: values.slice(), end: frames === framesTo(end) ? end : frames - 1, flags };
}

type Options = {
  /** The hero's own clips, by the slot they stand in. */
  replace?: ReadonlyMap<number, Clip>;
};

/** A bare model of the hero, from a file in Colosseum's layout. The first source that has a clip gives it. */
export function withClipsOf(
  sources: readonly [Source, ...Source[]],
  heroPkx: Uint8Array,
  { replace }: Options = {},
): Uint8Array {
  const hero = bodyOf(parseModel(heroPkx));
  const rest = restValues(hero.model);
  const pairings = sources.map((source) => once((): Pairing => pairBodies(source.body(), hero)));
  const clips = sources[0].slots.map((_, slot): TimedClip | null => {
    const from = sources.findIndex(({ slots }) => slots[slot]);
    const timing = sources[from]?.slots[slot];
    if (!timing) return null;
    const clip = inSlot(replace?.get(slot) ?? carry(pairings[from]!(), sources[from]!.clip(slot)), timing);
    steadyTurns(clip, rest);
    return clip;
  });
  const file = bareDat(heroPkx);
  return fieldDat(file, clips, {
    keyed: movedChannels(clips, rest),
    tolerances: tolerancesFor(hero.height),
    edits: rigEdits(readDat(file), movedWith(pairings[0]!())),
  });
}
