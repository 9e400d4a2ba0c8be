/** The games' vehicles with a hero in the rider's place. */
import { parseModel } from "../../formats/models/hsd-model.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { GameId } from "../../settings/games.ts";
import { restValues } from "../../turntable/skeleton.ts";
import { framesTo, wholeClips } from "../dat/clip-slots.ts";
import { type Clip, type TimedClip, tolerancesFor } from "../dat/clip-writer.ts";
import { readDat } from "../dat/editable-dat.ts";
import { ANIM_JOINT } from "../dat/layout.ts";
import { asPkx } from "../dat/pkx.ts";
import { animNodes, clipRoots } from "../dat/scene.ts";
import { entryOf, type ReadArchive } from "../disc-models.ts";
import { restClip } from "../pose/as-drawn.ts";
import { bodyOf } from "../pose/body.ts";
import { carry } from "../pose/carry.ts";
import { movedWith, pairBodies } from "../pose/pairing.ts";
import { subtree } from "../pose/poser.ts";
import { movedChannels, steadyTurns } from "../pose/steady.ts";
import { rideDat, seatedDat } from "./ride-dat.ts";
import { riderModel, riderPose } from "./rider.ts";
import { unexpectedVehicle, VEHICLES, type Vehicle, vehicleFile } from "./vehicles.ts";

/** A bare vehicle model with the hero of a battle model file, in Colosseum's layout, on it. */
export function buildVehicle(file: Uint8Array, heroPkx: Uint8Array, spec: Vehicle): Uint8Array {
  const vehicle = parseModel(asPkx(file));
  const hero = parseModel(heroPkx);
  const rider = subtree(vehicle, spec.rider);
  const seat = vehicle.joints[spec.rider]?.parent ?? -1;
  if (rider.length !== spec.joints || seat < 0) unexpectedVehicle(spec);
  // Or the hero's joints would come before some of the vehicle's and change their numbers.
  if (subtree(vehicle, seat).length !== vehicle.joints.length - seat) unexpectedVehicle(spec);

  const pairing = pairBodies(bodyOf(riderModel(vehicle, [seat, ...rider])), bodyOf(hero));
  const ridden = (clip: Clip, rest: Float32Array): Clip => {
    const moved = carry(pairing, riderPose(vehicle, rider, clip), { seated: true });
    steadyTurns(moved, rest);
    return moved;
  };
  const seated = ridden(restClip(vehicle), restValues(hero)).values;

  const dat = readDat(file);
  const bake = wholeClips(file);
  const clips = clipRoots(dat).map((root, index): TimedClip | null => {
    const nodes = animNodes(dat, root);
    const clip =
      rider.some((joint) => nodes[joint] && dat.pointer(nodes[joint] + ANIM_JOINT.aobj)) && bake(index);
    if (!clip) return null;
    if (clip.frames !== framesTo(clip.end)) unexpectedVehicle(spec);
    return { ...clip, ...ridden(clip, seated) };
  });
  return rideDat(file, {
    spec,
    seat,
    rider,
    hero: seatedDat(heroPkx, movedWith(pairing), seated),
    clips,
    keyed: movedChannels(clips, seated),
    tolerances: tolerancesFor(pairing.hero.height),
  });
}

/** One archive's copy of a vehicle. */
export type FoundVehicle = { spec: Vehicle; archive: string; file: Uint8Array };

/** In the table's order; what the disc lacks is left out. */
export const vehiclesOn = (game: GameId, read: ReadArchive): FoundVehicle[] =>
  VEHICLES[game].flatMap((spec) =>
    spec.archives.flatMap((archive) => {
      const file = entryOf(read(archive), spec.id);
      return file ? { spec, archive, file } : [];
    }),
  );

/** Why a ride couldn't be made, by "name (archive)". */
export type RideFailures = Record<string, string>;

/** Never fails as a whole: where a ride is missing, the game shows the disc's. */
export function buildVehicles(
  vehicles: readonly FoundVehicle[],
  heroPkx: Uint8Array,
): { files: { path: string; data: Uint8Array }[]; failed: RideFailures } {
  const made: (FoundVehicle & { path: string; data: Uint8Array })[] = [];
  const failed: RideFailures = {};
  for (const found of vehicles) {
    const { spec, archive, file } = found;
    const alike = made.find((other) => other.spec.rider === spec.rider && !Buffer.compare(other.file, file));
    try {
      const data = alike?.data ?? buildVehicle(file, heroPkx, spec);
      made.push({ ...found, path: vehicleFile(archive, spec.id), data });
    } catch (error) {
      failed[`${spec.name} (${archive})`] = asError(error).message;
    }
  }
  return { files: made.map(({ path, data }) => ({ path, data })), failed };
}
