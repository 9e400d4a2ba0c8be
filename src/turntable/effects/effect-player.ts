/** Plays the effects on a model's joints: fire, gas, sparkles. */
import type { Particles } from "../../formats/models/model-data.ts";
import type { ReadMatrix } from "../matrices.ts";
import { type EmitterDefinition, readEffect } from "./effect-file.ts";
import {
  createSimulation,
  type Emitter,
  emitUpdate,
  freeEmit,
  isLooping,
  MAX_EMITS,
  makeEmit,
} from "./emitters.ts";
import { type Placement, placementOf, UNPLACED } from "./placement.ts";
import { type DrawnQuad, drawEmit, type Facing } from "./quads.ts";

/** What a motion's key does to the effects on a joint. */
export const START = 1;
export const STOP = 2;
export const HIDE = 4;
export const SHOW = 8;

export type EffectPlayer = {
  /** Puts each effect on its joint, from the joints' matrices of a pose. */
  place(world: readonly ReadMatrix[]): void;
  /** Runs steps of a 60th of a second. */
  step(steps: number): void;
  key(joint: number, what: number): void;
  /** Shows every effect again, for a new motion whose keys say what each does. */
  reset(): void;
  quads(facing: Facing): DrawnQuad[];
};

type EffectNode = {
  joint: number;
  def: EmitterDefinition;
  root: Emitter | null;
  frame: Placement;
  hidden: boolean;
  /** It has had its first step. */
  framed: boolean;
};

const runsForEver = ({ root }: EffectNode): boolean => root?.loops === true && !root.stopped;

export function createEffectPlayer(particles: Particles): EffectPlayer {
  const sim = createSimulation();
  const roots = new Map<number, EmitterDefinition | null>();
  const nodes = particles.nodes.slice(0, MAX_EMITS).flatMap(({ joint, file }): EffectNode[] => {
    if (!roots.has(file)) roots.set(file, readEffect(particles, file));
    const def = roots.get(file);
    return def ? [{ joint, def, root: null, frame: UNPLACED, hidden: false, framed: false }] : [];
  });

  function end(node: EffectNode): void {
    if (node.root) freeEmit(sim, node.root);
    node.root = null;
  }

  function start(node: EffectNode): void {
    end(node);
    node.root = makeEmit(sim, node.def);
    node.root.world = node.frame;
  }

  return {
    place(world) {
      for (const node of nodes) {
        const matrix = world[node.joint];
        if (matrix) node.frame = placementOf(matrix);
      }
    },
    step(steps) {
      for (let i = 0; i < steps; i++) {
        sim.births = 0;
        sim.stepped = 0;
        for (const node of nodes) {
          if (!node.framed && isLooping(node.def)) start(node);
          node.framed = true;
          if (node.root && !emitUpdate(sim, node.root, node.frame)) node.root = null;
        }
      }
    },
    key(joint, what) {
      for (const node of nodes) {
        if (node.joint !== joint) continue;
        if (what & HIDE) node.hidden = true;
        if (what & SHOW) node.hidden = false;
        if (what & STOP) {
          if (node.root && runsForEver(node)) node.root.stopped = true;
          else end(node);
        }
        if (what & START && !runsForEver(node)) start(node);
      }
    },
    reset() {
      for (const node of nodes) node.hidden = false;
    },
    quads(facing) {
      const drawn: DrawnQuad[] = [];
      for (const { root, hidden } of nodes) if (root && !hidden) drawEmit(root, facing, drawn);
      return drawn;
    },
  };
}
