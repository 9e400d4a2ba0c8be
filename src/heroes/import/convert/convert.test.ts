/*
 * These tests mostly build a small .glb in memory, convert it, and read the written pkx back
 * through parseModel, parseClip or watch, so that the bytes themselves are judged. The longest
 * sets the result against three's own loader, triangle by triangle and frame by frame. The others
 * go through refusals, damaged bytes, size, stance, winding, clips, pictures and materials. Only
 * sampler and quantize are called directly, with numbers that can be worked out by hand.
 */
import { encode } from "jpeg-js";
import { AnimationMixer, SkinnedMesh, Vector3 } from "three";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { expect, test } from "vitest";
import { standsDamage } from "../../../../world/damage.ts";
import { characterGlb } from "../../../../world/heroes/own/character.ts";
import { glbFile, type Small, smallGlb, TRIANGLE } from "../../../../world/heroes/own/small-glb.ts";
import { stickPersonGlb } from "../../../../world/heroes/own/stick-person.ts";
import { watch } from "../../../../world/heroes/watching.ts";
import { parseClip, parseModel } from "../../../formats/models/hsd-model.ts";
import { png } from "../../../formats/textures/png.ts";
import { createRig } from "../../../turntable/model-rig.ts";
import { FIRST_JOINT } from "../character.ts";
import { sampler } from "../gltf/channels.ts";
import { checkStands, convert } from "./convert.ts";
import { quantize } from "./envelopes.ts";

const converted = (small: Small) => convert(smallGlb(small));

test("a character keeps the shape that three's own loader gives it, in every animation", async () => {
  const glb = await characterGlb({ textured: false });
  // A Uint8Array's slice copies it into a buffer of its own that starts at byte 0. The buffer of a
  // view into a larger one would hand the loader its neighbours' bytes too.
  const { scene, animations } = await new GLTFLoader().parseAsync(glb.slice().buffer, "");
  const theirs = scene
    .getObjectsByProperty("type", "SkinnedMesh")
    .filter((mesh) => mesh instanceof SkinnedMesh);
  const theirCorners = () => {
    // Nothing is rendered here, so the world matrices must be renewed by hand after the mixer
    // moves the joints. Skinning reads them from the bones and would otherwise show the pose
    // before.
    scene.updateMatrixWorld(true);
    // The index is spelled out, so that every three entries are one triangle, and the metres are
    // multiplied by convert's ten units. The order is the same in each pose, which lets a corner
    // be known by its number later.
    return theirs.flatMap((mesh) =>
      Array.from<number, Vector3>(mesh.geometry.index.array, (vertex) =>
        mesh.localToWorld(mesh.getVertexPosition(vertex, new Vector3())).multiplyScalar(10),
      ),
    );
  };
  const { pkx, info } = convert(glb);
  checkStands({ pkx, info });
  const model = parseModel(pkx);
  // The rig writes its corners into whatever geometry it is given; a plain object with a position
  // array is enough, and no renderer is needed.
  const rig = createRig(model, (shape) => ({
    shape,
    geometry: {
      attributes: { position: { array: new Float32Array(shape.position.length), needsUpdate: false } },
    },
  }));
  const ourCorners = (values?: Float32Array) => {
    rig.pose(values);
    return rig.meshes.flatMap(({ shape, geometry }) =>
      Array.from(shape.index, (vertex) =>
        new Vector3().fromArray(geometry.attributes.position.array, vertex * 3),
      ),
    );
  };

  // The triangles are sorted anew, so each is known by where it lies at rest; its corners must keep their turn.
  const [theirRest, ourRest] = [theirCorners(), ourCorners()];
  // Steps round within one triangle: corner 7 turned by 2 is 7 - 1 + 0 = 6. It can't mirror a
  // triangle, so a flipped one finds no partner.
  const turned = (corner: number, by: number) => corner - (corner % 3) + ((corner + by) % 3);
  const near = new Map<number, number[]>();
  // Bands are a hundredth of a unit high, far more than the 0.0003 or so by which partners may
  // differ.
  const band = (corner: Vector3) => Math.round(corner.y * 100);
  for (const [i, corner] of theirRest.entries()) {
    // Each corner is also filed one band up and down, since rounding may part two that nearly
    // touch: 1.2349 falls in band 123 and 1.2351 in band 124.
    for (const at of [-1, 0, 1].map((by) => band(corner) + by))
      near
        .set(at, near.get(at) ?? [])
        .get(at)!
        .push(i);
  }
  // Answers, for each of our corners, the number of theirs at the same place. The next two corners
  // must fit as well, or a vertex shared by several triangles would be matched to the wrong one.
  const partners = ourRest.map((corner, ours) =>
    near
      .get(band(corner))
      ?.find((other) =>
        [0, 1, 2].every(
          (by) => ourRest[turned(ours, by)]!.distanceToSquared(theirRest[turned(other, by)]!) < 1e-7,
        ),
      ),
  );
  // The search goes only from ours to theirs, so it is the count that tells of a triangle lost on
  // the way.
  expect(ourRest.length).toBe(theirRest.length);
  expect(partners).not.toContain(undefined);

  // The order matters too: below, the loader's animation and our clip are paired by their number
  // alone.
  expect(info.clips.map(({ name }) => name)).toEqual(["Idle", "Walking", "Running", "Wave", "Dance"]);
  for (const [index, animation] of animations.entries()) {
    const mixer = new AnimationMixer(scene);
    mixer.clipAction(animation).play();
    const { frames, values } = parseClip(pkx, index);
    // The first frame, those a quarter and half of the way, and the last: of 91 frames, these are
    // 0, 22, 45 and 90.
    for (const frame of [0, frames >> 2, frames >> 1, frames - 1]) {
      mixer.setTime(frame / 30);
      const posed = theirCorners();
      // A frame has nine numbers for each joint, so with 30 joints frame 2 would begin at 540.
      const apart = ourCorners(values.subarray(frame * model.joints.length * 9)).map((ours, i) =>
        ours.distanceTo(posed[partners[i]!]!),
      );
      // Weights are off by a twentieth at most, of joints that part by two units at most.
      expect(apart.reduce((most, one) => Math.max(most, one))).toBeLessThan(0.1);
    }
    // Stopping puts back what the animation had changed. The next mixer works on the same scene,
    // and would otherwise start from this one's last pose wherever it moves nothing itself.
    mixer.stopAllAction();
  }
});

