/** The Substitute doll's menu pictures, which the page draws from its model. */
import { join } from "node:path";
import { DOLL_ARCHIVE } from "../formats/disc/model-archives.ts";
import { parseClip, parseModel } from "../formats/models/hsd-model.ts";
import { isWholePng, pngUrlBytes } from "../formats/textures/png.ts";
import { writeWhole } from "../main/files/atomic-file.ts";
import { dollIconsFolder } from "../packs/models/sources.ts";
import { recordOf } from "../rules/values.ts";
import { chosenDisc } from "./chosen-disc.ts";
import { pkxIn } from "./disc/kept-disc.ts";
import type { PosedModel } from "./entries.ts";

const LARGEST_PICTURE = 1024 * 1024;
const PNG_URL = /^data:image\/png;base64,[A-Za-z0-9+/]+=*$/;

/**
 * Stands the doll in its idle motion, else in its first one; a model without motions gets no clip.
 * Each texture's `disc` part is taken out before the model goes to the page.
 */
export function dollModel(): PosedModel {
  const pkx = pkxIn(chosenDisc(), DOLL_ARCHIVE);
  const { textures, ...model } = parseModel(pkx);
  const idle = model.motions.find(({ kind }) => kind === "idle") ?? model.motions[0];
  return {
    model: { ...model, textures: textures.map(({ disc: _, ...texture }) => texture) },
    clip: idle ? parseClip(pkx, idle.index) : null,
  };
}

function pictureBytes(url: unknown): Buffer {
  // Base64 makes four characters of three bytes, so a picture of the largest size takes about 1.4
  // million. Twice the limit lets it pass and spares the pattern and the decoder any longer text.
  const bytes =
    typeof url === "string" && url.length < 2 * LARGEST_PICTURE && PNG_URL.test(url) && pngUrlBytes(url);
  if (!bytes || bytes.length > LARGEST_PICTURE || !isWholePng(bytes)) {
    throw new Error("The Substitute doll's pictures couldn't be made.");
  }
  return bytes;
}

export function saveDollIcons(icons: unknown): void {
  // Both pictures are checked before either is written, so a bad one leaves the saved pair as it
  // was.
  const [face, body] = [pictureBytes(recordOf(icons).face), pictureBytes(recordOf(icons).body)];
  const folder = dollIconsFolder();
  writeWhole(join(folder, "face.png"), face);
  writeWhole(join(folder, "body.png"), body);
}
