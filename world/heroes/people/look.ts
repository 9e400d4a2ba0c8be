/** What a person looks like. */
import { dice } from "../../bytes.ts";
import { type Colour, colour, type Ramp, ramp } from "../paint.ts";
import type { Limbs } from "./measures.ts";

export type Face = {
  iris: Ramp;
  /** The lashes' and the mouth's line. */
  line: Colour;
  white: Colour;
  brows?: Colour;
  lips?: Colour;
  shadow?: Colour;
  /** The left iris on the texture: its centre across and down, its radius across and down. */
  eye?: readonly [number, number, number, number];
  /** How far down the texture the mouth is. */
  mouth?: number;
  /** Brows that slope to the nose. */
  stern?: boolean;
};

export type Look = {
  /** From the ground to the top of the neck, in the games' units. */
  size: number;
  build: "child" | "slender" | "sturdy";
  limbs?: Limbs;
  skin: Ramp;
  face: Face;
  hair: { style: "swept" | "mop" | "bob" | "long" | "ponytail" | "bun" | "cropped"; colour: Ramp };
  hat?: { style: "bucket" | "flat" | "beret" | "band"; colour: Ramp; band: Ramp };
  /** Lengths are shares of the arm or the leg. */
  shirt: { colour: Ramp; stripe?: Ramp; sleeves: number };
  jacket?: { colour: Ramp; trim: Ramp; sleeves: number; long?: boolean };
  scarf?: Ramp;
  belt: Ramp;
  trousers: { colour: Ramp; length: number };
  /** Not under a long coat. */
  skirt?: { colour: Ramp; hem: Ramp };
  socks?: { colour: Ramp; length: number };
  boots: { colour: Ramp; trim: Ramp; sole: Ramp; length: number };
  gloves?: Ramp;
  bag?: { colour: Ramp; strap: Ramp };
  /** A gauntlet on the left arm, with a texture of its own. */
  machine?: { metal: Ramp; glow: Ramp };
};

const SKINS = ["f3cba5", "e8b388", "c98f62", "a36c45", "7a4c30"];
const HAIRS = ["2b2426", "4d3222", "8a5a32", "d2a94e", "a8432a", "b9bcc6", "35507f", "7d4a8c"];
const EYES = ["3f6fb0", "3f8a5c", "7a4e2a", "6d5aa8", "55606e"];
const BRIGHT = ["c8433a", "e08a2e", "e2c044", "4c9a58", "2f9aa0", "3f6fc4", "8356b8", "d8669a", "e8e4da"];
const MUTED = ["2a2d3a", "3b4660", "54402f", "3d4a3a", "5c2f3a", "6a6f7a"];

/** Somebody else for every number, the same at every run. Lay what matters over it. */
export function anyLook(seed: number): Look {
  const roll = dice(Math.imul(seed + 1, 0x9e3779b1));
  const pick = <Choice>(choices: readonly Choice[]): Choice => choices[roll(choices.length)]!;
  const build = pick(["child", "slender", "slender", "sturdy", "sturdy"] as const);
  const [main, accent, plain, leather] = [BRIGHT, BRIGHT, MUTED, MUTED].map((from) => ramp(pick(from))) as [
    Ramp,
    Ramp,
    Ramp,
    Ramp,
  ];
  const hair = ramp(pick(HAIRS));
  const skirted = build !== "sturdy" && !roll(2);
  return {
    size: build === "child" ? 10 + roll(3) / 2 : 13 + roll(5) / 2,
    build,
    skin: ramp(pick(SKINS)),
    face: {
      iris: ramp(pick(EYES)),
      line: colour("2a1c1e"),
      white: colour("ffffff"),
      brows: hair[0],
      stern: !roll(3),
    },
    hair: {
      style: pick(skirted ? ["bob", "long", "ponytail", "bun"] : ["swept", "mop", "cropped", "ponytail"]),
      colour: hair,
    },
    hat:
      roll(5) < 2
        ? { style: pick(["bucket", "flat", "beret", "band"]), colour: main, band: plain }
        : undefined,
    shirt: { colour: accent, stripe: roll(2) ? plain : undefined, sleeves: pick([0.35, 0.35, 1]) },
    jacket: roll(3)
      ? { colour: main, trim: ramp("e8e4da"), sleeves: pick([0, 0.7, 1]), long: !skirted && !roll(3) }
      : undefined,
    scarf: roll(4) ? undefined : accent,
    belt: leather,
    trousers: { colour: plain, length: skirted ? 0.25 : pick([0.45, 1, 1]) },
    skirt: skirted ? { colour: plain, hem: main } : undefined,
    socks: skirted ? { colour: ramp("e8e4da"), length: 0.4 } : undefined,
    boots: { colour: leather, trim: main, sole: ramp("d8d2c4"), length: pick([0.1, 0.2, 0.36]) },
    gloves: roll(4) ? undefined : leather,
    bag: roll(3) ? undefined : { colour: ramp("b09a5a"), strap: leather },
  };
}
