/** Readies moved clips for a game that draws straight lines between keys and blends one clip into the next. */
import type { Triple } from "../../formats/models/model-data.ts";
import { tripleAt, type Vector } from "../../turntable/vectors.ts";
import type { Clip, Keyed } from "../dat/clip-writer.ts";
import { CHANNELS, ROTATION, TRANSLATION } from "../dat/layout.ts";
import { turnApart, turnOf } from "./turns.ts";

const WHOLE_TURN = 2 * Math.PI;

function nearestTo(previous: Vector, [x, y, z]: Vector): { angles: Triple; away: number } {
  const near = (angle: number, to: number) => angle - WHOLE_TURN * Math.round((angle - to) / WHOLE_TURN);
  const angles: Triple = [near(x, previous[0]), near(y, previous[1]), near(z, previous[2])];
  return { angles, away: angles.reduce((sum, angle, axis) => sum + Math.abs(angle - previous[axis]!), 0) };
}

/** A turn has two sets of angles, and each angle can go any number of times round. */
export function nearestEuler([x, y, z]: Vector, previous: Vector): Triple {
  const plain = nearestTo(previous, [x, y, z]);
  const other = nearestTo(previous, [x + Math.PI, Math.PI - y, z + Math.PI]);
  return (other.away < plain.away ? other : plain).angles;
}

/** Rewrites each turn as the angles nearest the frame before: other angles for it would spin the joint in between. */
export function steadyTurns({ frames, values }: Clip, rest: Float32Array): void {
  for (let first = ROTATION; first < rest.length; first += CHANNELS) {
    const restAngles = tripleAt(rest, first);
    const restTurn = turnOf(restAngles);
    let previous = restAngles;
    for (let frame = 0; frame < frames; frame++) {
      const at = frame * rest.length + first;
      const angles = tripleAt(values, at);
      previous = turnApart(turnOf(angles), restTurn) <= 1e-5 ? restAngles : nearestEuler(angles, previous);
      values.set(previous, at);
    }
  }
}

export function keyGroup(channels: Set<number>, group: typeof ROTATION | typeof TRANSLATION): void {
  for (let axis = 0; axis < 3; axis++) channels.add(group + axis);
}

/** What any of the clips moves off the rest pose, to be keyed in all. Never the root: the game places the model by it. */
export function movedChannels(clips: readonly (Clip | null)[], rest: Float32Array): Keyed {
  const keyed: Keyed = Array.from({ length: rest.length / CHANNELS }, () => new Set());
  for (let at = CHANNELS; at < rest.length; at++) {
    const channel = at % CHANNELS;
    const channels = keyed[Math.floor(at / CHANNELS)]!;
    if (channel < ROTATION || channels.has(channel)) continue;
    const moves = (clip: Clip | null): boolean => {
      for (let frame = 0; clip && frame < clip.frames; frame++) {
        if (Math.abs(clip.values[frame * rest.length + at]! - rest[at]!) > 1e-6) return true;
      }
      return false;
    };
    if (clips.some(moves)) keyGroup(channels, channel < TRANSLATION ? ROTATION : TRANSLATION);
  }
  return keyed;
}
