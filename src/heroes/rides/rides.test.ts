/*
 * Builds rides from vehicle and hero files and checks that the hero ends up where the old rider
 * was. One test poses the bare vehicle and the built one on the same clip and frame, then compares
 * limbs; the hero's joints are found from the first number after the vehicle's own. The other
 * sends several finds through the batch builder, where one refusal must leave the rest standing.
 */
import { expect, test } from "vitest";
import { heroBattle, motorcycle, scooter } from "../../../world/heroes/hero-files.ts";
import { apart, watch } from "../../../world/heroes/watching.ts";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { asPkx } from "../dat/pkx.ts";
import { halfway } from "../pose/rest.ts";
import { buildVehicle, buildVehicles } from "./rides.ts";
import { VEHICLES } from "./vehicles.ts";

const bike = motorcycle(115);
const may = heroBattle("may", "colosseum");

test.each([
  ["May on the motorcycle", () => bike, VEHICLES.colosseum[2]!, () => may],
  [
    "Wes on the scooter",
    () => scooter("scooter", 2, 77),
    VEHICLES.xd[0]!,
    () => heroBattle("wes", "colosseum"),
  ],
])("%s sits, steers and rests the feet where the rider did", (_, vehicle, spec, hero) => {
  const [file, pkx] = [vehicle(), hero()];
  const made = buildVehicle(file, pkx, spec);
  const [before, after] = [watch(asPkx(file)), watch(asPkx(made))];
  const first = before.model.joints.length;
  expect(after.model.joints.slice(0, first)).toEqual(before.model.joints);
  expect(after.model.joints).toHaveLength(first + parseModel(pkx).joints.length);
  expect(after.model.joints.slice(first).some(({ constraint }) => constraint?.limb)).toBe(false);

  const riders = after.model.draw.flatMap(({ parts }) =>
    parts.filter(({ joint }) => joint >= spec.rider && joint < spec.rider + spec.joints),
  );
  // The old rider's joints stay in the model, but nothing may still be drawn on them, or two
  // people would share the seat.
  expect(riders).toEqual([]);
  expect(after.model.textures.map(({ disc }) => disc.data)).toContainEqual(
    parseModel(pkx).textures[1]!.disc.data,
  );
  expect(made.length).toBeLessThan(file.length + 60_000);

  for (const [clip, frame] of [
    [-1, 0],
    [0, 12],
    [0, 39],
    [1, 10],
  ] as const) {
    before.at(clip, frame);
    after.at(clip, frame);
    // Both seats are read from the built model, where the old rider's joints still move: counting
    // from `first` gives the hero's thighs, from `spec.rider` the old rider's.
    const seat = (first: number) => halfway(after.place("thighL", first), after.place("thighR", first));
    expect(apart(seat(first), seat(spec.rider))).toBeLessThan(0.01);
    for (const joint of ["ankleL", "ankleR", "wristL", "wristR"]) {
      expect(apart(after.place(joint, first), before.place(joint, spec.rider)), joint).toBeLessThan(0.25);
    }
    expect(after.place("kneeL", first)[2]).toBeGreaterThan(seat(first)[2] + 1);
    expect(after.stretch()).toBeLessThan(0.5);
  }
});

test("copies of a vehicle are built once, and one that isn't as expected fails alone", () => {
  // The bike's rider starts at joint 115, as the third entry says. The first entry says 93, so
  // that ride is refused.
  const [other, , spec] = VEHICLES.colosseum;
  const { files, failed } = buildVehicles(
    [
      { spec: other!, archive: "world_map.fsys", file: bike },
      { spec: spec!, archive: "world_map.fsys", file: bike },
      { spec: spec!, archive: "s1_out.fsys", file: bike.slice() },
    ],
    may,
  );
  expect(failed).toEqual({ "bike_hizuki (world_map.fsys)": "bike_hizuki isn't as expected." });
  expect(files.map(({ path }) => path)).toEqual(["world_map/0c6c0400.dat", "s1_out/0c6c0400.dat"]);
  // `toBe` asks for the very same array: the third file is a copy with equal bytes, so it takes
  // the ride already built.
  expect(files[0]!.data).toBe(files[1]!.data);
});
