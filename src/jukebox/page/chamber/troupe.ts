/** The bodies of one role's dancers: one model, its textures shared, posed for each as the dance says. */
import * as THREE from "three";
import { releaseHdImages } from "../../../turntable/page/hd-images.ts";
import { createTexture, type Lighting } from "../../../turntable/page/hsd-material.ts";
import { createModelMeshes } from "../../../turntable/page/model-meshes.ts";
import type { ShownModel } from "../../../turntable/shown-model.ts";
import type { Dancer } from "../../dance/dancer.ts";
import { ROLES } from "../../dance/hall.ts";
import { createPoseBlend } from "../../dance/pose-blend.ts";
import { glowTexture, laidFlat, release } from "./light.ts";

/**
 * Where a 4x4 matrix, stored column by column, holds the x of its position; Z is the same for z.
 */
const X = 12;
const Z = 14;
/**
 * The radius is a share of the dancer's height; the gap keeps the shadow from flickering against
 * the ground under it.
 */
const SHADOW = { radius: 0.42, above: 0.005 };

/**
 * The mean place of the joints along one axis. The list must not be empty, or the result is NaN.
 */
function middleOf(joints: readonly (readonly number[])[], axis: number): number {
  let sum = 0;
  for (const joint of joints) sum += joint[axis]!;
  return sum / joints.length;
}

/**
 * Needs at least one dancer, and takes height and floor for all of them from the first one's role.
 */
export function buildTroupe(
  scene: THREE.Scene,
  lighting: Lighting,
  model: ShownModel,
  dancers: readonly Dancer[],
) {
  const { height, floor } = ROLES[dancers[0]!.role];
  // Made once for all bodies, so they are disposed of here and only after the meshes that use
  // them.
  const textures = model.textures.map(createTexture);
  const shadows = new THREE.Group();
  const shadow = new THREE.Mesh(
    laidFlat(new THREE.CircleGeometry(height * SHADOW.radius, 24)),
    new THREE.MeshBasicMaterial({
      map: glowTexture("pool"),
      color: 0,
      transparent: true,
      depthWrite: false,
      fog: false,
    }),
  );
  scene.add(shadows);

  const bodies = dancers.map((dancer) => {
    const meshes = createModelMeshes(model, lighting, null, textures);
    const blend = createPoseBlend(model.joints.length);
    // The first body is measured below, so it has to be in its opening pose by then.
    meshes.rig.pose(blend(dancer.clip, 0, 0));
    const body = new THREE.Group().add(meshes.group);
    // In this order the roll comes before the yaw, so a dancer tips about its own front, wherever
    // it faces.
    body.rotation.order = "YXZ";
    scene.add(body);
    // A clone shares shape and material with the original; only its position is its own.
    const own = shadow.clone();
    shadows.add(own);
    return { dancer, meshes, blend, body, shadow: own };
  });

  // All begin in the same pose, so the first is measured for all.
  const first = bodies[0]!.meshes;
  const box = first.bounds();
  const offset = box.getCenter(new THREE.Vector3());
  // A model 20 high in a role of height 2 is scaled by 0.1. One without any height gets 1, as
  // dividing by 0 would break the scale.
  const scale = height / (box.getSize(new THREE.Vector3()).y || height);
  const anchor = { x: middleOf(first.rig.world, X), z: middleOf(first.rig.world, Z) };
  const view = new THREE.Matrix4();

  return {
    /** Answers with a bit for each platform that is held. */
    pose(camera: THREE.Camera, step: number): number {
      let held = 0;
      for (const { dancer, meshes, blend, body, shadow } of bodies) {
        const { place, clip, frame, platform } = dancer;
        const { rig, surfaces, group } = meshes;
        // The group is shifted so that the body's origin is the middle of the measured box; half
        // the height puts the feet on the floor.
        body.position.set(place.x, height / 2 + floor + place.y, place.z);
        body.rotation.set(0, place.yaw, place.roll);
        body.scale.set(scale, scale * place.squash, scale);
        shadow.position.set(place.x, floor + SHADOW.above, place.z);
        if (rig.billboards) {
          // The renderer would update this matrix only when drawing, but billboards need it now to
          // face the camera.
          body.updateMatrix();
          view.multiplyMatrices(camera.matrixWorldInverse, body.matrix);
        }
        if (clip) surfaces.placeLayers(clip, frame);
        rig.pose(blend(clip, frame, step), rig.billboards ? view.elements : null);
        // A battle's lunge ends a body's length away; a dancer stays over its platform.
        group.position
          .set(anchor.x - middleOf(rig.world, X), 0, anchor.z - middleOf(rig.world, Z))
          .sub(offset);
        // A negative number stands for no platform. Platforms 0 and 2 together give 1 + 4 = 5.
        if (platform >= 0) held |= 1 << platform;
      }
      return held;
    },
    dispose(): void {
      for (const { meshes, body } of bodies) {
        meshes.dispose();
        body.removeFromParent();
      }
      // The shadows leave the scene as one group, which is handed on to be released.
      release(shadows.removeFromParent());
      for (const texture of textures) texture.dispose();
      releaseHdImages(model);
    },
  };
}
