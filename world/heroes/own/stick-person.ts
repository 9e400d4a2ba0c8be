/** People of a player's own as other programs rig them: boxes on bones, in whatever way a rig can differ from ours. */
import { Document, type Node, NodeIO } from "@gltf-transform/core";
import { Euler, Matrix4, Quaternion, Vector3 } from "three";
import type { Place } from "../surfaces.ts";

export type StickOptions = {
  /** Thighs, shins and arms are two bones each. */
  halves?: boolean;
  /** Each leg and each arm is one bone. */
  blocks?: boolean;
  /** The feet hang from the root, and only its own animations keep them at the legs. */
  looseFeet?: boolean;
  /** As Rigify's deforming bones come: every limb hangs from nothing. */
  looseLimbs?: boolean;
  bigHead?: boolean;
  armsDown?: boolean;
  arms?: keyof typeof ARMS;
  fingers?: boolean;
  collarbones?: boolean;
  /** The arms hang from a second spine, which moves no mesh. */
  controls?: boolean;
  /** The spine hangs beside the pelvis, not from it. */
  split?: boolean;
  /** Longer than the arms. */
  wings?: boolean;
  /** It lies around the feet and moves with the root, a little to one side. */
  shadow?: boolean;
  /** All above the legs moves with the hips. */
  stiff?: boolean;
  /** Faces -Z. */
  turned?: boolean;
  /** Faces +X. */
  sideways?: boolean;
  shortToes?: boolean;
  /** Knees and feet are no higher than other people's ankles. */
  shortLegs?: boolean;
  /** Of four bones: two before the hips, and two behind them. */
  skirt?: boolean;
  /** Where the feet stand in the file. */
  at?: Place;
  /** How it stands in its file, where not as it was bound. Joints that move no mesh then have no true bind. */
  saved?: "tumbling" | "reaching";
  /** As Blender writes whom Mixamo rigged: an armature that lies and is small, and binds that know only the scene. */
  inScene?: boolean;
  /** The mesh is, and only its binds know. */
  inCentimetres?: boolean;
  /** The mesh's own node is turned, which means nothing where there is a skin. */
  strayMesh?: boolean;
  /** Holds a crossbow in one hand, which has more vertices than all else together. */
  armed?: boolean;
  /** Stands with bent knees, and its foot bones move no mesh. */
  crouching?: boolean;
};

/** How far from the shoulder elbow, wrist, knuckles, the fingers' last joints and their tips are. */
const ARMS = {
  usual: [0.27, 0.53, 0.62, 0.66, 0.72],
  "short forearms": [0.28, 0.4, 0.43, 0.45, 0.51],
  "big hands": [0.25, 0.46, 0.6, 0.74, 0.86],
} as const;

type Bone = { name: string; parent: string; from: Vector3; to: Vector3; width: number };

const SIDES = [
  ["R", -1],
  ["L", 1],
] as const;

