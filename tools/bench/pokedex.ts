/** How the Pokédex and its turntable keep up. */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setTimeout } from "node:timers/promises";
import type { Locator } from "playwright-core";
import * as THREE from "three";
import { relOf } from "../../src/formats/disc/common-rel.ts";
import { withDisc } from "../../src/formats/disc/disc.ts";
import { entries } from "../../src/formats/disc/fsys.ts";
import { modelStems } from "../../src/formats/disc/model-archives.ts";
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import type { ModelData } from "../../src/formats/models/model-data.ts";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import { pokedexList } from "../../src/pokedex/list/pokedex-list.ts";
import { IDLE_MS } from "../../src/turntable/frame-loop.ts";
import { createLighting } from "../../src/turntable/page/hsd-material.ts";
import { createModelMeshes } from "../../src/turntable/page/model-meshes.ts";
import { JOINT_VALUES } from "../../src/turntable/skeleton.ts";
import { livedInWorld, type World } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { largeModel } from "../../world/models/bodies.ts";
import type { Kit } from "../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../world/page/turntable-window.ts";
import { median, type Row, took } from "../measuring.ts";

/**
 * A global of the browser's page, declared here for its type. The functions handed to
 * `evaluateHandle` and `evaluate` run over there, so they can't reach this module's variables;
 * what they need goes in as an argument, as `count` does.
 */
declare const kit: Kit;

/** The same joints, weights and vertices, posed by the renderer's own classes. It moves no normals. */
function posedByThree({ joints, inverseBind, draw, shapes }: ModelData): (values: Float32Array) => void {
  const bones = joints.map(() => new THREE.Bone());
  // A joint whose parent is no index of the list, as with a root, finds no bone here and stays
  // without a parent.
  for (const [j, { parent }] of joints.entries()) bones[parent]?.add(bones[j]!);
  // The model brings its own inverse bind matrices. Without them three would derive them from the
  // bones as they stand now, none of them posed yet.
  const skeleton = new THREE.Skeleton(
    bones,
    inverseBind.map((matrix) => new THREE.Matrix4().fromArray(matrix!)),
  );
  const meshes = shapes.map(({ position, drawIndex }) => {
    // three wants exactly four joints and four weights for every vertex. `drawIndex` leads from
    // the vertex to its entry in `draw`, and missing parts become 0: an entry with the single part
    // joint 7, weight 1 gives 7, 0, 0, 0 and 1, 0, 0, 0. Parts after the fourth are left out.
    const fours = (field: "joint" | "weight") =>
      new THREE.Float32BufferAttribute(
        [...drawIndex].flatMap((entry) => [0, 1, 2, 3].map((i) => draw[entry]!.parts[i]?.[field] ?? 0)),
        4,
      );
    const geometry = new THREE.BufferGeometry()
      .setAttribute("skinIndex", fours("joint"))
      .setAttribute("skinWeight", fours("weight"));
    const mesh = new THREE.SkinnedMesh(geometry);
    // The matrix has to be passed even though it is the identity: without it, `bind` would
    // calculate the skeleton's inverses anew and overwrite the model's.
    mesh.bind(skeleton, new THREE.Matrix4());
    return { mesh, position, posed: new Float32Array(position.length) };
  });
  // One vector serves every vertex, so that the timed part allocates none.
  const vertex = new THREE.Vector3();
  return (values) => {
    for (const [j, bone] of bones.entries()) {
      // Each joint takes JOINT_VALUES places in the array: its scale begins at 0, its rotation at
      // 3 and its position at 6.
      const at = j * JOINT_VALUES;
      bone.scale.fromArray(values, at);
      // The order makes the matrix Z · Y · X, which turns about X first. three's default order,
      // XYZ, would give another pose from the same angles.
      bone.rotation.set(values[at + 3]!, values[at + 4]!, values[at + 5]!, "ZYX");
      bone.position.fromArray(values, at + 6);
    }
    // Goes from the first bone down through its children, so every joint has to hang from that
    // one. It must come before the vertices, which read the bones' world matrices.
    bones[0]!.updateMatrixWorld();
    for (const { mesh, position, posed } of meshes) {
      for (let i = 0; i < position.length / 3; i++) {
        // `applyBoneTransform` changes the vector it is given and returns it, so the result goes
        // straight to the same place in `posed`, and `position` stays as it was for the next pose.
        mesh.applyBoneTransform(i, vertex.fromArray(position, i * 3)).toArray(posed, i * 3);
      }
    }
  };
}

