/** A person's textures: one sheet for all they wear, their face, their gauntlet. */
import type { ImageSpec } from "../../models/scene.ts";
import {
  atlas,
  blend,
  type Colour,
  compressedImage,
  type PaintedImage,
  type Painter,
  plainImage,
  type Ramp,
  shade,
} from "../paint.ts";
import { smooth } from "../surfaces.ts";
import type { Face, Look } from "./look.ts";

/** The skirt and the socks lie where the launcher looks for the companion's. */
export const PATCHES = {
  torso: [0, 0, 64, 104],
  jacket: [64, 0, 96, 104],
  skirt: [160, 0, 96, 104],
  sleeve: [0, 104, 32, 72],
  shirtSleeve: [32, 104, 32, 72],
  trousers: [64, 104, 48, 72],
  boot: [112, 104, 48, 72],
  shoe: [160, 104, 48, 56],
  sole: [160, 160, 48, 16],
  scarf: [208, 104, 24, 72],
  collar: [232, 104, 24, 72],
  hair: [0, 176, 64, 80],
  hat: [64, 176, 48, 56],
  band: [64, 232, 48, 24],
  bag: [112, 176, 48, 64],
  strap: [112, 240, 48, 16],
  skin: [160, 176, 32, 80],
  glove: [192, 176, 32, 80],
  sock: [232, 188, 24, 36],
} as const;

const near = (value: number, to: number, by: number) => Math.abs(value - to) < by;
/** How far round from the front, 0 to 0.5. */
const fromFront = (u: number) => 0.5 - Math.abs(u - 0.5);
/**
 * A whole `count` gives the same value at u 0 and u 1, so the folds meet where the cloth closes.
 */
const folds = (u: number, v: number, count: number) =>
  Math.sin(u * count * 2 * Math.PI + Math.sin(v * 5) * 1.2);

/** Brighter at the top, with soft folds and a seam down each side. */
const cloth =
  (stuff: Ramp): Painter =>
  (u, v) =>
    shade(stuff, near(fromFront(u), 0.25, 0.012) ? -0.8 : 0.75 - v + folds(u, v, 5) * 0.3 * v);

/**
 * From the top: plain cloth, a dark seam 0.03 high, then the hem. With `from` at 0.88 the seam
 * starts at 0.85.
 */
const hemmed =
  (stuff: Ramp, hem: Ramp, from: number): Painter =>
  (u, v) =>
    v > from ? shade(hem, 0.4) : v > from - 0.03 ? shade(stuff, -1) : cloth(stuff)(u, v);

function torso({ shirt, belt, trousers }: Look): Painter {
  return (u, v) => {
    if (v > 0.8) return shade(trousers.colour, 0.5);
    if (v > 0.72) return shade(belt, fromFront(u) < 0.05 ? 1 : -0.4);
    // Zero along a line that lies at v 0.36 in front, climbs to 0.26 at a fifth of the way round,
    // and runs level across the back. The second, thinner stripe lies 0.09 below it.
    const chevron = v - 0.36 + Math.min(fromFront(u), 0.2) * 0.5;
    if (shirt.stripe && (near(chevron, 0, 0.035) || near(chevron, 0.09, 0.014)))
      return shade(shirt.stripe, 0.5);
    return cloth(shirt.colour)(u, v);
  };
}

function jacket({ colour, trim, long }: NonNullable<Look["jacket"]>): Painter {
  return (u, v) => {
    // The front is at both edges of the patch, so this trims both sides of the opening. Only a
    // short jacket gets a hem here; a long one goes on into the skirt's patch.
    if (fromFront(u) < 0.028 || (!long && v > 0.93)) return shade(trim, 0.6 - v * 0.6);
    // A diamond outline on the middle of the back, reaching about 0.055 to each side and 0.14 up
    // and down.
    const diamond = Math.abs(u - 0.5) * 4 + Math.abs(v - 0.42) * 1.6;
    if (near(diamond, 0.22, 0.05)) return shade(trim, 0.4);
    const pocket = near(fromFront(u), 0.115, 0.05) && near(v, 0.72, 0.018);
    return pocket || near(v, 0.22, 0.01) ? shade(colour, -1) : cloth(colour)(u, v * 0.8);
  };
}

