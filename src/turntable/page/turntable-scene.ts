/** What the turntable shows: one model in a lit room, framed, and the camera that looks at it. */
import * as THREE from "three";
import type { BakedClip, ShinyFilter } from "../../formats/models/model-data.ts";
import { type Animation, createAnimation } from "../animation.ts";
import { axisOf, invertAffine } from "../matrices.ts";
import { FOV, framed, type Orbit, PORTRAIT, VIEW } from "../orbit.ts";
import type { ShownModel } from "../shown-model.ts";
import { createFloor } from "./floor.ts";
import { createLighting } from "./hsd-material.ts";
import { createModelMeshes, type ModelMeshes } from "./model-meshes.ts";
import { createParticles, type ParticlePlayer } from "./pbr-particles.ts";

const AMBIENT_LIGHT = [0.8, 0.8, 0.82];
/** The main light from above and in front, a dim one from behind and below. They stay put while the model turns. */
const SCENE_LIGHTS = [
  { toward: [-0.6, 1.4, 1.6], colour: [0.78, 0.78, 0.76] },
  { toward: [0.7, -0.5, -1.2], colour: [0.22, 0.22, 0.26] },
];

export type ModelOptions = {
  /** The eye clip that the game plays over the idle. */
  blink?: BakedClip | null;
  /** Whether the opening clip is one to blink in. */
  blinks?: boolean;
  shiny?: ShinyFilter | null;
};

type Shown = { meshes: ModelMeshes; particles: ParticlePlayer | null; animation: Animation; radius: number };

export class TurntableScene {
  readonly scene = new THREE.Scene();
  readonly camera = new THREE.PerspectiveCamera(FOV, 1, 0.1, 1000);
  readonly turntable = new THREE.Group();
  readonly floor = createFloor();
  orbit: Orbit;
  shown: Shown | null = null;

  /** The model before, freed once this one is drawn: shading programs that both need are then never linked anew. */
  private outgoing: Shown | null = null;
  private readonly portrait: boolean;
  /** Holds the model so that its middle is the turntable's. */
  private readonly centred = new THREE.Group();
  private readonly lighting = createLighting();
  private readonly modelView = new THREE.Matrix4();

  constructor(portrait: boolean) {
    this.portrait = portrait;
    const { yaw, pitch } = portrait ? PORTRAIT : VIEW;
    this.orbit = { yaw, pitch, distance: 10, home: 10 };
    this.scene.add(this.turntable.add(this.centred));
    this.lighting.ambientLight.value.fromArray(AMBIENT_LIGHT);
    for (const [i, { colour }] of SCENE_LIGHTS.entries())
      this.lighting.lightColor.value[i]!.fromArray(colour);
  }

  setAspect(aspect: number): void {
    this.camera.aspect = aspect;
    this.camera.updateProjectionMatrix();
  }

  setModel(
    model: ShownModel,
    clip: BakedClip | null,
    { blink = null, blinks = false, shiny }: ModelOptions,
  ): void {
    this.free(this.outgoing);
    this.outgoing = this.shown;
    this.centred.clear();
    const meshes = createModelMeshes(model, this.lighting, shiny);
    const particles = model.particles && createParticles(model.particles);
    const animation = createAnimation({ ...meshes, effects: particles, blink });
    this.shown = { meshes, particles, animation, radius: 1 };
    this.centred.position.set(0, 0, 0);
    this.centred.add(meshes.group, this.floor.mesh);
    if (particles) this.centred.add(particles.group);

    animation.setClip(clip, blinks, performance.now());
    animation.show(this.placeCamera());
    animation.warmUp();
    this.frame(this.shown);
  }

  private frame(shown: Shown): void {
    const body = shown.meshes.bounds();
    const box = body.clone();
    shown.particles?.extend(box);
    const centre = box.getCenter(new THREE.Vector3());
    const size = box.getSize(new THREE.Vector3());
    // A model without any extent still needs a distance to be looked at from.
    shown.radius = (this.portrait ? size.y * PORTRAIT.span : Math.max(...size)) / 2 || 1;
    if (this.portrait && size.y) centre.y = box.max.y - shown.radius;
    this.centred.position.copy(centre).negate();
    this.floor.layUnder(body, shown.radius);

    const { margin } = this.portrait ? PORTRAIT : VIEW;
    this.orbit = framed(this.orbit, shown.radius, this.camera.aspect, margin);
    this.camera.near = this.orbit.home / 50;
    this.camera.far = this.orbit.home * 12;
    this.camera.updateProjectionMatrix();
  }

  /** Puts camera, turntable and lights where the orbit says. Gives the view to pose by, for a model that needs one. */
  placeCamera(): number[] | null {
    const { camera, orbit } = this;
    this.turntable.rotation.y = orbit.yaw;
    camera.position.set(0, Math.sin(orbit.pitch), Math.cos(orbit.pitch)).multiplyScalar(orbit.distance);
    camera.lookAt(0, 0, 0);
    camera.updateMatrixWorld();
    for (const [i, { toward }] of SCENE_LIGHTS.entries()) {
      this.lighting.lightDir.value[i]!.fromArray(toward).transformDirection(camera.matrixWorldInverse);
    }
    this.centred.updateWorldMatrix(true, false);
    this.modelView.multiplyMatrices(camera.matrixWorldInverse, this.centred.matrixWorld);
    return this.shown?.meshes.rig.billboards ? this.modelView.elements : null;
  }

  render(renderer: THREE.WebGLRenderer): void {
    if (this.shown?.particles) {
      const cameraInModel = invertAffine(this.modelView.elements);
      this.shown.particles.draw(axisOf(cameraInModel, 0), axisOf(cameraInModel, 1));
    }
    renderer.render(this.scene, this.camera);
    this.free(this.outgoing);
    this.outgoing = null;
  }

  private free(shown: Shown | null): void {
    shown?.meshes.dispose();
    shown?.particles?.dispose();
  }

  clear(): void {
    for (const one of [this.outgoing, this.shown]) this.free(one);
    this.centred.clear();
    this.outgoing = null;
    this.shown = null;
  }
}
