/** Everything in the chamber, and all of a frame's work but the drawing. */
import * as THREE from "three";
import type { BakedClip } from "../../../formats/models/model-data.ts";
import type { GameId } from "../../../settings/games.ts";
import { createLighting } from "../../../turntable/page/hsd-material.ts";
import type { ShownModel } from "../../../turntable/shown-model.ts";
import { createConductor, type Frame } from "../../dance/conductor.ts";
import type { ListeningSource } from "../../dance/ear.ts";
import type { Role } from "../../dance/hall.ts";
import { type Motions, repertoireOf } from "../../dance/repertoire.ts";
import { buildFireflies, buildNotes } from "./air.ts";
import { createCamera } from "./camera.ts";
import { release } from "./light.ts";
import { createPalette, tint } from "./palette.ts";
import { buildRoom } from "./room.ts";
import { buildSoundLines } from "./sound-lines.ts";
import { buildLamps, buildRipples } from "./stage-lights.ts";
import { buildTroupe } from "./troupe.ts";

/** On the dancers: a bright warm white from the front, a dim teal from behind. */
const AMBIENT = [0.75, 0.8, 0.82];
/**
 * `from` is a direction in the hall, not one seen from the camera; `advance` converts it for each
 * frame. Its length doesn't matter, as the conversion normalizes it.
 */
const LIGHTS = [
  { from: [-0.5, 1.2, 1.4], colour: [0.8, 0.78, 0.72] },
  { from: [0.7, -0.4, -1], colour: [0.12, 0.3, 0.3] },
];

/** A role's model, its HD images decoded, with the clips to dance. */
export type Performer = Motions<BakedClip> & { model: ShownModel };

/**
 * Builds the chamber once for a game. The order counts: the conductor is handed functions of the
 * room, notes and ripples, so these come before it, while sound lines, lamps and camera read the
 * conductor and come after.
 */
export function createShow(game: GameId, newSong: () => void) {
  const scene = new THREE.Scene();
  const palette = createPalette();
  const room = buildRoom(scene, game, palette);
  const fireflies = buildFireflies(scene, palette);
  const notes = buildNotes(scene);
  const ripples = buildRipples(scene, palette);
  const conductor = createConductor({
    ripple: ripples.ripple,
    flashEdge: room.flashEdge,
    note: notes.emit,
    newSong,
  });
  const soundLines = buildSoundLines(scene, palette, conductor);
  const lamps = buildLamps(scene, palette, conductor);
  const view = createCamera(conductor);
  const troupes: Partial<Record<Role, ReturnType<typeof buildTroupe>>> = {};

  // One lighting is shared by the troupes, so a change to its values reaches the dancers of both
  // roles.
  const lighting = createLighting();
  lighting.ambientLight.value.fromArray(AMBIENT);
  for (const [i, { colour }] of LIGHTS.entries()) lighting.lightColor.value[i]!.fromArray(colour);

  return {
    scene,
    view,
    palette,
    conductor,
    // Casting a role again replaces its troupe; the old one is disposed of first, or its bodies
    // would stay in the scene beside the new ones.
    cast(role: Role, performer: Performer): void {
      troupes[role]?.dispose();
      troupes[role] = buildTroupe(
        scene,
        lighting,
        performer.model,
        conductor.cast(role, repertoireOf(role, performer)),
      );
    },
    // The conductor goes first, because the rest follows its mood and what it hears. The palette
    // is tinted before anything copies colours from it, and the view moves before lights and
    // dancers are worked out for its camera.
    advance(source: ListeningSource | null, frame: Frame, lampsShown: number): void {
      const { step } = frame;
      const seconds = frame.now / 1000;
      const { mood, ear } = conductor;
      const { camera } = view;
      conductor.advance(source, frame);
      tint(palette, game, mood.tone, mood.keyShift);
      view.update(step, seconds);
      for (let i = 0; i < LIGHTS.length; i++) {
        // The material wants directions as the camera sees them, so they are computed again from
        // the constants whenever the camera may have moved.
        lighting.lightDir.value[i]!.fromArray(LIGHTS[i]!.from).transformDirection(camera.matrixWorldInverse);
      }
      // The star's answer is dropped: the room's edge lights belong to the ring's platforms.
      troupes.star?.pose(camera, step);
      // Until a ring is cast, 0 stands for no held platform, and the edge lights sink to their
      // bare level.
      room.update(step, mood.energy, ear.pulse, troupes.ring?.pose(camera, step) ?? 0);
      fireflies.drift(seconds);
      notes.rise(step);
      soundLines.update(step);
      ripples.update(step);
      lamps.update(step, seconds, lampsShown);
    },
    // The troupes go first and take their bodies and shadows out of the scene, so that `release`
    // meets only what is left.
    dispose(): void {
      for (const troupe of Object.values(troupes)) troupe.dispose();
      release(scene);
    },
  };
}

export type Show = ReturnType<typeof createShow>;
