/** A character of the player's own: one of our people as a modelling program would export them. */
import { Document, type Node, NodeIO } from "@gltf-transform/core";
import { PNG } from "pngjs";
import { Matrix4, Quaternion, Vector3 } from "three";
import { colour, type PaintedImage, ramp } from "../paint.ts";
import { clothesOf } from "../people/clothes.ts";
import { headOf } from "../people/head.ts";
import type { Look } from "../people/look.ts";
import { MOTIONS, type Motion } from "../people/motions.ts";
import { posed, restOf } from "../people/pose.ts";
import { type Bone, bonesOf } from "../people/skeleton.ts";
import { bodyImage, faceImage } from "../people/textures.ts";
import { type Surface, steps } from "../surfaces.ts";

const CREAM = ramp("f0e6d0");
const LEATHER = ramp("6b4528");
/**
 * Her ramps are given one colour each, where the cast spells out three.
 */
const JUNIPER: Look = {
  size: 13,
  build: "slender",
  skin: ramp("c98f62"),
  face: { iris: ramp("3f8a5c"), line: colour("2a1c1e"), white: colour("ffffff"), brows: colour("4a2a5a") },
  hair: { style: "ponytail", colour: ramp("6d4a8c") },
  hat: { style: "beret", colour: ramp("2f8a78"), band: CREAM },
  shirt: { colour: CREAM, stripe: ramp("e0a030"), sleeves: 1 },
  jacket: { colour: ramp("2f8a78"), trim: CREAM, sleeves: 0.7 },
  scarf: ramp("e0a030"),
  belt: LEATHER,
  trousers: { colour: ramp("3b4660"), length: 1 },
  boots: { colour: LEATHER, trim: ramp("e0a030"), sole: CREAM, length: 0.36 },
  bag: { colour: ramp("b09a5a"), strap: LEATHER },
};

/** Her rig is in centimetres, under a node that makes them metres, as Mixamo's are. */
const CENTIMETRES = JUNIPER.size * 10;

/** `travel` is how far forward it takes her, in her own measures. */
type Animated = { name: string; motion: Motion; travel?: number };

/**
 * Walking alone has `travel`, so it carries her forward while the others stay on the spot. Its 40
 * frames replace the motion's own number.
 */
const ANIMATIONS: readonly Animated[] = [
  { name: "Idle", motion: MOTIONS.stand },
  { name: "Walking", motion: { ...MOTIONS.walk, frames: 40 }, travel: 0.8 },
  { name: "Running", motion: MOTIONS.run },
  { name: "Wave", motion: MOTIONS.wave },
  { name: "Dance", motion: MOTIONS.dance },
];

export type CharacterOptions = {
  animations?: readonly Animated[];
  /** Filled up to this many. */
  joints?: number;
  /** Her surfaces are repeated until there are just this many. */
  triangles?: number;
  /** Not for `three`'s loader, which reads pictures only in a browser. */
  textured?: boolean;
};

/**
 * Samples the paint at the middle of each pixel: in a picture 4 wide, the first column is read at
 * 0.125.
 */
function pngOf({ width, height, paint }: PaintedImage): Uint8Array {
  const picture = new PNG({ width, height });
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      // The paint must give three channels, because the 255 after them becomes the alpha. The
      // clamped array rounds and limits values outside 0 to 255.
      const painted = Uint8ClampedArray.of(...paint((x + 0.5) / width, (y + 0.5) / height), 255);
      picture.data.set(painted, (y * width + x) * 4);
    }
  return PNG.sync.write(picture);
}

/**
 * Scales the position alone and leaves the rotation untouched, so no scale gets into the joints. A
 * height of 0.5 becomes 65 here, and the armature's 0.01 makes that 0.65 metres. It works on a
 * copy.
 */
const sized = (matrix: Matrix4): Matrix4 =>
  matrix.clone().setPosition(new Vector3().setFromMatrixPosition(matrix).multiplyScalar(CENTIMETRES));

/**
 * A bone's place relative to its parent is the parent's inverse times its own matrix; a bone whose
 * parent is not in the map keeps its own. Only movement and rotation are read back, so a scale in
 * the pose would be lost.
 */
