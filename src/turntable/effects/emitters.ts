/** The life of emitters and their quads, a step of a 60th of a second at a time. */
import type { Triple } from "../../formats/models/model-data.ts";
import { add, addScaled, clamp, scaled, times, type Vector } from "../vectors.ts";
import { createRandom, type Random, TWO_PI } from "./births.ts";
import type { EmitterDefinition, QuadDefinition } from "./effect-file.ts";
import {
  fcompose,
  flerp,
  NO_TURN,
  type Placement,
  qeuler,
  qmul,
  qnormal,
  type Turn,
  UNPLACED,
  ZERO,
} from "./placement.ts";

const DT = 1 / 60;
export const MAX_EMITS = 4096;
const MAX_PARTS = 8192;
const MAX_SPAWN = 64;
/** No sound effect comes near these: they end an emitter that is its own child, and those that only keep busy. */
const MAX_DEPTH = 16;
const MAX_BIRTHS = 2048;
const MAX_STEPPED = 1024;
const TINY = 1e-5;

const LOOPS = 0x01;
const NO_SPIN = 0x02;
const RANDOM_TURN_X = 0x08;
const LEAVES_BEHIND = 0x40;
const TURNED = 0x80;
const MIRRORED_X = 0x100000;
const QUAD_MIRRORED = 0x20;
const QUAD_ANY_ANGLE = 0x40;

/** What all effects of one model share: the row of random numbers, and the counts that the limits are held to. */
export type Simulation = {
  random: Random;
  emitter: number;
  quad: number;
  /** Of this step: the children made and the emitters stepped. */
  births: number;
  stepped: number;
};

export const createSimulation = (): Simulation => ({
  random: createRandom(),
  emitter: 0,
  quad: 0,
  births: 0,
  stepped: 0,
});

type Body = {
  life: number;
  remaining: number;
  p: Vector;
  v: Vector;
  weight: number;
  /** Its parent's placement at its birth, where it keeps that one instead of following. */
  frame: Placement | null;
};

export type Particle = Body & {
  def: QuadDefinition;
  hx: number;
  hy: number;
  aoff: number;
  flip: boolean;
  angle: number;
  spin: number;
};

/** The live children of one definition, newest first. */
type Kids =
  | { kind: "emitter"; def: EmitterDefinition; live: Emitter[] }
  | { kind: "quad"; def: QuadDefinition; live: Particle[] };

export type Emitter = Body & {
  def: EmitterDefinition;
  depth: number;
  loops: boolean;
  /** Until a looping root first wraps; from then on its curves hold their last values. */
  young: boolean;
  burst: boolean;
  stopped: boolean;
  window: number;
  age: number;
  /** The fraction of a child carried from step to step. */
  acc: number;
  emitted: number;
  qrand: Turn;
  sign: Vector;
  qrot: Turn;
  spin: Vector;
  force: Vector;
  /** The last colour of its own curve; `tint` has its parent's folded in. */
  ownTint: Vector;
  tint: Vector;
  alpha: number;
  world: Placement;
  prev: Placement;
  kids: Kids[];
};

const AT_REST: Body = { life: 0, remaining: 0, p: ZERO, v: ZERO, weight: 0, frame: null };

export const isLooping = (def: EmitterDefinition): boolean => (def.flags & LOOPS) !== 0;

export function makeEmit(sim: Simulation, def: EmitterDefinition, birth = AT_REST, depth = 0): Emitter {
  const { random } = sim;
  const eachAxis = (flagOfX: number, drawn: () => number, plain: number): Triple => {
    const of = (axis: number) => (def.flags & (flagOfX << axis) ? drawn() : plain);
    return [of(0), of(1), of(2)];
  };
  const window = def.window(random());
  const qrand = qeuler(eachAxis(RANDOM_TURN_X, () => TWO_PI * random(), 0));
  const sign = eachAxis(MIRRORED_X, () => (random() < 0.5 ? -1 : 1), 1);
  const spin = def.spin(random);
  const life = Math.abs(def.life) < TINY ? (def.life < 0 ? -TINY : TINY) : def.life;
  const loops = depth === 0 && isLooping(def);
  const kids = def.children().flatMap((child): Kids[] => {
    if (child.kind === "quad") return [{ kind: "quad", def: child, live: [] }];
    return depth < MAX_DEPTH ? [{ kind: "emitter", def: child, live: [] }] : [];
  });
  sim.emitter++;
  return {
    def,
    depth,
    loops,
    life,
    remaining: loops ? def.delay + window : life,
    p: birth.p,
    v: birth.v,
    weight: birth.weight,
    frame: birth.frame,
    young: true,
    burst: false,
    stopped: false,
    window,
    age: 0,
    acc: 0,
    emitted: 0,
    qrand,
    sign,
    qrot: NO_TURN,
    spin,
    force: ZERO,
    ownTint: ZERO,
    tint: ZERO,
    alpha: 1,
    world: UNPLACED,
    prev: UNPLACED,
    kids,
  };
}

function makePart(sim: Simulation, def: QuadDefinition, { life, p, v, weight, frame }: Body): Particle {
  const { random } = sim;
  const size = random();
  const aoff = def.flags & QUAD_ANY_ANGLE ? TWO_PI * random() : 0;
  const flip = (def.flags & QUAD_MIRRORED) !== 0 && random() < 0.5;
  const spin = def.spin(random());
  const [hx, hy] = [def.halfWidth(size), def.halfHeight(size)];
  sim.quad++;
  return { def, life, remaining: life, p, v, weight, frame, hx, hy, aoff, flip, spin, angle: def.startAngle };
}