function bonesOf({
  halves,
  blocks,
  bigHead,
  armsDown,
  arms = "usual",
  fingers,
  collarbones = true,
  controls,
  split,
  wings,
  shadow,
  shortToes,
  shortLegs,
  skirt,
  armed,
  crouching,
}: StickOptions): Bone[] {
  const bones: Bone[] = [
    {
      name: "root",
      parent: "",
      from: new Vector3(0.01, 0, 0),
      to: new Vector3(0.01, 0.01, 0),
      width: shadow ? 0.5 : 0,
    },
  ];
  function chain(parent: string, ...joints: [name: string, place: Place, width?: number][]): void {
    for (const [i, [name, place, width = 0.08]] of joints.slice(0, -1).entries()) {
      const [from, to] = [new Vector3(...place), new Vector3(...joints[i + 1]![1])];
      const above = i ? bones.at(-1)!.name : parent;
      if (halves && /^(thigh|shin|arm|forearm)/.test(name)) {
        const middle = from.clone().lerp(to, 0.5);
        bones.push({ name, parent: above, from, to: middle, width });
        bones.push({ name: `${name}.001`, parent: name, from: middle, to, width });
      } else bones.push({ name, parent: above, from, to, width });
    }
  }
  chain(
    "root",
    ["hips", [0, 0.95, 0], 0.2],
    ["waist", [0, 1.1, 0], 0.2],
    ["chest", [0, 1.25, 0], 0.2],
    ["neck", [0, 1.45, 0]],
    ["head", [0, 1.53, 0], bigHead ? 0.7 : 0.2],
    ["", [0, bigHead ? 2.3 : 1.75, 0]],
  );
  if (split) bones.find(({ name }) => name === "waist")!.parent = "root";
  if (controls)
    chain("hips", ["control-waist", [0, 1.1, 0], 0], ["control-chest", [0, 1.25, 0], 0], ["", [0, 1.4, 0]]);
  for (const [side, x] of SIDES) {
    const knee = crouching ? 0.12 : 0.01;
    const sole = crouching ? 0 : 0.06;
    const leg: [string, Place, number?][] = [
      [`thigh${side}`, [x * 0.09, 0.92, 0], 0.1],
      [`shin${side}`, [x * 0.09, 0.5, knee]],
      [`foot${side}`, [x * 0.09, 0.09, -0.02], sole],
      [`toes${side}`, [x * 0.09, 0.03, 0.11], sole],
      ["", [x * 0.09, 0.03, shortToes ? 0.13 : 0.2]],
    ];
    const stump: typeof leg = [
      [`thigh${side}`, [x * 0.09, 0.3, 0.02], 0.1],
      [`shin${side}`, [x * 0.09, 0.16, 0.02]],
      [`foot${side}`, [x * 0.09, 0.13, -0.01]],
      ["", [x * 0.09, 0.03, 0.08]],
    ];
    chain("hips", ...(shortLegs ? stump : blocks ? [leg[0]!, leg.at(-1)!] : leg));
    for (const z of skirt ? [0.15, -0.15] : [])
      chain("hips", [`skirt${z}${side}`, [x * 0.1, 0.9, z]], ["", [x * 0.12, 0.6, z]]);
    if (wings)
      chain(
        "chest",
        [`wing${side}`, [x * 0.05, 1.35, -0.1], 0.2],
        [`feather${side}`, [x * 0.6, 1.6, -0.25], 0.2],
        ["", [x * 1.2, 1.3, -0.3]],
      );
    const out = (by: number): Place =>
      armsDown ? [x * (0.17 + by * 0.1), 1.42 - by, 0] : [x * (0.17 + by), 1.42, 0];
    const [elbow, wrist, knuckles, last, tip] = ARMS[arms];
    const finger = (name: string): [string, Place, number?][] => [
      [`${name}${side}`, out(knuckles), 0.03],
      [`${name}tip${side}`, out(last), 0.03],
      ["", out(tip)],
    ];
    const arm: [string, Place, number?][] = [
      [`arm${side}`, out(0)],
      [`forearm${side}`, out(elbow)],
      [`hand${side}`, out(wrist), 0.05],
      ...(fingers ? finger("finger") : [["", out(tip)] as [string, Place]]),
    ];
    chain(
      controls ? "control-chest" : "chest",
      ...(collarbones ? [[`collar${side}`, [x * 0.03, 1.4, 0]] as [string, Place]] : []),
      ...(blocks ? [arm[0]!, arm.at(-1)!] : arm),
    );
    if (fingers) for (const name of ["thumb", "ring"]) chain(`hand${side}`, ...finger(name));
  }
  if (armed) chain("handR", ["crossbow", [-0.75, 1.42, 0], 0.3], ["", [-0.75, 1.42, 0.5]]);
  return bones;
}

/** Each bone lies along its joint's Y axis. */
function restOf({ from, to }: Bone): Matrix4 {
  const turn = new Quaternion().setFromUnitVectors(new Vector3(0, 1, 0), to.clone().sub(from).normalize());
  return new Matrix4().makeRotationFromQuaternion(turn).setPosition(from);
}

const FRAMES = 30;

