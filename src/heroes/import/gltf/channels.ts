/** What an animation does to a model's nodes. */
import { type AnyRecord, listOf, recordOf } from "../../../rules/values.ts";
import { accessor } from "./accessors.ts";
import { damaged, entry, type Glb } from "./glb.ts";
import type { Pose } from "./scene.ts";

const PATHS = ["translation", "rotation", "scale"] as const;

export type Keys = {
  /** In seconds. */
  times: ArrayLike<number>;
  values: ArrayLike<number>;
  /**
   * Whatever is neither "STEP" nor "CUBICSPLINE" is read as linear.
   */
  interpolation: unknown;
};

export type Channel = {
  node: unknown;
  path: keyof Pose;
  /**
   * The time of the last key, in seconds.
   */
  end: number;
  at: ReturnType<typeof sampler>;
};

/** Gives the value at a time. It goes on from where it was, so the times asked for must not go back. */
export function sampler(
  { times, values, interpolation }: Keys,
  rotation: boolean,
): (time: number) => number[] {
  const size = rotation ? 4 : 3;
  // A spline's key is three elements: the tangent in, the value, the tangent out.
  const spline = interpolation === "CUBICSPLINE";
  // Ten rotation keys need 40 numbers, or 120 as a spline.
  if (!times.length || values.length < times.length * size * (spline ? 3 : 1))
    damaged("an animation's keys end early");
  function element(index: number): number[] {
    const found: number[] = [];
    for (let k = 0; k < size; k++) found.push(values[index * size + k]!);
    return found;
  }
  // The value of a spline's key 2 is element 7, between its tangents 6 and 8.
  const keyValue = (key: number) => element(spline ? key * 3 + 1 : key);

  // Needs a key after `key`; the sampler sees to that by answering for the last key itself.
  function between(key: number, time: number): number[] {
    const from = keyValue(key);
    if (interpolation === "STEP") return from;
    const to = keyValue(key + 1);
    const span = times[key + 1]! - times[key]!;
    const u = span ? (time - times[key]!) / span : 0;
    if (spline) {
      // The tangent out of this key and the one into the next, whose three elements begin at `key
      // * 3 + 3`.
      const [out, into] = [element(key * 3 + 2), element(key * 3 + 3)];
      // A cubic Hermite curve: `eased` goes from 0 to 1, and the tangents' part is 0 at both keys.
      // Tangents are per second, hence the factor `span`.
      const eased = u * u * (3 - 2 * u);
      return from.map(
        (value, k) =>
          value + (to[k]! - value) * eased + span * u * (u - 1) * ((u - 1) * out[k]! + u * into[k]!),
      );
    }
    // A quaternion and its negative are the same turn. When the two point apart, the second is
    // negated, so that the joint turns the short way.
    const longWay = rotation && from.reduce((sum, value, k) => sum + value * to[k]!, 0) < 0;
    return from.map((value, k) => value + ((longWay ? -to[k]! : to[k]!) - value) * u);
  }

  const last = times.length - 1;
  let key = 0;
  return (time) => {
    // Outside its keys an animation holds its first or last value. This also keeps the search
    // below from running past the end.
    if (time <= times[0]!) return keyValue(0);
    if (time >= times[last]!) return keyValue(last);
    // `key` is kept between calls and only moves forward, so playing a whole animation passes over
    // the keys once.
    while (times[key + 1]! <= time) key++;
    const value = between(key, time);
    // Mixing quaternions shortens them, so a rotation is brought back to length 1. Translations,
    // scales and a quaternion of zeros are divided by 1.
    const length = (rotation && Math.hypot(...value)) || 1;
    return value.map((part) => part / length);
  };
}

/** Without those that move no node, such as a face's morphs. */
export function channelsOf(file: Glb, { channels, samplers }: AnyRecord): Channel[] {
  return listOf(channels)
    .map(recordOf)
    .flatMap((channel) => {
      const { node, path: named } = recordOf(channel.target);
      const path = PATHS.find((one) => one === named);
      if (node === undefined || !path) return [];
      // Called only for its check: a channel that names a missing node ends the import.
      entry(file.json.nodes, node, "a node");
      const { input, output, interpolation } = entry(samplers, channel.sampler, "an animation's sampler");
      const rotation = path === "rotation";
      const times = accessor(file, input, "SCALAR");
      const values = accessor(file, output, rotation ? "VEC4" : "VEC3");
      return { node, path, end: times.at(-1) ?? 0, at: sampler({ times, values, interpolation }, rotation) };
    });
}