/** Takes an emitter and all below it out of the counts. */
export function freeEmit(sim: Simulation, emitter: Emitter): void {
  sim.emitter--;
  for (const list of emitter.kids) {
    if (list.kind === "quad") sim.quad -= list.live.length;
    else for (const child of list.live) freeEmit(sim, child);
  }
}

/** Whether the child still lives. */
function move(child: Body, { force, def }: Emitter): boolean {
  child.remaining -= DT;
  if (child.remaining <= 0) return false;
  if (Math.abs(child.weight) > TINY) {
    child.v = scaled(addScaled(child.v, force, child.weight * DT), 1 - def.drag * DT * 60);
  }
  child.p = addScaled(child.p, child.v, DT);
  return true;
}

function ageRoot(root: Emitter): boolean {
  root.remaining -= DT;
  if (root.remaining > 0) return true;
  if (!root.loops) return false;
  root.remaining += root.window;
  root.age -= root.window;
  root.emitted = 0;
  root.young = false;
  return true;
}

function count(emitter: Emitter, t: number, random: Random): number {
  const { def, age, window, emitted } = emitter;
  if (emitter.stopped || (!emitted && age < def.delay)) return 0;
  if (!emitter.loops && age > def.delay + window) {
    emitter.stopped = true;
    return 0;
  }
  const rate = def.rate(random()) * def.rateCurve(t);
  if (window < TINY) {
    if (emitter.burst) return 0;
    emitter.burst = true;
    return clamp(Math.trunc(rate), 0, MAX_SPAWN);
  }
  emitter.acc += rate * DT;
  const due = Math.trunc(emitter.acc);
  emitter.acc -= due;
  return clamp(due === 0 && !emitted ? 1 : due, 0, MAX_SPAWN);
}

/** The births of one step are spread over it: record 0 is the newest. */
function birthRecord(emitter: Emitter, i: number, n: number, random: Random): Body {
  const { def } = emitter;
  const phase = def.phaseStep * (emitter.emitted + n - i);
  const { point, direction } = def.startPoint(phase, random);
  const v = def.startVelocity(phase, random, direction);
  const lived = i * (DT / n);
  const life = def.childLife(random()) - lived;
  const weight = def.childWeight(random());
  const frame = def.flags & LEAVES_BEHIND ? flerp(emitter.prev, emitter.world, 1 - i / n) : null;
  return { life, remaining: life, p: addScaled(point, v, lived), v, weight, frame };
}

function spawn(sim: Simulation, emitter: Emitter, n: number): void {
  sim.births += n;
  if (sim.births > MAX_BIRTHS) return;
  const births = Array.from({ length: n }, (_, i) => birthRecord(emitter, i, n, sim.random));
  emitter.emitted += n;
  for (const list of emitter.kids) {
    const most = list.kind === "quad" ? MAX_PARTS : MAX_EMITS;
    for (let i = Math.min(n, emitter.def.pool - list.live.length) - 1; i >= 0 && sim[list.kind] < most; i--) {
      if (list.kind === "quad") list.live.unshift(makePart(sim, list.def, births[i]!));
      else list.live.unshift(makeEmit(sim, list.def, births[i], emitter.depth + 1));
    }
  }
}

function updateKids(sim: Simulation, emitter: Emitter): void {
  for (const list of emitter.kids) {
    if (list.kind === "emitter") {
      list.live = list.live.filter((child) => emitUpdate(sim, child, child.frame ?? emitter.world, emitter));
      continue;
    }
    const before = list.live.length;
    list.live = list.live.filter((quad) => move(quad, emitter));
    for (const quad of list.live) quad.angle += quad.spin * DT;
    sim.quad -= before - list.live.length;
  }
}

/** One step of an emitter that stands `under` a placement. One whose life ends is freed, and gives false. */
export function emitUpdate(sim: Simulation, emitter: Emitter, under: Placement, parent?: Emitter): boolean {
  if (++sim.stepped > MAX_STEPPED) return true;
  if (!(parent ? move(emitter, parent) : ageRoot(emitter))) {
    freeEmit(sim, emitter);
    return false;
  }
  const { def, sign } = emitter;
  const t = emitter.young ? 1 - emitter.remaining / emitter.life : 1;

  const colour = def.tint?.(t);
  if (colour) emitter.ownTint = scaled(colour, 1 / 256);
  const inherited = parent?.tint ?? ZERO;
  emitter.tint = addScaled(add(emitter.ownTint, inherited), times(emitter.ownTint, inherited), -1);
  emitter.alpha = def.alpha(t) * (parent?.alpha ?? 1);

  if (def.flags & TURNED) emitter.qrot = qeuler(def.rotation(t));
  else if (!(def.flags & NO_SPIN)) {
    emitter.qrot = qnormal(qmul(emitter.qrot, qeuler(scaled(times(emitter.spin, def.spinCurve(t)), DT))));
  }
  emitter.force = def.force(t);

  const [x, y, z, w] = emitter.qrot;
  const world = fcompose(under, {
    t: add(emitter.p, def.translation(t)),
    q: qmul(emitter.qrand, [x * sign[0], y * sign[1], z * sign[2], w]),
    s: def.scale(t),
  });
  emitter.prev = emitter.age === 0 && !emitter.emitted ? world : emitter.world;
  emitter.world = world;

  const n = count(emitter, t, sim.random);
  if (n > 0) spawn(sim, emitter, n);
  updateKids(sim, emitter);
  emitter.age += DT;
  return true;
}