function skinning(): Row {
  const pkx = largeModel({ joints: 150, vertices: 10_000, clips: 1 });
  const model = parseModel(pkx);
  const { values } = parseClip(pkx, 0);
  const { rig } = createModelMeshes(model, createLighting());
  const theirs = posedByThree(model);
  // The two take turns with the same values, so that a disturbance from outside meets both.
  const times = Array.from({ length: 300 }, () => [took(() => rig.pose(values)), took(() => theirs(values))]);
  // The first 100 pairs only warm the code up; the medians come from the other 200. With 1 ms for
  // our own and 2 ms for three's, the value is 0.5, just at the goal.
  const [own, other] = [0, 1].map((side) => median(times.slice(100).map((pair) => pair[side]!)));
  return {
    name: `Posing and skinning 150 joints and 10,000 vertices (${own!.toFixed(2)} ms), against three's own`,
    value: own! / other!,
    goal: 0.5,
  };
}

async function turntable(): Promise<Row[]> {
  const windows = await turntableWindows();
  const { page } = await windows.open();
  // The viewer stays in the page, and this handle passes it to each later `evaluate` as the first
  // argument. All the measurements below are thus of one and the same viewer.
  const viewer = await page.evaluateHandle(() => kit.viewer({ floor: true }));
  const heldAfter = (models: number) =>
    viewer.evaluate(async ({ setModel, usage }, count) => {
      for (let i = 0; i < count; i++) {
        setModel(kit.withEffect(kit.flame(2)), null);
        // Reads the frame count once and waits until it has moved on, so that each model is drawn
        // before the next one replaces it. three uploads geometries and textures when it draws; a
        // model that was never drawn would hold none, and the count would prove nothing.
        for (const { frames } = usage(); usage().frames === frames; ) await kit.frames(1);
      }
      return usage().geometries + usage().textures;
    }, models);
  // The second call adds 199 models to the one already shown, which makes 200. If each model's
  // resources go when it is replaced, both counts are equal and the ratio is 1.
  const [one, many] = [await heldAfter(1), await heldAfter(199)];

  const framesAfter = async (time: number) => {
    await setTimeout(time);
    return viewer.evaluate(({ usage }) => usage().frames);
  };
  // The first count is taken half a second after the idle time has passed, the second 2 seconds
  // later. The difference is 0 when nothing was drawn between them.
  const [atRest, later] = [await framesAfter(IDLE_MS + 500), await framesAfter(2000)];
  await windows.close();
  return [
    { name: "Geometries and textures after 200 models, against those after one", value: many / one, goal: 1 },
    { name: "Frames drawn in two idle seconds", value: later - atRest, goal: 0 },
  ];
}

const EVERY_GENERATION = {
  battleRules: 7,
  generation4Pokemon: true,
  generation6Pokemon: true,
  generation7Pokemon: true,
};