/** A march on the spot: how far a joint is turned about X, in radians. */
function marching(name: string, frame: number): number {
  const swing = Math.sin((frame / FRAMES) * 2 * Math.PI) * (name.endsWith("R") ? 1 : -1);
  if (/^thigh.$/.test(name)) return -0.6 * Math.max(0, swing);
  if (/^shin.$/.test(name)) return 1.1 * Math.max(0, swing);
  return /^foot/.test(name) ? -0.5 * Math.max(0, swing) : 0;
}

/** As `marching`. In a somersault all of it is upside down, with the knees drawn up. */
const SAVED: Record<NonNullable<StickOptions["saved"]>, Readonly<Record<string, number>>> = {
  tumbling: { hips: 2.8, thighR: -1.2, thighL: -1.2, shinR: 1.5, shinL: 1.5 },
  reaching: { armR: -1.4, armL: -1.4 },
};

function posed(bones: readonly Bone[], turnOf: (name: string) => number = () => 0): Map<string, Matrix4> {
  const rest = new Map(bones.map((bone) => [bone.name, restOf(bone)]));
  const world = new Map<string, Matrix4>();
  for (const { name, parent } of bones) {
    const carried = rest.get(name)!.clone();
    const above = world.get(parent);
    if (above) carried.premultiply(rest.get(parent)!.clone().invert()).premultiply(above);
    const place = new Vector3().setFromMatrixPosition(carried);
    const turn = new Matrix4().makeRotationFromEuler(new Euler(turnOf(name)));
    world.set(name, carried.setPosition(0, 0, 0).premultiply(turn).setPosition(place));
  }
  return world;
}

const CORNERS = [0, 1, 2, 3, 4, 5, 6, 7].map((i) => [i & 1, (i >> 1) & 1, i >> 2] as const);
const FACES = [
  0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4, 2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5,
];

const NAMES: Readonly<Record<string, string>> = {
  shoulder: "arm",
  elbow: "forearm",
  wrist: "hand",
  knee: "shin",
  ankle: "foot",
};

/** What a joint of our people's is called here. */
export const stickJoint = (name: string): string => name.replace(/^[a-z]+/, (part) => NAMES[part] ?? part);