function localOf({ name, parent }: Bone, world: Map<string, Matrix4>) {
  const local = sized((world.get(parent)?.clone().invert() ?? new Matrix4()).multiply(world.get(name)!));
  return {
    translation: new Vector3().setFromMatrixPosition(local).toArray(),
    rotation: new Quaternion().setFromRotationMatrix(local).toArray(),
  };
}

/**
 * Goes round the surfaces until the count is reached, cutting the last one short. With surfaces of
 * 300 and 200 triangles, a count of 600 gives 300, 200 and 100. At least one surface must have
 * triangles, or the loop would not end; a count of 0 or less gives none.
 */
function filledTo(surfaces: readonly Surface[], count: number): Surface[] {
  const filled: Surface[] = [];
  for (let left = count; left > 0; left -= filled.at(-1)!.triangles.length) {
    const { vertices, triangles } = surfaces[filled.length % surfaces.length]!;
    filled.push({ vertices, triangles: triangles.slice(0, left) });
  }
  return filled;
}

/**
 * Builds the skeleton first, then the meshes that refer to its joints by number, and lastly the
 * animations that move its nodes. The order of `bones` ties these together: nodes, inverse
 * matrices and joint numbers all follow it.
 */
export function characterGlb({
  animations = ANIMATIONS,
  joints,
  triangles,
  textured = true,
}: CharacterOptions = {}): Promise<Uint8Array> {
  const document = new Document();
  const buffer = document.createBuffer();
  const data = (
    type: "SCALAR" | "VEC2" | "VEC3" | "VEC4" | "MAT4",
    array: Float32Array<ArrayBuffer> | Uint8Array<ArrayBuffer> | Uint32Array<ArrayBuffer>,
  ) => document.createAccessor().setType(type).setArray(array).setBuffer(buffer);
  const floats = (type: Parameters<typeof data>[0], rows: (readonly number[])[]) =>
    data(type, Float32Array.from(rows.flat()));

  const bones = bonesOf({ joints });
  const rest = new Map(bones.map((bone) => [bone.name, restOf(bone)]));
  // Undoes the centimetres for everything below it.
  const armature = document.createNode("Armature").setScale([0.01, 0.01, 0.01]);
  const skin = document.createSkin();
  const nodes = new Map<string, Node>();
  for (const bone of bones) {
    const { translation, rotation } = localOf(bone, rest);
    const node = document.createNode(bone.name).setTranslation(translation).setRotation(rotation);
    // Parents must come before their children in `bones`; a bone whose parent has no node yet
    // would hang from the armature.
    (nodes.get(bone.parent) ?? armature).addChild(node);
    nodes.set(bone.name, node);
    skin.addJoint(node);
  }
  // One matrix for each joint, in the order in which the joints were added. They are scaled as the
  // nodes are, or the mesh would be torn out of shape at rest.
  skin.setInverseBindMatrices(
    floats(
      "MAT4",
      bones.map((bone) => sized(restOf(bone)).invert().toArray()),
    ),
  );

  function primitive(name: string, image: PaintedImage, surfaces: readonly Surface[]) {
    const material = document.createMaterial(name).setMetallicFactor(0);
    if (textured)
      material.setBaseColorTexture(
        document.createTexture(name).setMimeType("image/png").setImage(pngOf(image)),
      );
    const vertices = surfaces.flatMap((surface) => surface.vertices);
    // JOINTS_0 and WEIGHTS_0 have room for four joints a vertex, so the lightest beyond that are
    // left out.
    const parts = vertices.map(({ weights }) =>
      Object.entries(weights)
        .sort((a, b) => b[1] - a[1])
        .slice(0, 4),
    );
    // Fills up to four values with zeros. The total counts only the joints that were kept, so
    // their weights again add up to 1: 0.4 out of a kept 0.8 becomes 0.5. A vertex without weights
    // gets four zeros and no division.
    const four = (each: (part: [string, number], total: number) => number) =>
      parts.map((own) => {
        const total = own.reduce((sum, [, weight]) => sum + weight, 0);
        return [0, 1, 2, 3].map((i) => (own[i] ? each(own[i], total) : 0));
      });
    let next = 0;
    // As all surfaces share one vertex list, each one's corners are moved on by the vertices
    // before it.
    const corners = surfaces.flatMap((surface) => {
      const first = next;
      next += surface.vertices.length;
      return surface.triangles.flat().map((corner) => first + corner);
    });
    // Stored as single bytes, so joint numbers must stay below 256. Each weight must name a bone
    // in the list, since the -1 for an unknown one would wrap round to 255.
    const followed = four(([joint]) => bones.findIndex((bone) => bone.name === joint));
    return document
      .createPrimitive()
      .setMaterial(material)
      .setIndices(data("SCALAR", Uint32Array.from(corners)))
      .setAttribute(
        "POSITION",
        floats(
          "VEC3",
          vertices.map(({ place }) => place.clone().multiplyScalar(CENTIMETRES).toArray()),
        ),
      )
      .setAttribute(
        "NORMAL",
        floats(
          "VEC3",
          vertices.map(({ normal }) => normal.toArray()),
        ),
      )
      .setAttribute(
        "TEXCOORD_0",
        floats(
          "VEC2",
          vertices.map(({ uv }) => uv),
        ),
      )
      .setAttribute("JOINTS_0", data("VEC4", Uint8Array.from(followed.flat())))
      .setAttribute(
        "WEIGHTS_0",
        floats(
          "VEC4",
          four(([, weight], total) => weight / total),
        ),
      );
  }

  const head = headOf(JUNIPER);
  const body = [...clothesOf(JUNIPER), ...head.rest];
  // `triangles` counts the whole character. The face is kept as it is and the body makes up the
  // rest: with 200 on the face, 1000 leaves 800. The number must therefore be larger than the
  // face's own.
  const onFace = head.face.reduce((sum, surface) => sum + surface.triangles.length, 0);
  const mesh = document
    .createMesh()
    .addPrimitive(primitive("Face", faceImage(JUNIPER), head.face))
    .addPrimitive(
      primitive("Body", bodyImage(JUNIPER), triangles ? filledTo(body, triangles - onFace) : body),
    );
  armature.addChild(document.createNode("Juniper").setMesh(mesh).setSkin(skin));
  document.getRoot().setDefaultScene(document.createScene().addChild(armature));

  for (const { name, motion, travel = 0 } of animations) {
    const animation = document.createAnimation(name);
    const shares = steps(motion.frames);
    // Thirty frames a second: halfway through the 40 frames of the walk is 20 / 30, about 0.67
    // seconds.
    const times = floats(
      "SCALAR",
      shares.map((share) => [(share * motion.frames) / 30]),
    );
    const poses = shares.map((share) => posed(bones, motion.at(share)));
    // The first bone gets no channels and so keeps its place at rest.
    for (const bone of bones.slice(1)) {
      const locals = poses.map((world) => localOf(bone, world));
      // Travel grows with the share of the motion that has passed. At the walk's end it is 0.8
      // times 130, or 104 centimetres along z.
      const moves = locals.map(({ translation: [x, y, z] }, i) => [
        x,
        y,
        z + shares[i]! * travel * CENTIMETRES,
      ]);
      // Only the hips are moved as well as turned. The other bones keep the distance to their
      // parent that their nodes were given at rest.
      for (const path of bone.name === "hips"
        ? (["rotation", "translation"] as const)
        : (["rotation"] as const)) {
        const output =
          path === "rotation"
            ? floats(
                "VEC4",
                locals.map(({ rotation }) => rotation),
              )
            : floats("VEC3", moves);
        const sampler = document.createAnimationSampler().setInput(times).setOutput(output);
        const channel = document
          .createAnimationChannel()
          .setTargetNode(nodes.get(bone.name)!)
          .setTargetPath(path);
        animation.addSampler(sampler).addChannel(channel.setSampler(sampler));
      }
    }
  }
  return new NodeIO().writeBinary(document);
}
