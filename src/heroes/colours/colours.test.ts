/*
 * Draws small pictures from flat rectangles and sends them through the sorting and repainting of
 * heroes' textures. Some tests stop at `classify` and read the region at chosen texels; others go
 * on through `prepare`, `paintsFor` and `recolor` and compare the painted colours. The heroes and
 * their regions are the catalogue's own, so a change to its sample colours can change these
 * results.
 */
import { expect, test } from "vitest";
import { canvas, type Stroke } from "../../../world/heroes/canvas.ts";
import type { Picture } from "../../formats/textures/gx-texture.ts";
import { hero } from "../catalogue/catalogue.ts";
import type { HeroColors } from "../catalogue/hero-record.ts";
import { classify } from "./classify.ts";
import { hex, lab, type Rgb, rgbFromLab, rgbOf } from "./lab.ts";
import { prepare } from "./prepare.ts";
import { effectiveColors, paintsFor, recolor } from "./recolor.ts";
import type { Size } from "./texels.ts";

const WES = {
  coat: "0d4f78",
  trim: "9c2c00",
  suit: "313131",
  skin: "c8935d",
  eyes: "ce8a18",
  kept: "e7dfd6",
};
const MAY = { skin: "efcb9c", eyes: "4a5573", lips: "c6554a" };

/**
 * Places are x and y in the picture's own texels, even when `disc` gives another size. An
 * unpainted texel's mask value matches no region, hence "none".
 */
function regionsAt(id: string, picture: Picture, places: number[][], disc?: Size): string[] {
  const { mask } = classify(hero(id)!, picture, disc);
  return places.map(([x, y]) => hero(id)!.regions[mask[y! * picture.width + x!]!]?.id ?? "none");
}

/** The repainted picture's texels as "#rrggbb". */
function repainted(id: string, picture: Picture, colors: HeroColors) {
  const { refs, textures } = prepare(hero(id)!, [picture]);
  const out = recolor(picture.rgba, textures[0]!, paintsFor(hero(id)!, refs, colors));
  // A texel is eight hex digits; the first six leave out its alpha.
  const at = (x: number, y: number) =>
    `#${Buffer.from(out)
      .toString("hex")
      .substr((y * picture.width + x) * 8, 6)}`;
  return { out, at, refs, sorted: textures[0]! };
}

const lightnessOf = (colour: string) => lab(rgbOf(colour))[0];

test("Lab has the textbook's values, and a colour comes back from it as it was", () => {
  expect(lab([255, 0, 0]).map(Math.round)).toEqual([53, 80, 67]);
  expect(lab([0, 0, 255]).map(Math.round)).toEqual([32, 79, -108]);
  for (let step = 0; step < 4096; step++) {
    // Sixteen levels a channel, spread over 0 to 255 by the factor 17: step 0x1af gives 0x11,
    // 0xaa, 0xff.
    const colour: Rgb = [(step >> 8) * 17, ((step >> 4) & 15) * 17, (step & 15) * 17];
    expect(hex(rgbFromLab(lab(colour)))).toBe(hex(colour));
  }
});

test("what is transparent, kept as drawn or small on the disc is in no region", () => {
  // An alpha of 7 still counts as transparent.
  const picture = canvas(128, WES.coat, [0, 0, 8, 8, `${WES.coat}07`], [20, 0, 8, 8, WES.kept]);
  const places = [
    [2, 2],
    [22, 2],
    [64, 64],
  ];
  expect(regionsAt("wes", picture, places)).toEqual(["none", "none", "coat"]);
  // 32 by 32 is the largest size that is left unsorted, and the disc's size decides, not the
  // picture's 128.
  expect(regionsAt("wes", picture, places, { width: 32, height: 32 })).toEqual(["none", "none", "none"]);
  // With no opaque texel there is no share of skin to work out, and the answer must still be
  // false.
  expect(classify(hero("wes")!, canvas(64, `${WES.skin}00`)).face).toBe(false);
});

test.each([
  [64, 3],
  [1024, 87],
])(
  "on %i texels a side an island of %i stays, and a smaller one joins what most surrounds it",
  (side, size) => {
    // Later strokes cover earlier ones. The last strip lies on the top row of the suit's band: at
    // two texels long it has two coat neighbours above, but four of the suit below and at its
    // ends, so it joins the suit. The strip in the kept colour shows that small unpainted islands
    // are filled too.
    const picture = canvas(
      side,
      WES.coat,
      [5, 5, size, 1, WES.trim],
      [5, 10, size - 1, 1, WES.trim],
      [5, 20, size - 1, 1, WES.kept],
      [0, 30, side, 10, WES.suit],
      [5, 30, size - 1, 1, WES.trim],
    );
    const places = [
      [5, 5],
      [5, 10],
      [5, 20],
      [5, 30],
    ];
    expect(regionsAt("wes", picture, places)).toEqual(["trim", "coat", "coat", "suit"]);
  },
);

