/** Pictures finer than the game's sprites reach it as HD textures, named after the sprites made of them. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { GX } from "../../formats/textures/gx-texture.ts";
import { png } from "../../formats/textures/png.ts";
import { renameOver } from "../../main/files/busy-files.ts";
import { firstBytes, namesIn } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { textureNames } from "../../port/textures/texture-names.ts";
import { drawSprite, type Sprite } from "./sprite-art.ts";
import { type SpriteSet, texelsOf } from "./sprite-store.ts";

const LARGEST_SCALE = 4;
const QUICKEST = 1;

/** How many times finer its file is, going by the width in the PNG's header. */
function scaleOf({ files: [file], width }: Sprite): number {
  const head = firstBytes(file!, 20);
  return head?.length === 20 ? Math.min(LARGEST_SCALE, Math.ceil(head.readUInt32BE(16) / width)) : 1;
}

/** Whether there are any. Those of other plays stay: a battle and the story bring different Pokémon. */
async function makeAll(sets: readonly SpriteSet[], folder: string): Promise<boolean> {
  const giveWay = givingWay();
  mkdirSync(folder, { recursive: true });
  const had = new Set(namesIn(folder));
  const wanted = new Set<string>();
  let made = 0;
  for (const set of sets) {
    for (const [sprite, data] of texelsOf(set)) {
      await giveWay();
      const scale = scaleOf(sprite);
      if (scale < 2) continue;
      const [texture] = await textureNames({
        data,
        format: GX.RGBA8,
        width: sprite.width,
        height: sprite.height,
      });
      const name = `${texture}.png`;
      if (!had.has(name) && !wanted.has(name)) {
        const { width, height, rgba } = drawSprite(sprite, scale);
        writeFileSync(join(folder, "making.tmp"), png(width, height, rgba, QUICKEST));
        renameOver(join(folder, "making.tmp"), join(folder, name));
        made++;
      }
      wanted.add(name);
    }
  }
  if (made) log(`Made ${made} HD faces and sprites for your Pokémon.`);
  return wanted.size > 0;
}

/** The folder, or null when there is nothing in it for these sprites. Never fails. */
export async function makeHdSprites(sets: readonly SpriteSet[], folder: string): Promise<string | null> {
  try {
    return sets.length && (await makeAll(sets, folder)) ? folder : null;
  } catch (error) {
    log(`HD faces and sprites couldn't be made (${asError(error).message}); the game draws its own size.`);
    return null;
  }
}