function skirt({ skirt, jacket, trousers }: Look): Painter {
  // A skirt of its own wins; its twelve pleats deepen from nothing at the waist. Otherwise the
  // patch shows the trousers, or the tail of the jacket where there is one.
  if (skirt)
    return (u, v) =>
      near(v, 0.86, 0.06)
        ? shade(skirt.hem, 0.3)
        : shade(skirt.colour, 0.4 - v * 0.4 + Math.sin(u * 24 * Math.PI) * v);
  if (!jacket) return cloth(trousers.colour);
  return (u, v) =>
    fromFront(u) < 0.028 || v > 0.94 || near(v, 0.88, 0.012)
      ? shade(jacket.trim, 0.2)
      : shade(jacket.colour, near(u, 0.5, 0.008) ? -1 : 0.1 - v * 0.4 + folds(u, v, 7) * 0.7 * v);
}

export function bodyImage(look: Look): PaintedImage {
  const { skin, hair, shirt, trousers, boots, bag, hat } = look;
  // Clothes that a look lacks fall back on the shirt's colours, so that every patch still has
  // something to paint.
  const outer = look.jacket ?? { colour: shirt.colour, trim: shirt.colour, sleeves: 0 };
  const luggage = bag ?? { colour: shirt.colour, strap: look.belt };
  return atlas(
    PATCHES,
    {
      torso: torso(look),
      jacket: jacket(outer),
      skirt: skirt(look),
      sleeve: hemmed(outer.colour, outer.trim, 0.88),
      shirtSleeve: hemmed(shirt.colour, shirt.stripe ?? shirt.colour, 0.86),
      trousers: hemmed(trousers.colour, trousers.colour, 0.92),
      // The laces are stripes within 0.07 of the front, below the trimmed top.
      boot: (u, v) => {
        const laced = fromFront(u) < 0.07 && Math.sin(v * 34) > 0.3;
        return v < 0.18 || laced ? shade(boots.trim, 0.3) : cloth(boots.colour)(u, v * 0.7);
      },
      shoe: (u, v) =>
        near(v, 0.6, 0.05) ? shade(boots.trim, 0.3) : shade(boots.colour, 0.9 - fromFront(u) * 4),
      sole: () => shade(boots.sole),
      scarf: (u, v) => shade(look.scarf ?? shirt.colour, folds(u, v, 2) * 0.7),
      collar: (_, v) => shade(v < 0.25 ? outer.trim : outer.colour, 0.6 - v),
      // Seven strands round the head, with a soft gleam across them that is brightest at v 0.38.
      hair: (u, v) =>
        shade(
          hair.colour,
          Math.sin(u * 14 * Math.PI) * 0.35 + 1.3 * Math.exp(-(((v - 0.38) / 0.16) ** 2)) - 0.45,
        ),
      hat: (u, v) => shade(hat?.colour ?? shirt.colour, near((u * 6) % 1, 0.5, 0.06) ? -0.7 : 0.9 - v),
      band: () => shade(hat?.band ?? shirt.colour, 0.3),
      // Two straps run down to v 0.62, over a flap that ends in a dark line at 0.42.
      bag: (u, v) => {
        if (near(Math.abs(u - 0.5), 0.07, 0.018) && v < 0.62) return shade(luggage.strap);
        return near(v, 0.42, 0.02)
          ? shade(luggage.colour, -1)
          : shade(luggage.colour, v < 0.42 ? 0.8 : 0.3 - v);
      },
      strap: () => shade(luggage.strap),
      skin: (_, v) => shade(skin, 0.2 - v * 0.3),
      glove: (_, v) => shade(look.gloves ?? skin, 0.4 - v * 0.6),
      sock: (u) => shade(look.socks?.colour ?? trousers.colour, Math.sin(u * 12 * Math.PI) * 0.4),
    },
    shade(shirt.colour),
  );
}

/**
 * The iris's centre across and down, then its half width and half height, in shares of the image.
 * The centre is given for the left half and mirrored for the right.
 */
export const eyeOf = (face: Face) => face.eye ?? ([0.272, 0.48, 0.068, 0.105] as const);

/**
 * In texels. `covered` scales with it, so an edge stays about 1.25 texels soft at another size.
 */
const FACE = 128;
const EYE = { wide: 0.118, high: 0.1 };
/** How much of a texel lies inside an edge that is this far away. */
const covered = (inside: number) => smooth(inside * FACE * 0.8 + 0.5);
/**
 * Positive inside, 0 on the edge and negative outside; at the centre it is the smaller radius. It
 * is a true distance only along the shorter axis, which is enough for soft edges.
 */
const inOval = (x: number, y: number, wide: number, high: number) =>
  (1 - Math.hypot(x / wide, y / high)) * Math.min(wide, high);