test("eyes are the irises alone: not a brow, a lash or a shut eye in their colour, but their shaded part", () => {
  const brow: Stroke = [20, 10, 10, 2, WES.eyes];
  const iris: Stroke = [29, 64, 9, 11, WES.eyes];
  const shaded: Stroke = [32, 66, 3, 3, WES.skin];
  const lash: Stroke = [42, 68, 3, 1, WES.eyes];
  const shut: Stroke = [86, 69, 17, 2, WES.eyes];
  // The shaded patch must come after the iris, which would otherwise cover it.
  const face = canvas(128, WES.skin, brow, iris, shaded, lash, shut);
  const places = [brow, iris, shaded, lash, shut].map(([x, y]) => [x, y]);
  expect(regionsAt("wes", face, places)).toEqual(["skin", "eyes", "eyes", "skin", "skin"]);
  expect(classify(hero("wes")!, face).face).toBe(true);

  // May's lashes stay as drawn. On so small a face no skin is in the middle of an eye.
  const small = canvas(
    64,
    MAY.skin,
    [10, 5, 5, 2, MAY.eyes],
    [28, 51, 8, 2, MAY.lips],
    [5, 58, 4, 2, MAY.lips],
  );
  const [lashes, lips, stray, middle] = regionsAt("may", small, [
    [10, 5],
    [30, 51],
    [5, 58],
    [17, 32],
  ]);
  expect([lashes, lips, stray]).toEqual(["none", "lips", "skin"]);
  expect(middle).not.toBe("skin");
});

test("a texture mostly in the greys of Michael's shirt is his Snag Machine, whose glow stays", () => {
  // The machine may have up to half as many texels of other regions as of the shirt's grey. 20
  // jacket rows are 1280 texels against 2808 grey ones, under the limit of 1404; 22 rows are 1408
  // against 2680, over the limit of 1340.
  const texture = (jacketRows: number) =>
    canvas(64, "45413f", [0, 0, 64, jacketRows, "d69914"], [30, 60, 4, 2, "63aaad"]);
  const places = [
    [0, 0],
    [0, 50],
    [30, 60],
  ];
  expect(regionsAt("michael", texture(20), places)).toEqual(["machine", "machine", "none"]);
  expect(regionsAt("michael", texture(22), places).slice(0, 2)).toEqual(["jacket", "dark"]);
});

test("Rui's skirt and socks and the motorcycle's parts go by their places", () => {
  const rui = canvas(64, "cedbe0", [56, 44, 8, 20, "202020"]);
  // On 64 texels, (50, 10) is about 0.78 across and 0.16 down, inside the skirt's panel. (60, 50)
  // is in the socks' rectangle, and (60, 62), just as dark, is below it.
  const [panel, outside, socks, below] = regionsAt("rui", rui, [
    [50, 10],
    [10, 10],
    [60, 50],
    [60, 62],
  ]);
  expect([panel, socks]).toEqual(["skirt", "socks"]);
  expect([outside === "skirt", below === "socks"]).toEqual([false, false]);

  // At 100 texels a side, places read as hundredths of the atlas; the disc size passed below is
  // what makes it count as the atlas. The red and blue patches lie within the tires' rectangle to
  // show that colour goes first.
  const atlas = canvas(100, "505050", [60, 90, 2, 2, "c02020"], [70, 90, 2, 2, "3030c0"]);
  const places = [
    [60, 90],
    [70, 90],
    [80, 90],
    [50, 3],
    [20, 70],
    [20, 48],
    [95, 50],
    [30, 90],
    [50, 50],
  ];
  expect(regionsAt("bike", atlas, places, { width: 256, height: 256 }).join(" ")).toBe(
    "body decals tires exhaust lamps seat grilles engine metal",
  );
  // Any size but 256 by 256 is sorted as a reflection, and a vehicle's texture is sorted even when
  // it is this small.
  const blue = canvas(32, "4060a0");
  expect(regionsAt("bike", blue, [[0, 0]])).toEqual(["blueReflection"]);
  expect(regionsAt("bike", blue, [[0, 0]], { width: 32, height: 16 })).toEqual(["chrome"]);
});

