/** The world's own people in the heroes' parts, dressed in the colours that the launcher sorts textures by. */
import { colour, ramp } from "./paint.ts";
import type { Look } from "./people/look.ts";

/**
 * One value shared by five looks. Wes and Michael bring slightly darker eye whites of their own.
 */
const WHITE = colour("ffffff");

/**
 * The largest size of the cast. His suit ramp dresses both shirt and trousers, and his trim ramp
 * goes on jacket, scarf, belt and boots, so a change to either shows in several places.
 */
function wes(): Look {
  // A ramp string holds hex colours separated by spaces, darkest first.
  const [suit, trim] = [ramp("1d202e 292839 363547"), ramp("843000 ad3800 ce5900")];
  // Also the sole of his boots, which therefore does not stand out from them as the soles of the
  // others do.
  const black = ramp("151515 2b2526 313131");
  return {
    size: 14.6,
    build: "sturdy",
    limbs: { legs: 1.04, arms: 1.03 },
    skin: ramp("bd865a cb9b6b d0a073"),
    face: {
      iris: ramp("682709 b57510 e79e08"),
      line: colour("4a1410"),
      white: colour("e7dfd6"),
      brows: colour("6b594a"),
      eye: [0.262, 0.545, 0.11, 0.085],
      stern: true,
    },
    hair: { style: "swept", colour: ramp("786d57 867965 91826d") },
    shirt: { colour: suit, sleeves: 1 },
    jacket: { colour: ramp("0a3f5f 0d4f78 10537e"), trim, sleeves: 1, long: true },
    scarf: trim,
    belt: trim,
    trousers: { colour: suit, length: 1 },
    boots: { colour: black, trim, sole: black, length: 0.36 },
    gloves: black,
    machine: { metal: ramp("6d657b 94869c d6cfde"), glow: ramp("29345a 473f76 6b558c") },
  };
}

/**
 * His face has brows but no lips or shadow, while May's and Leaf's have lips and shadow but no
 * brows: those parts of a look may be left out.
 */
function brendan(): Look {
  // White is a ramp as well, from the grey a2a0a2 up to ffffff, so that white cloth keeps its
  // shading.
  const [red, black, white] = [
    ramp("751418 9f1d21 a51e23"),
    ramp("212021 2e2d2e 383738"),
    ramp("a2a0a2 e4e2e2 ffffff"),
  ];
  return {
    size: 13.6,
    build: "sturdy",
    limbs: { legs: 0.97, arms: 1 },
    skin: ramp("dbaa75 f4c08c f7c38c"),
    face: {
      iris: ramp("42414a 75767b 97989f"),
      line: colour("42414a"),
      white: WHITE,
      brows: colour("736257"),
      eye: [0.273, 0.342, 0.045, 0.113],
    },
    hair: { style: "mop", colour: black },
    hat: { style: "bucket", colour: white, band: red },
    shirt: { colour: black, stripe: white, sleeves: 0.35 },
    jacket: { colour: red, trim: white, sleeves: 0.7 },
    belt: white,
    trousers: { colour: black, length: 0.46 },
    socks: { colour: white, length: 0.3 },
    boots: { colour: red, trim: black, sole: white, length: 0.16 },
    bag: { colour: ramp("7e713c a59652 b5a66b"), strap: ramp("7e713c 908346 9c8e52") },
  };
}

/**
 * Her jacket has sleeves of 0, so what covers her arms is the shirt's 0.35 and the gloves.
 */
