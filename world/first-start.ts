import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeDisc } from "./discs/disc.ts";
import { titleFiles } from "./discs/title-logos.ts";
import { makePort } from "./port/port.ts";
import { cardSave, gciFile } from "./saves/saves.ts";
import { openWorld, type World } from "./world.ts";

/** The world at the launcher's very first start. Its discs hold only their title screens; see `putFullDiscs`. */
export async function makeWorld(folder: string): Promise<World> {
  const world = await openWorld(folder, makePort(join(folder, "port")));
  for (const game of ["colosseum", "xd"] as const)
    writeDisc(world.discs[game], { game, files: titleFiles(game) });
  writeFileSync(join(world.downloads, "Colosseum save.gci"), gciFile(cardSave("colosseum")));
  return world;
}
