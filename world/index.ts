export { fullDisc } from "./discs/full-disc.ts";
export { makeWorld } from "./first-start.ts";
export { livedInWorld, putFullDiscs } from "./home/lived-in.ts";
export type { World } from "./world.ts";
