/** The sound made visible: its waveform as ribbons that circle the hall and rise as they age, its spectrum as a starburst. */
import * as THREE from "three";
import { changing } from "../../../turntable/page/model-meshes.ts";
import type { Conductor } from "../../dance/conductor.ts";
import { RING } from "../../dance/hall.ts";
import { TURN, toward } from "../../dance/motion.ts";
import { ADDED, glowing } from "./light.ts";
import type { Palette } from "./palette.ts";

/**
 * The points of one ribbon, spread evenly over the circle.
 */
const WAVE_POINTS = 72;
/** The samples that a point is the mean of: single ones would make the ribbon a scribble. */
const WAVE_SPAN = 48;
/**
 * With a new ribbon every third frame, a ribbon lasts 9 * 3 = 27 frames before it is used again.
 */
const TRAILS = 9;
const SAMPLE_EVERY = 3;
const BURST_RAYS = 72;
/**
 * The rays begin just outside the dais, whose foot has a radius of 1.7, and lie above the floor's
 * rings.
 */
const BURST = { from: 1.75, y: 0.04 };

const points = (count: number) => changing(new Float32Array(count * 3), 3);

export function buildSoundLines(
  scene: THREE.Scene,
  palette: Palette,
  heard: Pick<Conductor, "ear" | "mood" | "sounding">,
) {
  // These two are taken once, so they have to be changed in place to be seen here. `sounding` is
  // read from `heard` on each update instead, since a copied boolean would never change.
  const { ear, mood } = heard;
  const thread = (vertexColors = false) =>
    new THREE.LineBasicMaterial({ ...ADDED, fog: false, vertexColors });
  function add<Line extends THREE.Line>(line: Line): Line {
    // The points are rewritten all the time, but three.js would go on culling by the bounds it
    // first computed, and lines could vanish while in sight.
    line.frustumCulled = false;
    scene.add(glowing(line));
    return line;
  }

  // A ribbon keeps its points for life; its age only spreads, turns and lifts it. The newest comes first.
  const ribbons = Array.from({ length: TRAILS }, () => {
    // A line and its twin share one shape, so writing the points once moves both; their materials
    // differ, for colour and opacity.
    const places = points(WAVE_POINTS);
    const shape = new THREE.BufferGeometry().setAttribute("position", places);
    return {
      places,
      line: add(new THREE.LineLoop(shape, thread())),
      twin: add(new THREE.LineLoop(shape, thread())),
    };
  });
  // A ray takes two entries in a row: its inner end, then its outer.
  const [rayEnds, rayColours] = [points(BURST_RAYS * 2), points(BURST_RAYS * 2)];
  const rays = new THREE.BufferGeometry().setAttribute("position", rayEnds).setAttribute("color", rayColours);
  const burst = add(new THREE.LineSegments(rays, thread(true)));
  const colour = new THREE.Color();
  let frames = 0;
  /** How much sound there is. */
  let level = 0;
  let spin = 0;

  /** From -1 to 1. It goes round, so that a ribbon's ends meet. */
  function waveAt(part: number): number {
    const { wave } = ear;
    // The samples after this point are averaged, starting again at the beginning when they run
    // out. A mean of 128 is rest and gives 0; 192 gives 0.5.
    const from = Math.floor(part * wave.length);
    let sum = 0;
    for (let i = 0; i < WAVE_SPAN; i++) sum += wave[(from + i) % wave.length]!;
    return sum / WAVE_SPAN / 128 - 1;
  }

  function sampleWave(): void {
    // The oldest ribbon is overwritten and moved to the front, so nothing new is allocated and a
    // ribbon's index is its age.
    const newest = ribbons.pop()!;
    ribbons.unshift(newest);
    const wild = level * (0.45 + 1.25 * mood.energy);
    for (let i = 0; i < WAVE_POINTS; i++) {
      const angle = (i / WAVE_POINTS) * TURN + spin;
      const s = waveAt(i / WAVE_POINTS);
      // A build-up draws the circle in by up to a fifth. In silence `wild` is 0, which leaves an
      // even circle.
      const radius = (RING + 2.6) * (1 - 0.2 * mood.buildup) + s * (1.1 + 0.8 * ear.pulse) * wild;
      newest.places.setXYZ(
        i,
        Math.sin(angle) * radius,
        0.5 + Math.abs(s) * 1.4 * wild,
        Math.cos(angle) * radius,
      );
    }
    // Without this three.js would not send the new points to the graphics card.
    newest.places.needsUpdate = true;
  }

  function ageRibbons(): void {
    const strength =
      level * (0.85 + 0.15 * ear.pulse) * (0.55 + 0.9 * mood.energy) * (1 + 0.5 * mood.buildup);
    // The oldest, at age 8, is 1.36 times as wide, lifted by 2.56 and down to about 3% of the
    // strength, so its reuse as the newest hardly shows.
    for (let age = 0; age < TRAILS; age++) {
      const { line, twin } = ribbons[age]!;
      line.scale.set(1 + 0.045 * age, 1, 1 + 0.045 * age);
      line.rotation.y = -0.06 * age;
      line.position.y = 0.32 * age;
      line.material.opacity = Math.min(1, (1 - age / TRAILS) ** 1.6 * strength);
      line.material.color.setHSL(
        palette.hue - 0.012 * age,
        0.9,
        Math.min(0.88, palette.lightness + 0.1 - 0.015 * age),
      );
      twin.scale.copy(line.scale);
      twin.rotation.set(0.35, line.rotation.y - 0.6 * spin, 0);
      // The position is turned by the twin's own tilt, so the stack of twins rises along a leaning
      // axis. The rotation has to be set first.
      twin.position.copy(line.position).applyEuler(twin.rotation);
      twin.material.opacity = 0.7 * line.material.opacity;
      twin.material.color.copy(palette.warm);
    }
  }

  function shootRays(): void {
    // The spectrum is drawn twice, once per half circle: rays 0 and 36 show the same bin and point
    // in opposite directions.
    const half = BURST_RAYS / 2;
    for (let ray = 0; ray < BURST_RAYS; ray++) {
      const angle = (ray / BURST_RAYS) * TURN - 0.5 * spin;
      // Covers the bins from 2% to nearly 52% of the range. Ray 18 is halfway through its half and
      // reads at 27%: bin 276 of 1024.
      const bin = ear.bins[Math.floor((0.02 + ((ray % half) / half) * 0.5) * ear.bins.length)]!;
      // The root lifts quiet bins: 64 of 255 gives about 0.68 instead of 0.25, and from 140 on a
      // ray is at its full strength.
      const strength = Math.min(1, Math.sqrt(bin / 255) * 1.35) * level;
      // The 0.15 leaves a short stub where a bin is silent.
      const to = BURST.from + 0.15 + strength * (3.2 + 1.6 * ear.pulse) * (0.5 + 1.1 * mood.energy);
      rayEnds.setXYZ(ray * 2, Math.sin(angle) * BURST.from, BURST.y, Math.cos(angle) * BURST.from);
      rayEnds.setXYZ(ray * 2 + 1, Math.sin(angle) * to, BURST.y, Math.cos(angle) * to);
      const hue = palette.hue - 0.1 * Math.min(1, 1.2 * strength) - 0.06 * mood.energy;
      const { r, g, b } = colour.setHSL(hue, 0.95, Math.min(0.92, palette.lightness - 0.02 + 0.3 * strength));
      // The inner end gets half the colour, so a ray brightens outward.
      rayColours.setXYZ(ray * 2, r / 2, g / 2, b / 2).setXYZ(ray * 2 + 1, r, g, b);
    }
    rayEnds.needsUpdate = rayColours.needsUpdate = true;
    burst.material.opacity = (0.75 + 0.25 * ear.pulse) * (0.15 + 0.85 * level);
  }

  return {
    update(step: number): void {
      // The level moves step by step, so the lines fade in and out when the sound starts or stops.
      level = toward(level, heard.sounding ? 1 : 0, 0.08);
      spin += step * 0.25 * (1 + 2.2 * mood.buildup);
      if (++frames % SAMPLE_EVERY === 0) sampleWave();
      ageRibbons();
      shootRays();
    },
  };
}
