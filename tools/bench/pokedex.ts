/** How the Pokédex and its turntable keep up. */
import { setTimeout } from "node:timers/promises";
import * as THREE from "three";
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import type { ModelData } from "../../src/formats/models/model-data.ts";
import { IDLE_MS } from "../../src/turntable/frame-loop.ts";
import { createLighting } from "../../src/turntable/page/hsd-material.ts";
import { createModelMeshes } from "../../src/turntable/page/model-meshes.ts";
import { JOINT_VALUES } from "../../src/turntable/skeleton.ts";
import { largeModel } from "../../world/models/bodies.ts";
import type { Kit } from "../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../world/page/turntable-window.ts";
import { median, type Row, took } from "../measuring.ts";

declare const kit: Kit;

/** The same joints, weights and vertices, posed by the renderer's own classes. It moves no normals. */
function posedByThree({ joints, inverseBind, draw, shapes }: ModelData): (values: Float32Array) => void {
  const bones = joints.map(() => new THREE.Bone());
  for (const [j, { parent }] of joints.entries()) bones[parent]?.add(bones[j]!);
  const skeleton = new THREE.Skeleton(
    bones,
    inverseBind.map((matrix) => new THREE.Matrix4().fromArray(matrix!)),
  );
  const meshes = shapes.map(({ position, drawIndex }) => {
    const fours = (field: "joint" | "weight") =>
      new THREE.Float32BufferAttribute(
        [...drawIndex].flatMap((entry) => [0, 1, 2, 3].map((i) => draw[entry]!.parts[i]?.[field] ?? 0)),
        4,
      );
    const geometry = new THREE.BufferGeometry()
      .setAttribute("skinIndex", fours("joint"))
      .setAttribute("skinWeight", fours("weight"));
    const mesh = new THREE.SkinnedMesh(geometry);
    mesh.bind(skeleton, new THREE.Matrix4());
    return { mesh, position, posed: new Float32Array(position.length) };
  });
  const vertex = new THREE.Vector3();
  return (values) => {
    for (const [j, bone] of bones.entries()) {
      const at = j * JOINT_VALUES;
      bone.scale.fromArray(values, at);
      bone.rotation.set(values[at + 3]!, values[at + 4]!, values[at + 5]!, "ZYX");
      bone.position.fromArray(values, at + 6);
    }
    bones[0]!.updateMatrixWorld();
    for (const { mesh, position, posed } of meshes) {
      for (let i = 0; i < position.length / 3; i++) {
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
  const times = Array.from({ length: 300 }, () => [took(() => rig.pose(values)), took(() => theirs(values))]);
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
  const viewer = await page.evaluateHandle(() => kit.viewer({ floor: true }));
  const heldAfter = (models: number) =>
    viewer.evaluate(async ({ setModel, usage }, count) => {
      for (let i = 0; i < count; i++) {
        setModel(kit.withEffect(kit.flame(2)), null);
        for (const { frames } = usage(); usage().frames === frames; ) await kit.frames(1);
      }
      return usage().geometries + usage().textures;
    }, models);
  const [one, many] = [await heldAfter(1), await heldAfter(199)];

  const framesAfter = async (time: number) => {
    await setTimeout(time);
    return viewer.evaluate(({ usage }) => usage().frames);
  };
  const [atRest, later] = [await framesAfter(IDLE_MS + 500), await framesAfter(2000)];
  await windows.close();
  return [
    { name: "Geometries and textures after 200 models, against those after one", value: many / one, goal: 1 },
    { name: "Frames drawn in two idle seconds", value: later - atRest, goal: 0 },
  ];
}

export async function pokedex(): Promise<Row[]> {
  return [skinning(), ...(await turntable())];
}