function may(): Look {
  const [red, navy, white] = [
    ramp("811002 a42c21 ad3021"),
    ramp("292c5a 393960 4c497b"),
    ramp("bdc3ce dee3e7 ffffff"),
  ];
  // Kept apart from the look because three parts share it: the belt, the bag and its strap.
  const bag = ramp("9c7f2d ad9239 baa74f");
  return {
    size: 13.2,
    build: "slender",
    limbs: { legs: 1.05, arms: 0.9 },
    skin: ramp("d6aa84 efcb9c f1cba2"),
    face: {
      iris: ramp("31366a 4a5573 73a6bd"),
      line: colour("31366a"),
      white: WHITE,
      lips: colour("c66152"),
      shadow: colour("ef9a73"),
      eye: [0.273, 0.504, 0.055, 0.107],
      mouth: 0.8,
    },
    hair: { style: "ponytail", colour: ramp("755f4c 816d5a 8c7563") },
    shirt: { colour: red, stripe: white, sleeves: 0.35 },
    jacket: { colour: white, trim: navy, sleeves: 0 },
    scarf: red,
    belt: bag,
    trousers: { colour: ramp("2c2b2c 333233 403f40"), length: 0.7 },
    boots: { colour: navy, trim: white, sole: white, length: 0.14 },
    gloves: navy,
    bag: { colour: bag, strap: bag },
  };
}

/**
 * In the two functions above, `red` is a local ramp that hides this function. That does no harm,
 * since it is called at the module's top level, in CAST.
 */
function red(): Look {
  // The vest ramp colours the hat, the jacket and the jacket's trim, so the trim has no contrast
  // with the cloth.
  const [vest, black, white] = [
    ramp("782920 993a31 aa4639"),
    ramp("292831 393c42 3f3f42"),
    ramp("cec7ad f0ede4 ffffff"),
  ];
  return {
    size: 13.3,
    build: "sturdy",
    limbs: { legs: 0.99, arms: 1.05 },
    skin: ramp("daa46f f0bb85 f7c38c"),
    face: {
      iris: ramp("6b594a 7b716b 9c928c"),
      line: colour("3e3e49"),
      white: WHITE,
      brows: colour("52494a"),
      eye: [0.264, 0.4, 0.047, 0.098],
      stern: true,
    },
    hair: { style: "mop", colour: ramp("8c6139 906b45 ad794a") },
    hat: { style: "flat", colour: vest, band: black },
    shirt: { colour: ramp("101029 1b1a3c 1c1c41"), stripe: white, sleeves: 0.8 },
    jacket: { colour: vest, trim: vest, sleeves: 0 },
    scarf: white,
    belt: black,
    trousers: { colour: ramp("4a697b 5a7b8e 5a7d8e"), length: 1 },
    boots: { colour: black, trim: black, sole: white, length: 0.24 },
    bag: { colour: ramp("947d39 b5a252 c8b460"), strap: black },
  };
}

/**
 * Her colours come back in pairs: the top's on the socks, and the skirt's on the hat's band and
 * the boots' trim.
 */
function leaf(): Look {
  const [top, skirt, white] = [
    ramp("6293a6 6b9aad 78a8b7"),
    ramp("843831 9c4942 a95145"),
    ramp("d0cdb7 eeebde ffffff"),
  ];
  // The middle and light shades are equal, so this cloth has in effect two tones. It serves shirt,
  // belt, trousers, soles and the bag's strap.
  const details = ramp("1b1a3c 211c42 211c42");
  return {
    size: 12.8,
    build: "slender",
    limbs: { legs: 1.02, arms: 0.95 },
    skin: ramp("e0b087 f1cba2 f1cba2"),
    face: {
      iris: ramp("5a4942 685e54 9c938b"),
      line: colour("5a4942"),
      white: WHITE,
      lips: colour("d68673"),
      shadow: colour("eda772"),
      eye: [0.273, 0.523, 0.045, 0.098],
      mouth: 0.83,
    },
    hair: { style: "bob", colour: ramp("86613c 8e6944 997144") },
    hat: { style: "beret", colour: white, band: skirt },
    shirt: { colour: details, stripe: white, sleeves: 0.35 },
    jacket: { colour: top, trim: white, sleeves: 1 },
    belt: details,
    trousers: { colour: details, length: 0.25 },
    skirt: { colour: skirt, hem: white },
    socks: { colour: top, length: 0.44 },
    boots: { colour: white, trim: skirt, sole: details, length: 0.18 },
    bag: { colour: ramp("948344 b29c4a c6b05a"), strap: details },
  };
}