/**
 * The usual triangle, with fields of its accessor overwritten by those given.
 */
const positions = (more: object): Small => ({ data: [["VEC3", TRIANGLE[1], more]] });
const SKINNED = { nodes: [{ mesh: 0, skin: 0 }, {}], skins: [{ joints: [1] }] };
/**
 * The input and output are accessor numbers, so they hold only beside data in TURNING's order:
 * positions, times, rotations.
 */
const TURN = {
  channels: [{ sampler: 0, target: { node: 1, path: "rotation" } }],
  samplers: [{ input: 1, output: 2 }],
};
/**
 * The quaternion (0, sin t, 0, cos t) is a turn by 2t about the upright axis. The joint thus turns
 * two radians a second and passes half a turn before its last key.
 */
const TURNING: Small = {
  data: [
    TRIANGLE,
    ["SCALAR", [0, 1, 2, 3]],
    ["VEC4", [0, 1, 2, 3].flatMap((t) => [0, Math.sin(t), 0, Math.cos(t)])],
  ],
  json: { ...SKINNED, animations: [TURN] },
};

/** Few frames, but a tree of a thousand nodes for each of its animations. */
const CROWDED = {
  nodes: [{ mesh: 0 }, ...Array(1000).fill({})],
  skins: [{ joints: Array.from({ length: 1000 }, (_, i) => i + 1) }],
  animations: Array(200).fill(TURN),
};