/** One animation, "March". */
export function stickPersonGlb(options: StickOptions = {}): Promise<Uint8Array> {
  const bones = bonesOf(options);
  function parentOf({ name, parent }: Bone): string {
    if (options.looseLimbs && /^(thigh|collar|arm).$/.test(name)) return "";
    return options.looseFeet && name.startsWith("foot") ? "root" : parent;
  }
  const document = new Document();
  const buffer = document.createBuffer();
  const accessor = (
    type: "SCALAR" | "VEC3" | "VEC4" | "MAT4",
    array: Float32Array<ArrayBuffer> | Uint16Array<ArrayBuffer>,
  ) => document.createAccessor().setType(type).setArray(array).setBuffer(buffer);
  const floats = (type: "SCALAR" | "VEC3" | "VEC4" | "MAT4", values: number[]) =>
    accessor(type, Float32Array.from(values));

  const size = options.inScene ? 0.01 : 1;
  const unit = options.inCentimetres ? 0.01 : 1;
  const sized = (world: Matrix4) => world.clone().scale(new Vector3(size, size, size));
  const lying = options.inScene ? sized(new Matrix4().makeRotationX(Math.PI / 2)) : new Matrix4();
  const localOf = (bone: Bone, world: Map<string, Matrix4>) => {
    const above = world.get(parentOf(bone));
    const local = (above ? sized(above) : lying.clone()).invert().multiply(sized(world.get(bone.name)!));
    const [place, turn] = [new Vector3(), new Quaternion()];
    local.decompose(place, turn, new Vector3());
    return { translation: place.toArray(), rotation: turn.toArray() };
  };
  const rest = posed(bones);
  const saved = options.saved ? posed(bones, (name) => SAVED[options.saved!][name] ?? 0) : rest;
  const armature = document
    .createNode("Armature")
    .setTranslation([...(options.at ?? [0, 0, 0])])
    .setRotation(options.turned ? [0, 1, 0, 0] : [0, 0, 0, 1]);
  if (options.sideways) armature.setRotation([0, Math.SQRT1_2, 0, Math.SQRT1_2]);
  if (options.inScene) armature.setMatrix(lying.toArray());
  const skin = document.createSkin();
  const nodes = new Map<string, Node>();
  for (const bone of bones) {
    const { translation, rotation } = localOf(bone, saved);
    nodes.set(bone.name, document.createNode(bone.name).setTranslation(translation).setRotation(rotation));
    skin.addJoint(nodes.get(bone.name)!);
  }
  for (const bone of bones) (nodes.get(parentOf(bone)) ?? armature).addChild(nodes.get(bone.name)!);
  skin.setInverseBindMatrices(
    floats(
      "MAT4",
      bones.flatMap((bone) =>
        options.saved && !bone.width
          ? new Matrix4().toArray()
          : sized(rest.get(bone.name)!)
              .invert()
              .scale(new Vector3(unit, unit, unit))
              .toArray(),
      ),
    ),
  );

  const hips = bones.findIndex(({ name }) => name === "hips");
  const moverOf = (joint: number): number =>
    options.stiff && !/^(thigh|shin|foot|toe)/.test(bones[joint]!.name) ? hips : joint;
  const boxed = [...bones.entries()]
    .filter(([, { width }]) => width)
    .flatMap((bone) => Array<typeof bone>(bone[1].name === "crossbow" ? 30 : 1).fill(bone));
  const corners = boxed.flatMap(([joint, { from, to, width }]) =>
    CORNERS.map(([x, along, z]) => {
      const side = to.clone().sub(from).normalize();
      const across = Math.abs(side.x) > 0.5 ? new Vector3(0, 1, 0) : new Vector3(1, 0, 0);
      const place = from
        .clone()
        .lerp(to, along)
        .addScaledVector(across, (x - 0.5) * width)
        .addScaledVector(side.cross(across).normalize(), (z - 0.5) * width);
      return { joint, place };
    }),
  );
  const primitive = document
    .createPrimitive()
    .setIndices(
      accessor(
        "SCALAR",
        Uint16Array.from(boxed.flatMap((_, box) => FACES.map((corner) => box * 8 + corner))),
      ),
    )
    .setAttribute(
      "POSITION",
      floats(
        "VEC3",
        corners.flatMap(({ place }) => place.divideScalar(unit).toArray()),
      ),
    )
    .setAttribute(
      "JOINTS_0",
      accessor("VEC4", Uint16Array.from(corners.flatMap(({ joint }) => [moverOf(joint), 0, 0, 0]))),
    )
    .setAttribute(
      "WEIGHTS_0",
      floats(
        "VEC4",
        corners.flatMap(() => [1, 0, 0, 0]),
      ),
    );
  const stick = document
    .createNode("Stick")
    .setMesh(document.createMesh().addPrimitive(primitive))
    .setSkin(skin);
  if (options.strayMesh) stick.setRotation([Math.SQRT1_2, 0, 0, Math.SQRT1_2]);
  armature.addChild(stick);
  document.getRoot().setDefaultScene(document.createScene().addChild(armature));
  const march = document.createAnimation("March");
  const poses = Array.from({ length: FRAMES + 1 }, (_, frame) =>
    posed(bones, (name) => marching(name, frame)),
  );
  const times = floats(
    "SCALAR",
    [...poses.keys()].map((frame) => frame / 30),
  );
  for (const bone of bones) {
    const locals = poses.map((world) => localOf(bone, world));
    for (const path of ["translation", "rotation"] as const) {
      const values = floats(
        path === "rotation" ? "VEC4" : "VEC3",
        locals.flatMap((local) => local[path]),
      );
      const sampler = document.createAnimationSampler().setInput(times).setOutput(values);
      const channel = document
        .createAnimationChannel()
        .setTargetNode(nodes.get(bone.name)!)
        .setTargetPath(path);
      march.addSampler(sampler).addChannel(channel.setSampler(sampler));
    }
  }
  return new NodeIO().writeBinary(document);
}
