import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Furnish } from "../../home/furnishing.ts";
import { characterGlb } from "./character.ts";

/** A character to import on the Customize page. */
export const furnish: Furnish = async ({ downloads }) => {
  writeFileSync(join(downloads, "Juniper.glb"), await characterGlb());
  return undefined;
};