async function list({ discs: { colosseum: rom }, data }: World): Promise<Row[]> {
  useFolders({ data, resources: join(import.meta.dirname, "../../src/port") });
  useConfig(readPreferences({ rom, settings: EVERY_GENERATION }));
  // The world's servers run in this process, and are still letting their players in.
  await setTimeout(1000);
  const unpacking = took(() =>
    withDisc(rom, (disc) => [
      relOf(disc),
      modelStems(disc),
      entries(disc.file("poke_body.fsys")).map((entry) => entry.data()),
    ]),
  );
  const holds = monitorEventLoopDelay({ resolution: 1 });
  // The short wait lets the monitor's timer run before the work begins, and lies outside the
  // measured time. A reported problem throws, so that a list that broke off early can't pass for a
  // fast one.
  async function ask(): Promise<number> {
    await setTimeout(5);
    const start = performance.now();
    const [problem] = (await pokedexList(rom)).problems;
    if (problem) throw new Error(problem);
    return performance.now() - start;
  }
  holds.enable();
  // The order matters: the second call is to profit from what the first one left behind. 1,000 ms
  // and then 80 ms would give 0.08, within the goal of 0.1.
  const [first, second] = [await ask(), await ask()];
  holds.disable();
  const ms = (time: number) => `${time.toFixed(0)} ms`;
  return [
    {
      name: `The whole list (${ms(first)}), against unpacking its archives (${ms(unpacking)})`,
      value: first / unpacking,
      goal: 3,
    },
    { name: `The list again (${ms(second)}), against the first time`, value: second / first, goal: 0.1 },
    { name: "The event loop's longest hold meanwhile, in ms", value: holds.max / 1e6, goal: 50 },
  ];
}

async function search(world: World): Promise<Row> {
  const { page, close } = await openLauncher(world);
  await page.locator("#nav-pokedex").click();
  // Typing is measured by the work of the whole page, so a turntable in motion would be counted
  // with every key.
  await page.locator("#page-pokedex").getByRole("button", { name: "Pause" }).click();
  const rows = await page.locator("#page-pokedex .filter-chips .figures").first().textContent();
  const session = await page.context().newCDPSession(page);
  // With `threadTicks` the durations are the thread's own computing time, so that waiting, and
  // other programs that take the processor, are not counted.
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  /** All that the page's thread has done, drawing included, once it is at rest. */
  async function worked(): Promise<number> {
    // Leaves time for the drawing and for delayed work after a key; what came later would be
    // charged to the next key.
    await setTimeout(200);
    const { metrics } = await session.send("Performance.getMetrics");
    // The metric is in seconds: 0.0042 becomes 4.2 ms.
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  }
  // Each word is typed and then deleted letter by letter, so the next one begins in an empty
  // field. The four words have 13 letters, which makes 26 keys.
  const keys = ["pika", "25", "char", "mew"].flatMap((word) => [
    ...word,
    ...[...word].map(() => "Backspace"),
  ]);
  /** The mean of every key typed into a field. */
  async function typed(field: Locator): Promise<number> {
    await field.focus();
    // The turntable comes to rest first.
    await setTimeout(IDLE_MS);
    const times: number[] = [];
    for (const key of keys) {
      const before = await worked();
      await page.keyboard.press(key);
      times.push((await worked()) - before);
    }
    return times.reduce((sum, time) => sum + time) / times.length;
  }
  const field = page.getByRole("searchbox", { name: /Pokémon/ });
  const searching = await typed(field);
  // A plain input in the same page shows what a key costs by itself. It is added only after the
  // search has been measured.
  await field.evaluate((input) =>
    input.after(Object.assign(document.createElement("input"), { id: "bare" })),
  );
  const bare = await typed(page.locator("#bare"));
  await close();
  const ms = (time: number) => `${time.toFixed(1)} ms`;
  return {
    name: `A key in the search of ${rows} entries (${ms(searching)}), against a bare field (${ms(bare)})`,
    value: searching / bare,
    goal: 1.5,
  };
}

/**
 * `list` calls the code in this process and `search` goes through the launcher's window, both on
 * one world. That world is closed before the skinning and the turntable are measured, so that its
 * servers don't run beside them.
 */
export async function pokedex(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "launcher-bench-"));
  const world = await livedInWorld(folder, { settings: EVERY_GENERATION });
  const rows = [...(await list(world)), await search(world)];
  await world.close();
  return [...rows, skinning(), ...(await turntable())];
}
