/*
 * Reads a model from the disc into its parsed form, together with the raw bytes from which clips
 * are parsed later. What leaves for display goes through `shownModel`, and a trainer is also cut
 * down to a single pose.
 */
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import type { ModelData } from "../../formats/models/model-data.ts";
import { slotClips } from "../../formats/models/pkx-header.ts";
import type { PosedModel } from "../../pokedex/entries.ts";
import type { GameId } from "../../settings/games.ts";
import type { ShownModel } from "../../turntable/shown-model.ts";
import type { ModelReference } from "../catalogue/hero-record.ts";
import { CHANNELS } from "../dat/layout.ts";
import { readable, readStoredModel } from "../disc-models.ts";

/** `slots` has each battle motion slot's clip, or -1. */
export type ModelFile = { pkx: Uint8Array; model: ModelData; slots: number[] };

/**
 * The animation count goes along so that slots can be matched to clips the model has.
 */
export function modelFile(pkx: Uint8Array): ModelFile {
  const model = parseModel(pkx);
  return { pkx, model, slots: slotClips(pkx, model.animations.length) };
}

export const readModelFile = (rom: string, game: GameId, label: string, model: ModelReference): ModelFile =>
  modelFile(readable(readStoredModel(rom, label, model), model, game));

/** Without the disc's own texels, which are views of the whole file. */
export const shownModel = ({ model }: ModelFile): ShownModel => ({
  ...model,
  textures: model.textures.map(({ disc, ...texture }) => texture),
});

/**
 * Falls back to the first animation when none is marked idle, and to -1 when there are none.
 */
export const idleOf = ({ motions, animations }: ModelData): number =>
  motions.find(({ kind }) => kind === "idle")?.index ?? (animations.length ? 0 : -1);

/** A trainer's battle model, held at the first frame of its idle. */
export function readTrainer(rom: string, game: GameId, file: string): PosedModel {
  const read = readModelFile(rom, game, "This trainer", { file });
  const { pkx, model, slots } = read;
  const shown = shownModel(read);
  // An empty slot list counts as -1, which sends the choice on to `idleOf`.
  const [first = -1] = slots;
  const idle = first >= 0 ? first : idleOf(model);
  if (idle < 0) return { model: shown, clip: null };
  // Frames lie one after another, so the first is the front of each list: 50 joints of 9 channels
  // make 450 values. Materials take four values a frame and alphas one.
  const { fps, values, materials, alphas } = parseClip(pkx, idle);
  const clip = {
    frames: 1,
    fps,
    values: values.slice(0, model.joints.length * CHANNELS),
    materials: materials.map((track) => ({ ...track, values: track.values.slice(0, 4) })),
    alphas: alphas.map((track) => ({ ...track, values: track.values.slice(0, 1) })),
    particleKeys: [],
  };
  return { model: shown, clip };
}