/** `x` runs from the iris's centre to the temple, `y` down. */
function eyeball(face: Face, x: number, y: number, light: number): Colour {
  const [, , wide, high] = eyeOf(face);
  // However large an iris the face asks for, it is drawn no larger than these limits.
  const [across, down] = [Math.min(wide, 0.068) * 0.97, Math.min(high, 0.112) * 0.97];
  const pupil = covered(inOval(x, y + 0.008, across * 0.5, down * 0.52));
  const rim = 1 - covered(inOval(x, y, across, down) - 0.01);
  const iris = blend(shade(face.iris, (y / down) * 1.5), face.iris[0], Math.max(pupil, rim));
  // `x` is mirrored between the eyes but `light` isn't, so the glint falls on the same side in
  // both.
  const glint = covered(inOval(light + across * 0.35, y + down * 0.36, 0.019, 0.022));
  return blend(blend(face.white, iris, covered(inOval(x, y, across, down))), face.white, glint);
}

export function faceImage({ face, skin }: Look, { shut = false } = {}): PaintedImage {
  const [centre, level, irisWide] = eyeOf(face);
  const wide = Math.min(EYE.wide, irisWide + 0.05);
  const mouth = face.mouth ?? level + 0.29;
  let painted = shade(skin);
  // Later calls paint over earlier ones, so their order is the order of the layers. A colour that
  // the face lacks is skipped.
  const put = (paint: Colour | undefined, inside: number) => {
    if (paint && covered(inside)) painted = blend(painted, paint, covered(inside));
  };
  return plainImage(FACE, FACE, (u, v) => {
    const off = Math.abs(u - 0.5);
    const [x, y] = [off - (0.5 - centre), v - level];
    // Starts each texel afresh, since `painted` is shared with `put`. The skin darkens from 0.2 to
    // -0.4 in an oval below the eye.
    painted = shade(skin, 0.2 - 0.6 * smooth(inOval(x - 0.04, y - 0.17, 0.13, 0.06) * 18));

    const across = (x - 0.012) / wide;
    // 1 in the middle of the eye and 0 at its corners; without the limit, texels beyond them would
    // give NaN.
    const arch = Math.sqrt(Math.max(0, 1 - Math.abs(across) ** 2.6));
    // As `y` runs down, an open lid rises to -0.09 in the middle, while a shut one sags to 0.065.
    // A stern lid is lower toward the nose.
    const lid = shut
      ? 0.03 + 0.035 * arch
      : 0.015 - EYE.high * arch * (face.stern ? 0.86 + across * 0.2 : 1.05);
    const ends = (1 - Math.abs(across)) * wide;
    put(face.shadow, inOval(x - 0.035, y + 0.07, 0.075, 0.062));
    // The least of the distances to the upper lid, the lower lid and the corners, so it is
    // positive only inside all three.
    const inEye = Math.min(y - lid, 0.015 + 0.088 * arch - y, ends);
    if (!shut && covered(inEye)) put(eyeball(face, x, y, u < 0.5 ? -x : x), inEye);
    put(face.line, Math.min(0.011 + 0.006 * across - Math.abs(y - lid), ends + 0.004));

    // A stern brow drops by 0.048 at the nose and rises by 0.008 at the temple.
    const brow = -0.175 + 0.03 * across ** 2 - (face.stern ? 0.028 * across - 0.02 : 0);
    put(face.brows ?? face.line, Math.min(0.012 - 0.004 * across - Math.abs(y - brow), ends));
    put(face.lips, inOval(off, v - mouth - 0.004, 0.062, 0.024));
    // The corners of the mouth, 0.078 from the middle, lie 0.024 higher than it, or 0.01 on a
    // stern face.
    const smile = mouth + 0.006 - off ** 2 * (face.stern ? 1.6 : 4);
    put(
      face.lips ? blend(face.lips, face.line, 0.25) : blend(face.line, skin[0], 0.3),
      Math.min(0.007 - Math.abs(v - smile), 0.078 - off),
    );
    return painted;
  });
}

export const machineImage = ({ metal, glow }: NonNullable<Look["machine"]>): ImageSpec =>
  compressedImage(64, 64, (u, v) => {
    // A glowing band all round, crossed at the front by an upright bar from v 0.19 to 0.81.
    if (near(v, 0.5, 0.0625) || (near(fromFront(u), 0, 0.0625) && near(v, 0.5, 0.3125)))
      return shade(glow, 0.7);
    return shade(metal, near(Math.abs(v - 0.5), 0.36, 0.03) ? -1 : 0.9 - fromFront(u) * 2.6);
  });
