/** Fetches the dancers from the player's disc. */
import type { BakedClip } from "../../../formats/models/model-data.ts";
import { teko } from "../../../page/bridge.ts";
import { decodeHdImages } from "../../../turntable/page/hd-images.ts";
import type { ShownModel } from "../../../turntable/shown-model.ts";
import type { Role } from "../../dance/hall.ts";
import { motionsToDance } from "../../dance/repertoire.ts";
import type { Performer } from "./show.ts";

/**
 * Compared as a number in the Pokédex's list, but sent as text when its model and clips are
 * fetched.
 */
const NATIONAL_LUDICOLO = 272;

/**
 * Fetches the idle, the hop and the moves side by side, then decodes the model's images, so a
 * performer is handed over complete. One clip that fails fails the whole performer.
 */
async function rehearsed(
  role: Role,
  model: ShownModel,
  clipOf: (index: number) => Promise<BakedClip>,
): Promise<Performer> {
  const wanted = motionsToDance(role, model);
  // Compares with undefined because 0 is a valid index.
  const fetched = (index?: number) => (index === undefined ? undefined : clipOf(index));
  const [idle, hop, moves] = await Promise.all([
    fetched(wanted.idle),
    fetched(wanted.hop),
    Promise.all(wanted.moves.map((index) => clipOf(index))),
  ]);
  await decodeHdImages(model);
  return { model, idle, hop, moves };
}

/** Straight from its file; where that fails, the Pokédex may still know it. */
export async function loadLudicolo(): Promise<Performer> {
  // A failed request counts as no model; a clip that fails later is not caught and doesn't lead to
  // the Pokédex.
  const model = await teko.jukeboxLudicoloModel().catch(() => null);
  if (model) return rehearsed("ring", model, (index) => teko.jukeboxLudicoloClip(index));
  const { species } = await teko.pokedex();
  const form = species.find(({ national }) => national === NATIONAL_LUDICOLO)?.forms[0]?.id;
  // Covers a missing species as well as one without forms. A Pokédex that can't be read rejects
  // with its own error instead.
  if (!form) throw new Error("Ludicolo isn't on this disc.");
  const key = String(NATIONAL_LUDICOLO);
  return rehearsed("ring", await teko.pokedexModel(key, form), (index) => teko.pokedexClip(key, form, index));
}

/**
 * Gives null when there is no model, so the ring can dance without a star.
 */
export async function loadStar(): Promise<Performer | null> {
  const model = await teko.jukeboxMirorModel();
  return model && rehearsed("star", model, (index) => teko.jukeboxMirorClip(index));
}
