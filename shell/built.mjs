import { join } from "node:path";

/** The shell as the build leaves it. Apart from `drive.ts`, whose browser driver takes most of a second to load. */
export const SHELL = join(import.meta.dirname, "../.cache/shell/run.cjs");
