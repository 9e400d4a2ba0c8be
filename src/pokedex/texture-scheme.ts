/** Serves the page the pictures that lists link to. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { FORM_FOLDER, formFolder } from "../packs/models/form-looks.ts";
import { usumModels } from "../packs/models/sources.ts";
import { findReplacement } from "../port/textures/texture-names.ts";
import { chosenDisc } from "./chosen-disc.ts";
import { discPokedex } from "./disc/kept-disc.ts";
import { pokedexTextureIndex } from "./hd-textures.ts";
import { listImageBytes, TEXTURE_SCHEME } from "./list-images.ts";

const IMAGE = /^image\/[0-9a-f]{40}$/;
const SPRITE = /^sprite\/(\d+)(\/shiny)?$/;
/**
 * The last part may be empty, so `form/479/heat/` asks for the plain look and
 * `form/479/heat/shiny` for the shiny one.
 */
const FORM = /^form\/([1-9]\d*)\/([^/]+)\/([^/]*)$/;
const FORM_PICTURES = ["body.png", "face.png"];
/**
 * Tried in this order: a plain body comes before a shiny face.
 */
const SHINY_FORM_PICTURES = ["body-shiny.png", "body.png", "face-shiny.png", "face.png"];

/**
 * A file that can't be read counts as absent, which lets callers go on to their next choice.
 */
const fileBytes = (file: string) => readFile(file).catch(() => null);

/** A link goes on working when its HD image is gone: it then gives the disc's sprite. */
async function spriteBytes(national: number, shiny: boolean): Promise<Uint8Array | null> {
  const { entries, sprites } = await discPokedex(chosenDisc());
  const sprite = sprites.get(national)?.[shiny ? "shiny" : "body"];
  const hd = await findReplacement(pokedexTextureIndex(), sprite?.texture());
  const entry = entries.find((one) => one.national === national);
  // Falls back to the disc both when no HD image is known and when the known one can't be read.
  return (hd && (await fileBytes(hd.file))) ?? listImageBytes(shiny ? entry?.spriteShiny : entry?.sprite);
}

async function formBytes(national: string, form: string, shiny: boolean): Promise<Uint8Array | null> {
  for (const name of shiny ? SHINY_FORM_PICTURES : FORM_PICTURES) {
    const bytes = await fileBytes(join(formFolder(join(usumModels(), national), form), name));
    if (bytes) return bytes;
  }
  return null;
}

export async function pictureAt(url: string): Promise<Uint8Array | null> {
  const { host, pathname } = new URL(url);
  // The URL's host is the first word of the path: `sprite` and `/25/shiny` join into
  // `sprite/25/shiny`, the shape that the patterns expect.
  const path = host + pathname;
  if (IMAGE.test(path)) return listImageBytes(`${TEXTURE_SCHEME}://${path}`);
  const sprite = SPRITE.exec(path);
  if (sprite) return spriteBytes(Number(sprite[1]), Boolean(sprite[2]));
  const form = FORM.exec(path);
  // The form's name becomes part of a file path, so it has to match FORM_FOLDER before anything is
  // read.
  return form && FORM_FOLDER.test(form[2]!) ? formBytes(form[1]!, form[2]!, form[3] === "shiny") : null;
}

/** Never fails: whatever can't be answered is not found. */
export async function hdSpriteResponse({ url }: { url: string }): Promise<Response> {
  // As `pictureAt` is async, even a malformed URL arrives here as a rejection and ends as a 404.
  const png = await pictureAt(url).catch(() => null);
  if (!png) return new Response(null, { status: 404 });
  return new Response(new Uint8Array(png), { headers: { "content-type": "image/png" } });
}
