/** Where the fields that the builders touch lie in a scene file's objects. */

export const SET = { joint: 0x00, clips: 0x04, materialClips: 0x08 } as const;

export const JOBJ = {
  size: 0x40,
  flags: 0x04,
  child: 0x08,
  next: 0x0c,
  meshes: 0x10,
  rotation: 0x14,
  scale: 0x20,
  translation: 0x2c,
  constraints: 0x3c,
} as const;

/** The flags of a joint in a limb that the game bends itself. */
export const JOBJ_IK_MASK = 0x600000;

export const ANIM_JOINT = { size: 0x14, child: 0x00, next: 0x04, aobj: 0x08 } as const;
export const AOBJ = { size: 0x10, flags: 0x00, end: 0x04, tracks: 0x08 } as const;
export const FOBJ = { size: 0x14, next: 0x00, length: 0x04, type: 0x0c, keys: 0x10 } as const;

/** A joint's values on a frame: scale, rotation and translation, each along X, Y and Z. */
export const CHANNELS = 9;
export const ROTATION = 3;
export const TRANSLATION = 6;

/** The track type of each channel. */
export const CHANNEL_TYPE: readonly number[] = [8, 9, 10, 1, 2, 3, 5, 6, 7];
