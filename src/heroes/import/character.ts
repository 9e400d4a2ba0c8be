/** What is known of a character that the player imported. */
import type { Roles } from "../catalogue/hero-record.ts";

export type AlphaMode = "OPAQUE" | "MASK" | "BLEND";

export type CharacterInfo = {
  /** Of the code that converted it. */
  version: string;
  triangles: number;
  meshes: number;
  vertices: number;
  joints: number;
  /** In the game's units. */
  height: number;
  materials: {
    name: string;
    width: number;
    height: number;
    format: "CMPR" | "RGB5A3";
    alphaMode: AlphaMode;
  }[];
  /** A clip's frames count its last one, which a baked clip leaves out. */
  clips: { name: string; frames: number }[];
  jointNames: string[];
  warnings: string[];
  bytes: number;
};

/** What the player has chosen of a character. */
type Choices = {
  roles?: Roles;
  /** It would face the wrong way otherwise. */
  turned?: boolean;
};

export type CharacterEntry = CharacterInfo & Choices & { id: string; label: string; created: string };

/** A character's model begins with its root and the joint that owns its meshes; its own skeleton follows. */
export const OWNER_JOINT = 1;
export const FIRST_JOINT = 2;
