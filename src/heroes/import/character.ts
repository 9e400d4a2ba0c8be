/** What is known of a character that the player imported. */
import type { Roles } from "../catalogue/hero-record.ts";

export type AlphaMode = "OPAQUE" | "MASK" | "BLEND";

export type CharacterInfo = {
  /** The converter's. */
  version: number;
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

/** `roles` is there once the player has chosen them. */
export type CharacterEntry = CharacterInfo & { id: string; label: string; created: string; roles?: Roles };

/** The warning of a character whose legs can't be bent to a place, as XD's moves and the rides need. */
export const ODD_LEGS =
  "Its legs aren't each a chain of thigh, knee and ankle, so it can't play Pokémon XD's story or ride Wes's motorcycle. Rig them so (Mixamo does this for free), then import it again.";

/** A character's model begins with its root and the joint that owns its meshes; its own skeleton follows. */
export const OWNER_JOINT = 1;
export const FIRST_JOINT = 2;
