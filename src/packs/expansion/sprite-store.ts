/** Each Pokémon's pictures as the body of its SPRT chunk, kept from play to play: drawing them all takes seconds. */
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { GX, textureSize } from "../../formats/textures/gx-texture.ts";
import { renameOver } from "../../main/files/busy-files.ts";
import { attempt, firstBytes, namesIn } from "../../main/files/files.ts";
import type { Chunk } from "./chunks.ts";
import { drawSprite, rgba8, type Sprite } from "./sprite-art.ts";

const HEAD = 32;

export type SpriteSet = { sprites: (Sprite | null)[]; body: Chunk["body"] };

function digest(parts: readonly (string | Uint8Array)[]): string {
  const hash = createHash("sha1");
  for (const part of parts) hash.update(part);
  return hash.digest("hex").slice(0, 16);
}

const sizeOf = (sprite: Sprite | null): number =>
  sprite ? sprite.header.length + textureSize(GX.RGBA8, sprite.width, sprite.height) : 0;

function headOf(sprites: SpriteSet["sprites"]): Buffer {
  const head = Buffer.alloc(HEAD);
  for (const [index, sprite] of sprites.entries()) head.writeUInt32BE(sizeOf(sprite), index * 4);
  return head;
}

const chunkBody = (sprites: SpriteSet["sprites"]): Buffer =>
  Buffer.concat([
    headOf(sprites),
    ...sprites.flatMap((sprite) => (sprite ? [sprite.header, rgba8(drawSprite(sprite))] : [])),
  ]);

/** After a power cut a file can have its length and hold only zeros. */
const isWhole = (file: string, length: number, sprites: SpriteSet["sprites"]): boolean =>
  attempt(() => statSync(file).size) === length && firstBytes(file, HEAD)?.equals(headOf(sprites)) === true;

/** Without the file's number, which a stick gives anew each time that it is plugged in. */
function pictureState(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false });
  return [found?.size, found?.mtimeMs, found?.ctimeMs].join(":");
}

const pathsName = (sprites: SpriteSet["sprites"]): string =>
  digest([JSON.stringify(sprites.map((sprite) => sprite?.files))]);

const keptIn = (folder: string) => new Map(namesIn(folder).map((name) => [name.split("-")[0], name]));

/** Those of whose pictures nothing is kept, each once. */
export function neverDrawn(folder: string, all: readonly SpriteSet["sprites"][]): SpriteSet["sprites"][] {
  const kept = keptIn(folder);
  const named = new Map(all.filter((one) => one.some(Boolean)).map((one) => [pathsName(one), one]));
  return [...named].filter(([name]) => !kept.has(name)).map(([, sprites]) => sprites);
}

/**
 * A file is named by its pictures' paths and then by their state, so a changed picture replaces what was kept. What
 * can't be kept is held in memory: a full drive must not cost the game its Pokémon.
 */
export function spriteStore(folder: string): (sprites: SpriteSet["sprites"]) => SpriteSet {
  const kept = keptIn(folder);

  function keep(file: string, bytes: Uint8Array, old?: string): true {
    mkdirSync(folder, { recursive: true });
    if (old) rmSync(join(folder, old), { force: true });
    writeFileSync(`${file}.tmp`, bytes);
    renameOver(`${file}.tmp`, file);
    return true;
  }

  return (sprites) => {
    const paths = pathsName(sprites);
    const state = sprites.flatMap((sprite) =>
      sprite ? [sprite.header, sprite.files.map(pictureState).join()] : [],
    );
    const name = `${paths}-${digest(state)}.bin`;
    const [file, length] = [join(folder, name), sprites.reduce((sum, sprite) => sum + sizeOf(sprite), HEAD)];
    if (!isWhole(file, length, sprites)) {
      const bytes = chunkBody(sprites);
      if (!attempt(() => keep(file, bytes, kept.get(paths)))) return { sprites, body: bytes };
    }
    return { sprites, body: { file, length } };
  };
}

/** Each sprite of a set with the texels that the game was given. */
export function texelsOf({ sprites, body }: SpriteSet): [Sprite, Uint8Array][] {
  const bytes = "file" in body ? readFileSync(body.file) : body;
  let end = HEAD;
  return sprites.flatMap((sprite) => {
    const start = end;
    end += sizeOf(sprite);
    return sprite ? [[sprite, bytes.subarray(start + sprite.header.length, end)]] : [];
  });
}
