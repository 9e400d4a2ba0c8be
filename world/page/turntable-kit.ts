/** Runs in the page: hands tests the turntable, the pages' parts and the makers of models, as `kit`. */
import { html, render } from "lit-html";
import * as THREE from "three";
import { parseClip, parseModel } from "../../src/formats/models/hsd-model.ts";
import * as states from "../../src/page/parts/page-states.ts";
import * as sprites from "../../src/page/parts/sprite-tile.ts";
import { stage } from "../../src/page/parts/stage.ts";
import * as stats from "../../src/page/parts/stat-bar.ts";
import * as types from "../../src/page/parts/type-pill.ts";
import { decodeHdImages } from "../../src/turntable/page/hd-images.ts";
import { createLighting } from "../../src/turntable/page/hsd-material.ts";
import { createModelMeshes } from "../../src/turntable/page/model-meshes.ts";
import { createViewer, type ViewerOptions } from "../../src/turntable/page/model-viewer.ts";
import { createStageView } from "../../src/turntable/page/stage-view.ts";
import { smallBody } from "../models/bodies.ts";
import { type EmitterSpec, effectSection, flame } from "../models/effects.ts";
import { colosseumModel } from "../models/model.ts";
import * as plain from "../models/read-models.ts";
import { sceneFile } from "../models/scene.ts";

const made = {
  THREE,
  ...{ html, render, stage, ...states, ...sprites, ...stats, ...types },
  ...{ parseClip, parseModel, flame, ...plain },
  ...{ createLighting, createModelMeshes, createStageView, decodeHdImages },

  /** The small body, read from a file with that effect on its first joint. */
  withEffect: (root: EmitterSpec) =>
    parseModel(
      colosseumModel({ scene: sceneFile(smallBody()), particles: effectSection([{ joint: 0, root }]) }),
    ),

  /** An empty page of the launcher to draw on, shown in place of the Play page. */
  emptyPage(): HTMLElement {
    const page = Object.assign(document.createElement("section"), { className: "page" });
    document.getElementById("viewport")?.replaceChildren(page);
    document.documentElement.dataset.page = "pokedex";
    for (const element of document.querySelectorAll("body > .over-art")) element.classList.remove("over-art");
    return page;
  },

  /** A viewer at the window's top left. */
  viewer(options: ViewerOptions = {}, width = 200, height = 200) {
    const holder = document.body.appendChild(document.createElement("div"));
    holder.style = `position: fixed; z-index: 9; top: 0; left: 0; width: ${width}px; height: ${height}px`;
    const canvas = holder.appendChild(Object.assign(document.createElement("canvas"), { tabIndex: 0 }));
    return { ...createViewer(canvas, options), canvas };
  },

  /** A picture's size, and its pixel at a place given in parts of it. */
  async picture(url: string | null) {
    const image = Object.assign(new Image(), { src: url });
    await image.decode();
    const { width, height } = image;
    const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true })!;
    context.drawImage(image, 0, 0);
    const at = (x: number, y: number) => [...context.getImageData(x * width, y * height, 1, 1).data];
    return { width, height, at };
  },

  async frames(count: number): Promise<void> {
    for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame);
  },
};

export type Kit = typeof made;
Object.assign(globalThis, { kit: made });