/**
 * The smallest size, and the one child of the cast. His is also the one look here without `eye`
 * measures, so add them only if his eyes should differ from what the face does without them.
 */
function michael(): Look {
  // The hair ramp is also the shirt's stripe and the jacket's trim, so recolouring his hair
  // recolours those.
  const [hair, dark] = [ramp("7b2a1d 95412c a63729"), ramp("13151a 342e2a 45413f")];
  return {
    size: 10.27,
    build: "child",
    limbs: { legs: 0.93, arms: 0.96 },
    skin: ramp("d6996b eeb686 eeb686"),
    face: {
      iris: ramp("16382a 407458 54916c"),
      line: colour("16382a"),
      white: colour("fefefe"),
      brows: colour("ad7a57"),
    },
    hair: { style: "mop", colour: hair },
    shirt: { colour: dark, stripe: hair, sleeves: 0.35 },
    jacket: { colour: ramp("bc8612 d69914 e6a519"), trim: hair, sleeves: 1 },
    belt: dark,
    trousers: { colour: ramp("12203a 1e2f54 253a64"), length: 1 },
    boots: {
      colour: ramp("9b6c0f bc8612 d69914"),
      trim: dark,
      sole: ramp("9c9992 c3c0b7 fefefe"),
      length: 0.22,
    },
    gloves: dark,
  };
}

/**
 * The one look here without `limbs`, which shows that the field may be left out.
 */
function rui(): Look {
  // Pink is her accent: headband, stripe, jacket trim, belt, skirt hem and boot trim take the same
  // ramp.
  const [pink, top] = [ramp("bc8bab d4aec7 ebd0e0"), ramp("321057 481777 63258d")];
  return {
    size: 12.6,
    build: "slender",
    skin: ramp("d4a579 e9ba8c edc99b"),
    face: {
      iris: ramp("303f75 3b6394 89c5e8"),
      line: colour("151824"),
      white: WHITE,
      brows: colour("ba582c"),
      lips: colour("dc8d79"),
      eye: [0.25, 0.46, 0.1, 0.16],
    },
    hair: { style: "long", colour: ramp("ab5122 c5682a df7e31") },
    hat: { style: "band", colour: pink, band: pink },
    shirt: { colour: top, stripe: pink, sleeves: 0.35 },
    jacket: { colour: ramp("23516b 38647b 527e94"), trim: pink, sleeves: 0.7 },
    belt: pink,
    trousers: { colour: top, length: 0.25 },
    skirt: { colour: ramp("96adb8 cedbe0 e5edef"), hem: pink },
    socks: { colour: ramp("24242e 30303c 3c3c4a"), length: 0.6 },
    boots: { colour: ramp("ad2875 cf368e e34ca0"), trim: pink, sole: top, length: 0.3 },
  };
}

/**
 * Made once so that the two Michaels differ in nothing but the machine. The later one is a shallow
 * copy whose face, hair and clothes are the same objects, so changing one of those in place would
 * change both.
 */
const boy = michael();

/**
 * The looks are made when the module loads and shared by whoever imports them, so spread one into
 * a new object to vary it. `satisfies` checks each look and still keeps the exact names, which
 * lets the type checker refuse a name that is not in the cast.
 */
export const CAST = {
  wes: wes(),
  brendan: brendan(),
  may: may(),
  red: red(),
  leaf: leaf(),
  michael: boy,
  /** With the Snag Machine. */
  michaelLater: {
    ...boy,
    machine: { metal: ramp("342e2a 45413f 5b585a"), glow: ramp("4a6d6b 63aaad 80c4c6") },
  },
  rui: rui(),
} satisfies Record<string, Look>;