// Each row is a whole file or the parts of one, with a piece of the sentence expected, as toThrow
// looks for a string anywhere in the message. An accessor without a bufferView stands for zeros in
// glTF, so a tiny file can claim a huge count and has to be refused by that count.
test.each<[Small | Uint8Array, string]>([
  [smallGlb().subarray(0, 19), "That isn't a .glb file (a binary glTF model)."],
  [Uint8Array.from(smallGlb()).with(4, 1), "That .glb isn't glTF 2.0."],
  [glbFile(null), "That .glb has no model in it."],
  [
    { json: { extensionsRequired: ["A", "KHR_materials_unlit", "B"] } },
    "That model needs A, B, which this can't read. Export it again without compression.",
  ],
  [{ json: { extensionsRequired: ["EXT_texture_webp"] } }, "Export it again with PNG or JPEG pictures."],
  [
    { json: { extensionsRequired: ["KHR_texture_basisu", "A"] } },
    "Export it again without compression and with PNG or JPEG pictures.",
  ],
  [{ json: { buffers: [{ uri: "a.bin" }] } }, "keeps its data in other files"],
  [{ json: { meshes: [] } }, "That model has no meshes."],
  [{ primitive: { mode: 1 } }, "That model has no triangles to draw."],
  [{ primitive: { extensions: { KHR_draco_mesh_compression: {} } } }, "compressed (Draco)"],
  [{ primitive: { attributes: {} } }, "(an accessor is missing)"],
  [positions({ sparse: {} }), "sparse accessors"],
  [positions({ componentType: 1 }), "(an accessor's type)"],
  [positions({ count: 6 }), "(its data ends early)"],
  [positions({ count: -3 }), "(an accessor's count)"],
  [
    positions({ count: 3e12, bufferView: undefined }),
    "has 1,000,000,000,000 triangles, more than the 150,000 this",
  ],
  [
    {
      data: [TRIANGLE, ["VEC3", [], { count: 3e9, bufferView: undefined }]],
      primitive: { attributes: { POSITION: 0, NORMAL: 1 } },
    },
    "(an accessor's count)",
  ],
  [
    { data: [TRIANGLE, ["SCALAR", [0, 1, 3]]], primitive: { indices: 1 } },
    "(a triangle's vertex is missing)",
  ],
  [{ json: { ...SKINNED, scenes: [{ nodes: [0] }] } }, "(a joint isn't in its scene)"],
  [{ json: { ...SKINNED, nodes: [{ mesh: 0 }, { translation: [1e300, 0, 0] }] } }, "(a joint lies nowhere)"],
  [{ ...TURNING, json: CROWDED }, "has more animation than this can take"],
  [{ json: SKINNED }, "This model doesn't stand on two feet"],
])("refuses a file and says why (%#)", (file, sentence) => {
  // Both calls are inside, as either may refuse. The last row gets through convert, as TURNING
  // with the same joint does below, and is stopped by checkStands.
  expect(() => checkStands(convert(file instanceof Uint8Array ? file : smallGlb(file)))).toThrow(sentence);
});