test("a region takes its colour with the disc's shading, and all else stays", () => {
  const picture = canvas(
    64,
    WES.coat,
    [0, 0, 64, 8, "0a3f5f"],
    [0, 8, 64, 8, "10537e80"],
    [21, 40, 6, 1, `${WES.coat}c0`],
    [0, 50, 64, 14, WES.trim],
    [30, 30, 4, 4, `${WES.coat}00`],
  );
  const { at, out, refs } = repainted("wes", picture, { coat: "#20A040", hair: "#ffffff" });
  // The list runs in the order of the regions, with a gap for one that has no texels here. Hair is
  // such a gap, so its chosen white paints nothing.
  expect(refs.map((ref) => ref?.color).slice(0, 5)).toEqual([
    `#${WES.coat}`,
    undefined,
    `#${WES.trim}`,
    undefined,
    undefined,
  ]);
  // A texel in the region's typical colour becomes exactly the chosen one, while a transparent
  // texel keeps even its hidden colour.
  expect([at(5, 25), at(5, 60), at(31, 31)]).toEqual(["#20a040", `#${WES.trim}`, `#${WES.coat}`]);
  expect(lightnessOf(at(5, 2))).toBeLessThan(lightnessOf("#20a040") - 5);
  expect(lightnessOf(at(5, 12))).toBeGreaterThan(lightnessOf("#20a040"));
  const alphas = (rgba: Uint8Array) => rgba.filter((_, byte) => byte % 4 === 3);
  expect(alphas(out)).toEqual(alphas(picture.rgba));
  // Malformed colours are ignored, so the picture comes back byte for byte.
  expect(repainted("wes", picture, { coat: "green", trim: "#12345" }).out).toEqual(picture.rgba);
});

test("the row where two regions' colours are mixed changes with either", () => {
  const picture = canvas(64, "a41e23", [0, 50, 64, 14, "ada25a"], [0, 49, 64, 1, "a63f31"]);
  const { at, sorted } = repainted("brendan", picture, { bag: "#0000ff" });
  // `mix` holds the second region's share in 255ths. The row's green, 63, is about a quarter of
  // the way from 30 to 162, and the measured share comes out near 0.2.
  const share = sorted.mix[49 * 64 + 5]! / 255;
  expect(share).toBeCloseTo(0.2, 1);
  const [red, , blue] = rgbOf(at(5, 49));
  expect(0xa6 - red).toBeGreaterThan(15);
  // The new bag colour has no red, so at a share of 0.2 the row can lose at most about 33 of its
  // 166.
  expect(0xa6 - red).toBeLessThanOrEqual(0xa6 * share);
  expect(blue - 0x31).toBeGreaterThan(15);
  expect([at(5, 48), at(5, 50)]).toEqual(["#a41e23", "#0000ff"]);
});

test("highlights turn white in a colourful region, and keep the colour in a grey one", () => {
  const brightest = (typical: string) => {
    const refs = [{ color: typical, lightness: 60 }];
    const one = (value: number) => Uint8Array.of(value);
    // A single texel sorted by hand: region 0, no second region, and the greatest lightness a byte
    // holds. The picture's texel is black, so the brightness of the result comes from this record.
    const sorted = { mask: one(0), second: one(255), mix: one(0), lightness: one(255), face: false };
    return [
      ...recolor(Uint8Array.of(0, 0, 0, 255), sorted, paintsFor(hero("wes")!, refs, { coat: "#401010" })),
    ];
  };
  expect(brightest("#4090d0")).toEqual([255, 255, 255, 255]);
  const [red, green] = brightest("#909090");
  expect(red).toBeGreaterThan(Math.max(0x40, green! * 3));
});

test("lips darken with the skin and keep their hue, until they have a colour of their own", () => {
  const face = canvas(128, MAY.skin, [56, 101, 16, 5, MAY.lips]);
  const skin = "#6b4226";
  const { at, refs } = repainted("may", face, { skin });
  const [lightness, redness] = lab(rgbOf(at(64, 103)));
  expect(lightness).toBeLessThan(lightnessOf(`#${MAY.lips}`) - 20);
  expect(redness).toBeGreaterThan(25);
  // The lips' colour is derived from the chosen skin, and with nothing chosen nothing is derived.
  expect(Object.keys(effectiveColors(hero("may")!, refs, { skin }))).toEqual(["skin", "lips"]);
  expect(effectiveColors(hero("may")!, refs, {})).toEqual({});
  expect(repainted("may", face, { skin, lips: "#2040c0" }).at(64, 103)).toBe("#2040c0");
});
