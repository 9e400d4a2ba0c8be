/** What floats in the hall: fireflies, and the notes that rise on a beat. */
import * as THREE from "three";
import { changing } from "../../../turntable/page/model-meshes.ts";
import { TURN } from "../../dance/motion.ts";
import { ADDED, glowing, painted } from "./light.ts";
import type { Palette } from "./palette.ts";

const MAX_FIREFLIES = 70;
const MAX_NOTES = 18;
const { randFloat: between } = THREE.MathUtils;

/**
 * All the flies are one Points object, and drift moves them by rewriting its positions. The glow
 * is copied from the palette at each drift, so a change of colour there shows at the next one.
 */
export function buildFireflies(scene: THREE.Scene, palette: Palette) {
  const places = changing(new Float32Array(MAX_FIREFLIES * 3), 3);
  const flies = Array.from({ length: MAX_FIREFLIES }, (_, i) => {
    const [angle, radius] = [between(0, TURN), between(1, 9)];
    // A ring around z = -1, between 1 and 9 from its middle, at heights from 0.3 to 4.3.
    places.setXYZ(i, Math.sin(angle) * radius, between(0.3, 4.3), Math.cos(angle) * radius - 1);
    return { phase: between(0, TURN), speed: between(0.2, 0.7), wobble: between(0.3, 1.3) };
  });
  const material = new THREE.PointsMaterial({ ...ADDED, size: 0.09, opacity: 0.8 });
  scene.add(glowing(new THREE.Points(new THREE.BufferGeometry().setAttribute("position", places), material)));

  return {
    drift(seconds: number): void {
      material.color.copy(palette.glow);
      for (let i = 0; i < MAX_FIREFLIES; i++) {
        const { phase, speed, wobble } = flies[i]!;
        // With speed 0.5 and wobble 1 a fly climbs 0.002 a call. Past 4.5 it starts again at 0.2.
        const y = places.getY(i) + speed * 0.004 * wobble;
        places.setXY(i, places.getX(i) + Math.sin(seconds * speed + phase) * 0.0025, y > 4.5 ? 0.2 : y);
      }
      // Without this three.js wouldn't send the changed positions to the graphics card.
      places.needsUpdate = true;
    },
  };
}

const glyphTexture = (glyph: string, colour: string): THREE.Texture =>
  painted(64, 64, (pen) => {
    pen.font = "bold 52px serif";
    pen.textAlign = "center";
    pen.textBaseline = "middle";
    pen.fillStyle = pen.shadowColor = colour;
    pen.shadowBlur = 8;
    pen.fillText(glyph, 32, 34);
  });

export function buildNotes(scene: THREE.Scene) {
  const glyphs = [glyphTexture("♪", "#ffd84a"), glyphTexture("♫", "#ffe98a")];
  const notes = Array.from({ length: MAX_NOTES }, (_, i) => {
    // The two textures are shared, but each note needs its own material because it fades by
    // itself.
    const sprite = new THREE.Sprite(new THREE.SpriteMaterial({ map: glyphs[i % 2], depthWrite: false }));
    sprite.scale.setScalar(0.55);
    sprite.visible = false;
    scene.add(sprite);
    return { sprite, life: 0, vx: 0, vy: 0 };
  });
  let next = 0;

  return {
    emit(x: number, y: number, z: number): void {
      // The notes are used in turn, so the nineteenth takes back the first, even in mid-air.
      const note = notes[next++ % MAX_NOTES]!;
      note.sprite.position.set(x + between(-0.3, 0.3), y, z + between(-0.3, 0.3));
      // The sprite isn't shown here; the next rise does that once it sees life left.
      note.life = 1;
      note.vx = between(-0.3, 0.3);
      note.vy = between(1.1, 1.8);
    },
    rise(step: number): void {
      for (const note of notes) {
        if (note.life <= 0) continue;
        const { sprite } = note;
        sprite.position.x += note.vx * step;
        sprite.position.y += note.vy * step;
        // Life runs out after about 1.8 units of step. Opacity stays full until half of it is
        // gone, then falls to 0.
        note.life -= step * 0.55;
        sprite.material.opacity = Math.min(1, note.life * 2);
        sprite.visible = note.life > 0;
      }
    },
  };
}