test("a damaged file is converted or refused in a sentence", async () => {
  // With a skin, an animation and a picture in the file, damage can strike each of their readers.
  const bytes = smallGlb({ ...TURNING, image: png(2, 2, new Uint8Array(16).fill(200)) });
  // Only messages with one of these openings pass; the runtime's own, such as a TypeError's, don't
  // begin so.
  await standsDamage({ bytes, read: convert, runs: 1500 }, /^That (model|\.glb|isn't) /);
});

// A height of 1.7 is taken for metres and multiplied by ten, while the other two are outside the
// range and become 16. An undefined third entry takes the default: with no complaint about height,
// the missing skeleton is the first warning.
test.each([
  [1.7, 17, undefined],
  [170, 16, "The model is 170 units tall"],
  [0.25, 16, "The model is 0.250 units tall"],
])("a model %d tall becomes %d", (tall, height, warning = "The model has no skeleton") => {
  const { info } = converted({ data: [["VEC3", [0, 0, 0, 1, 0, 0, 0, tall, 0]]] });
  expect(info.height).toBeCloseTo(height);
  expect(info.warnings[0]).toContain(warning);
});

test("a model of VRM 0, whose people face away, is turned", () => {
  const { position } = parseModel(converted({ json: { extensions: { VRM: {} } } }).pkx).shapes[0]!;
  // Half a turn about the upright axis changes the sign of x and leaves y alone, hence a least
  // value of -10 beside an unchanged height of 17.
  expect([Math.min(...position), Math.max(...position)]).toEqual([-10, 17]);
});

test.each([
  ["tumbling", 0, {}],
  ["reaching", 5, {}],
  ["tumbling", 0, { inCentimetres: true }],
] as const)("a person saved %s stands upright (%#)", async (saved, reach, options) => {
  const { pkx, info } = convert(await stickPersonGlb({ saved, armsDown: true, ...options }));
  const person = watch(pkx).at(-1);
  // The info names only the file's joints, while the model has others before them, so FIRST_JOINT
  // is added to get the model's number.
  const place = (name: string) => person.place(FIRST_JOINT + info.jointNames.indexOf(name));
  // With 0 digits the hand may be off by half a unit; the head, with 1, by a twentieth.
  expect(place("handL")[2]).toBeCloseTo(reach, 0);
  expect(place("head")[1]).toBeCloseTo(15.3, 1);
});

// In glTF a skinned mesh ignores the transform of its own node, so both files must give the very
// same bytes.
test("a skinned mesh stands by its joints, however its own node is turned", async () => {
  const [plain, stray] = await Promise.all([{}, { strayMesh: true }].map(stickPersonGlb));
  expect(Buffer.compare(convert(stray!).pkx, convert(plain!).pkx)).toBe(0);
});

test.each([
  {},
  { turned: true },
  { shortLegs: true },
  { shortLegs: true, turned: true },
  { sideways: true, skirt: true },
])("a person like %j faces forward, and can be turned round", async (options) => {
  const glb = await stickPersonGlb(options);
  // Somebody who faces along z has the left hand at positive x. Turning round changes only that
  // sign and keeps the height.
  const hand = (turned: boolean) => {
    const { pkx, info } = convert(glb, { turned });
    return watch(pkx)
      .at(-1)
      .place(FIRST_JOINT + info.jointNames.indexOf("handL"));
  };
  expect(hand(false)).toEqual([7, 14.2, 0].map((part) => expect.closeTo(part)));
  expect(hand(true)).toEqual([-7, 14.2, 0].map((part) => expect.closeTo(part)));
});

// In a strip every second triangle runs the other way: corners 1, 2, 3 here would face back unless
// two were swapped. A mirroring scale reverses all of them.
test("strips, fans and mirrored meshes face the way their normals do", () => {
  const strip: Small = { data: [["VEC3", [0, 0, 0, 1, 0, 0, 0, 1, 0, 1, 1, 0]]], primitive: { mode: 5 } };
  const fan: Small = { data: [["VEC3", [0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0]]], primitive: { mode: 6 } };
  for (const small of [strip, fan, { ...fan, json: { nodes: [{ mesh: 0, scale: [-1, 1, 1] }] } }]) {
    const { index, position, normal } = parseModel(converted(small).pkx).shapes[0]!;
    const corner = (i: number) => new Vector3().fromArray(position, index[i]! * 3);
    const facing = (i: number) =>
      corner(i + 1)
        .sub(corner(i))
        .cross(corner(i + 2).sub(corner(i))).z;
    // Two triangles make six indices. A side of 1 becomes 10 units, so the cross product of two
    // edges is 100, positive where the triangle faces along its normal.
    expect([index.length, facing(0), facing(3), normal[2]]).toEqual([6, 100, 100, 1]);
  }
});

test("a mesh holds 20,000 triangles at most", () => {
  // These 60,003 corners draw the same triangle 20,001 times. Repeats are kept, so one is left
  // over for a second mesh.
  const data: Small["data"] = [TRIANGLE, ["SCALAR", Array.from({ length: 60_003 }, (_, i) => i % 3)]];
  const { shapes } = parseModel(converted({ data, primitive: { indices: 1 } }).pkx);
  expect(shapes.map(({ index }) => index.length / 3)).toEqual([20_000, 1]);
});

test("a joint that keeps turning has no leaps in its angles, and a long animation is cut", () => {
  const { pkx, info } = converted(TURNING);
  expect(info.clips).toEqual([{ name: "Animation 1", frames: 91 }]);
  // Frame 75 is at 2.5 seconds, where the joint has turned by 5 radians; an angle wrapped at half
  // a turn would read about -1.28. Three joints a frame with nine numbers each put value 4 of
  // joint 2 at this place.
  expect(parseClip(pkx, 0).values[(75 * 3 + 2) * 9 + 4]).toBeCloseTo(5, 1);
  const long = converted({ ...TURNING, data: TURNING.data!.with(1, ["SCALAR", [0, 60, 120, 180]]) }).info;
  expect(long).toMatchObject({
    clips: [{ frames: 3600 }],
    warnings: ['The animation "Animation 1" is cut to 120 seconds.'],
  });
});

// Cubic keys hold a tangent in, the value and a tangent out, so the outer 9s must not count. A
// quarter of the way, the values give 0.84375 * 1 + 0.15625 * 5 = 1.625. The tangents, times the
// two seconds between keys, add 0.140625 * 2 * 2 and -0.046875 * 2 * -1.
test.each([
  ["STEP", [1, 5], 1],
  ["LINEAR", [1, 5], 2],
  ["CUBICSPLINE", [9, 1, 2, -1, 5, 9], 1.625 + 0.5625 + 0.09375],
])("%s keys a quarter of the way", (interpolation, keys, value) => {
  const at = sampler({ times: [1, 3], values: keys.flatMap((key) => [key, 0, 0]), interpolation }, false);
  // Times 0 and 4 lie outside the keys and get the nearest key's value.
  expect([at(0)[0], at(1.5)[0], at(4)[0]]).toEqual([1, value, 5]);
});

// With ten steps the three largest weights share out as 4.74, 3.68 and 1.58. Rounding down leaves
// two steps over, which go to joints 4 and 2. With five steps for two joints, 2.81 and 2.19 leave
// one, for joint 4.
test("weights are rounded so that they still add up", () => {
  const parts = [
    [4, 0.45],
    [2, 0.35],
    [7, 0.15],
    [9, 0.05],
  ].map(([joint = 0, weight = 0]) => ({ joint, weight }));
  const flat = (steps: number, joints: number) => quantize(parts, { steps, joints }).flatMap(Object.values);
  expect(flat(10, 3)).toEqual([2, 0.4, 4, 0.5, 7, 0.1]);
  expect(flat(5, 2)).toEqual([2, 0.4, 4, 0.6]);
});

const painted = (width: number, height: number, paint: (x: number, y: number) => number[]) =>
  Uint8Array.from(
    Array.from({ length: width * height }, (_, i) => paint(i % width, Math.floor(i / width))).flat(),
  );
const jpeg = (width: number, height: number, data: Uint8Array) => encode({ width, height, data }, 100).data;

test.each([png, jpeg])(
  "a picture is halved, tinted and compressed, and still shows the same (%#)",
  (write) => {
    const paint = (x: number, y: number) => [x * 2, 200, y * 2, 255];
    const image = write(127, 63, painted(127, 63, paint));
    const { pkx, info } = converted({
      image,
      material: { pbrMetallicRoughness: { baseColorFactor: [1, 0.5, 1, 1] } },
    });
    expect(info.materials).toEqual([
      { name: "material 0", width: 64, height: 32, format: "CMPR", alphaMode: "OPAQUE" },
    ]);
    // The tint works on linear light: a green of 200 halved there comes back as 146, not 100.
    const wanted = painted(64, 32, (x, y) => paint(x * 2, y * 2).with(1, 146));
    const { rgba } = parseModel(pkx).textures[0]!;
    expect(Math.max(...Array.from(rgba, (value, i) => Math.abs(value - wanted[i]!)))).toBeLessThan(15);
  },
);

test("a colour that only the older kind of material names shows", () => {
  const KHR_materials_pbrSpecularGlossiness = { diffuseFactor: [1, 0.5, 1, 1], diffuseTexture: { index: 0 } };
  const image = png(8, 8, new Uint8Array(256).fill(255));
  const extensions = { KHR_materials_pbrSpecularGlossiness };
  const json = { materials: [{ extensions }], extensionsRequired: Object.keys(extensions) };
  const { rgba } = parseModel(converted({ image, json }).pkx).textures[0]!;
  // A precision of -1 allows a difference of 5. Half of full light is 188 in sRGB.
  expect([...rgba.subarray(0, 3)]).toEqual([255, 188, 255].map((part) => expect.closeTo(part, -1)));
});

test("colours painted on a plain mesh show, and are told of where there is a texture", () => {
  // Vertex colours are linear, so 0.2307 has to show as 132.
  const colours = [1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0.2307, 1, 0, 0.2307, 1, 0, 0.2307, 1];
  const small: Small = {
    data: [
      ["VEC3", [0, 0, 0, 1, 0, 0, 0, 1.7, 0, 0, 0, 0, 1, 0, 0, 0, 1.7, 0]],
      ["VEC3", colours],
    ],
    primitive: { attributes: { POSITION: 0, COLOR_0: 1 } },
  };
  const { shapes, textures } = parseModel(converted(small).pkx);
  const { width, height, rgba } = textures[0]!;
  const { index } = shapes[0]!;
  const uv = shapes[0]!.uv[0]!;
  // Looks up the texel under each corner's uv, since the painted colours are carried by a texture.
  const shown = Array.from(index, (vertex) => {
    const [x, y] = [Math.floor(uv[vertex * 2]! * width), Math.floor(uv[vertex * 2 + 1]! * height)];
    return [...rgba.subarray((y * width + x) * 4, (y * width + x) * 4 + 3)];
  });
  const near = (colour: number[]) => colour.map((part) => expect.closeTo(part, -1));
  expect(shown).toEqual([...Array(3).fill(near([255, 0, 0])), ...Array(3).fill(near([0, 132, 255]))]);

  const image = png(8, 8, new Uint8Array(256).fill(255));
  expect(converted({ ...small, image }).info.warnings).toContain(
    "Colours painted on a textured mesh were left out.",
  );
});

// A mask cuts at one half, between 127 and 128. Blending keeps three bits of alpha: 127, 128 and
// 224 become 3, 4 and 7 sevenths of 255.
test.each([
  ["MASK", [0, 0, 255, 255], true],
  ["BLEND", [0, 109, 146, 255], false],
])("a %s material keeps its holes", (alphaMode, alphas, zUpdate) => {
  const image = png(
    8,
    8,
    painted(8, 8, (x) => [255, 0, 0, [0, 127, 128, 224][x >> 1]!]),
  );
  const { textures, materials } = parseModel(converted({ image, material: { alphaMode } }).pkx);
  expect([0, 2, 4, 6].map((x) => textures[0]!.rgba[x * 4 + 3])).toEqual(alphas);
  expect(materials[0]).toMatchObject({ xlu: true, zUpdate });
});

test.each<[Small, string]>([
  [{ image: jpeg(8200, 1, new Uint8Array(8200 * 4)) }, "is over 8192 pixels a side"],
  [{ image: Uint8Array.of(1, 2, 3) }, "isn't a PNG image"],
  [{ image: Uint8Array.of(1), json: { images: [{ uri: "a.png" }] } }, "textures aren't inside the .glb"],
])("a picture that can't be had is a warning (%#)", (small, why) => {
  const { warnings, materials } = converted(small).info;
  // The pattern spans the whole warning, so the reason must fit into the sentence around it.
  expect(warnings[0]).toMatch(
    new RegExp(
      `^A texture couldn't be read \\(.*${why}.*\\), so its material is drawn in its plain colour.$`,
    ),
  );
  expect(materials).toMatchObject([{ width: 8, height: 8 }]);
});
