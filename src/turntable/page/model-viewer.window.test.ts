/*
 * Checks the viewer, and the stage view around it, by the pixels they put out and the resources
 * they report. Test bodies run in Node, while the functions given to `evaluate` run inside the
 * page, where `kit` builds the models and viewers. Such a function can't reach this module's
 * variables, so what it needs goes in as arguments and what it finds comes back as plain data or
 * stays behind a handle. Turning and zooming are read off the screen by polling the width of a red
 * square; the other drawing tests mostly read single pixels from snapshots.
 */
import { PNG } from "pngjs";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { EMITTER, QUAD } from "../../../world/models/effects.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import type { PageWindow } from "../../../world/page/page-window.ts";
import type { Kit } from "../../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../../world/page/turntable-window.ts";

/**
 * Exists in the page only: calling it outside a function that runs there would throw.
 */
declare const kit: Kit;

/**
 * Opened once and shared by the tests, which each take a window of their own from it.
 */
let windows: Awaited<ReturnType<typeof turntableWindows>>;
let window: PageWindow;
beforeAll(async () => {
  windows = await turntableWindows();
});
beforeEach(async () => {
  window = await windows.open();
});
afterEach(() => window.release());
afterAll(() => windows.close());

const SOON = { timeout: 20_000 };
const CLEAR = [0, 0, 0, 0];
const RED = [255, 0, 0, 255];

/** How many pixels of the middle row of the viewer at the top left are red on the screen. */
async function redWidth(): Promise<number> {
  // The strip is 200 pixels wide and one high, so its data is 800 bytes, four to a pixel. Only
  // every fourth byte, a pixel's red, is tested, together with the green after it.
  const { data } = PNG.sync.read(
    await window.page.screenshot({ clip: { x: 0, y: 100, width: 200, height: 1 } }),
  );
  return data.filter((_, at) => at % 4 === 0 && data[at]! > 240 && data[at + 1]! < 20).length;
}
/**
 * Polls because a turn or zoom shows only once a later frame is drawn. Being under 3 pixels off
 * passes, so two widths that a test must tell apart have to differ by more than that.
 */
const widthBecomes = (width: number) =>
  expect.poll(async () => Math.abs((await redWidth()) - width), SOON).toBeLessThan(3);

/**
 * Gives back a handle, so that later steps act on this same viewer in the page.
 */
const showRedSquare = () =>
  window.page.evaluateHandle(() => {
    const viewer = kit.viewer();
    viewer.setModel(kit.plainModel({ materials: [kit.material({ diffuse: [1, 0, 0] })] }), null);
    return viewer;
  });
/** The square's width at the home angles, where it is 200 / 1.3 wide when seen from the front. */
const AT_HOME = 139;

test("keys, dragging and the wheel turn and zoom, and a double click puts the view back", async () => {
  const { mouse, keyboard } = window.page;
  const viewer = await showRedSquare();
  await widthBecomes(AT_HOME);
  await mouse.move(50, 100);
  await mouse.down();
  // 45 pixels of dragging undo the home yaw: the square is then seen from the front, 200 / 1.3 =
  // 154 wide.
  await mouse.move(95, 100);
  await mouse.up();
  await widthBecomes(154);
  await mouse.wheel(0, 5000);
  // Seen from 2.2 times the home distance, the front view shrinks to 70 pixels.
  await widthBecomes(154 / 2.2);
  for (let i = 0; i < 5; i++) await keyboard.press("ArrowLeft");
  // The five presses add up to one radian, so 70 pixels narrow to about 38.
  await widthBecomes((154 / 2.2) * Math.cos(1));
  await mouse.dblclick(100, 100);
  await widthBecomes(AT_HOME);
  // A controller's button.
  await viewer.evaluate(({ canvas }) => canvas.click());
  // The click turns the model an eighth of a turn from the home yaw of 0.45, past the front view:
  // 154 * cos(0.335) is about 145, far enough from 139 to tell the two apart.
  await widthBecomes(154 * Math.cos(Math.PI / 4 - 0.45));
});

test("the picture comes back after a lost context, and a disposed viewer gives its context up", async () => {
  const viewer = await showRedSquare();
  await widthBecomes(AT_HOME);
  await viewer.evaluate(async ({ canvas }) => {
    const context = canvas.getContext("webgl2")!.getExtension("WEBGL_lose_context")!;
    // The timeout lets the event finish first. A browser restores a context only after the loss
    // has been dispatched and a listener has prevented its default, which the three.js renderer
    // does.
    const lost = new Promise((heard) => canvas.addEventListener("webglcontextlost", () => setTimeout(heard)));
    context.loseContext();
    await lost;
    const back = new Promise((heard) => canvas.addEventListener("webglcontextrestored", heard));
    context.restoreContext();
    await back;
  });
  await widthBecomes(AT_HOME);
  // The methods are taken off the viewer and called bare, which works because they don't use
  // `this`. The snapshot comes after the disposal, to show that it then gives null and doesn't
  // throw.
  const after = await viewer.evaluate(({ dispose, canvas, snapshot }) => {
    dispose();
    return [canvas.getContext("webgl2")!.isContextLost(), snapshot()];
  });
  expect(after).toEqual([true, null]);
});

test("a snapshot has no floor and leaves the canvas as it was; new texels and HD images are drawn", async () => {
  const found = await window.page.evaluate(async () => {
    const viewer = kit.viewer({ floor: true }, 300, 200);
    const model = () =>
      kit.plainModel({
        materials: [kit.material({ layers: [kit.layer()] })],
        textures: [kit.texture([[255, 0, 0, 255]])],
      });
    const middle = async () => (await kit.picture(viewer.snapshot())).at(0.5, 0.5);
    viewer.setModel(model(), null);
    // The second sample, at 0.88 of the height, lies below the square, where a floor left visible
    // would show.
    const still = await kit.picture(viewer.snapshot({ size: 64, yaw: 0, pitch: 0.5 }));
    // A lift of 1 lowers the model by its framing radius, which brings the square's top edge to
    // the middle: clear just above it at 0.45, red just below at 0.55.
    const lifted = await kit.picture(viewer.snapshot({ yaw: 0, pitch: 0, lift: 1 }));
    const canvas = [viewer.canvas.width, viewer.canvas.height];
    viewer.setTexels(0, [0, 255, 0, 255]);
    // Three values don't fit a texture of one texel, which has four, so this call is refused and
    // the green from the line before must stay.
    viewer.setTexels(0, [9, 9, 9]);
    const repainted = await middle();

    // In each group of four bytes `i & 2` holds for the third and fourth, which makes every pixel
    // opaque blue.
    const blue = new OffscreenCanvas(4, 4);
    blue.getContext("2d")!.putImageData(
      new ImageData(
        new Uint8ClampedArray(64).map((_, i) => (i & 2 ? 255 : 0)),
        4,
      ),
      0,
      0,
    );
    const withImage = async (image: Uint8Array) => {
      const hd = model();
      hd.textures[0]!.image = image;
      await kit.decodeHdImages(hd);
      viewer.setModel(hd, null);
      // The bitmap is kept here because its width is read only after the next model has replaced
      // this one. A closed ImageBitmap reports a width of 0, which shows that it was released.
      return { bitmap: hd.textures[0]!.bitmap, pixel: await middle() };
    };
    const sound = await withImage(new Uint8Array(await (await blue.convertToBlob()).arrayBuffer()));
    // Three bytes that are no image: the model must fall back to its own red texel.
    const broken = await withImage(Uint8Array.of(1, 2, 3));
    return {
      still: [still.width, still.at(0.5, 0.5), still.at(0.5, 0.88)],
      lifted: [lifted.at(0.5, 0.45), lifted.at(0.5, 0.55)],
      canvas,
      repainted,
      hd: [sound.pixel, sound.bitmap?.width, broken.pixel],
    };
  });
  expect(found).toEqual({
    still: [64, RED, CLEAR],
    lifted: [CLEAR, RED],
    canvas: [300, 200],
    repainted: [0, 255, 0, 255],
    hd: [[0, 0, 255, 255], 0, RED],
  });
});

test("a model that is shaded like the one before needs no new program, and its parts replace the other's", async () => {
  const found = await window.page.evaluate(async () => {
    // The count runs on over all three models, so equal counts mean that the second and third
    // linked nothing. The method is wrapped before the viewer exists, to catch its first program
    // too.
    let linked = 0;
    const { linkProgram } = WebGL2RenderingContext.prototype;
    WebGL2RenderingContext.prototype.linkProgram = function (program) {
      linked++;
      linkProgram.call(this, program);
    };
    const viewer = kit.viewer({ floor: true });
    const counts = [];
    for (const diffuse of [[1, 0, 0] as const, [0, 1, 0] as const, [0, 0, 1] as const]) {
      viewer.setModel(kit.plainModel({ materials: [kit.material({ diffuse: [...diffuse] })] }), null);
      // Geometries and textures are counted once they are drawn, so some frames must pass before
      // the usage is read.
      await kit.frames(3);
      const { geometries, textures } = viewer.usage();
      counts.push({ linked, held: geometries + textures });
    }
    WebGL2RenderingContext.prototype.linkProgram = linkProgram;
    return counts;
  });
  expect(found).toEqual([found[0], found[0], found[0]]);
});

test("a portrait is the top of what is seen, cut out by what it lets through, and is never drawn unasked", async () => {
  const found = await window.page.evaluate(async () => {
    const viewer = kit.viewer({ portrait: true }, 80, 80);
    const unseen = kit.square({ material: 1 });
    // Fifty times as large but with an alpha of 0: if the framing took it in, the visible square
    // would shrink to a speck.
    unseen.position = unseen.position.map((value) => value * 50);
    const materials = [
      kit.material({ xlu: true, alpha: 0.6, diffuse: [1, 0, 0] }),
      kit.material({ xlu: true, alpha: 0 }),
    ];
    viewer.setModel(kit.plainModel({ materials, shapes: [kit.square(), unseen] }), kit.plainClip(1));
    await kit.frames(3);
    // Read before the picture is asked for, since making that draws a frame of its own.
    const { frames } = viewer.usage();
    const { width, at } = await kit.picture(viewer.portraitPicture());
    return { frames, width, above: at(0.5, 0), top: at(0.5, 0.08), bottom: at(0.02, 0.98) };
  });
  // An alpha of 0.6 comes out as 0.6 * 255 = 153, with the red at full strength.
  expect(found).toEqual({
    frames: 0,
    width: 80,
    above: CLEAR,
    top: [255, 0, 0, 153],
    bottom: [255, 0, 0, 153],
  });
});

test("effects are framed with their model and drawn over it, and nothing of a model outlives the next", async () => {
  // The flags are passed in because the page's function can't see this module's imports.
  const found = await window.page.evaluate(
    async ([loops, opaque]) => {
      const viewer = kit.viewer();
      const green: [number, number, number] = [0, 255, 0];
      const colours: [number, typeof green][] = [0, 1].map((time) => [time, green]);
      // More quads than a batch holds at first, far from the body.
      const { particles } = kit.withEffect({
        flags: loops,
        rate: 200,
        translation: [0, 20, 0],
        children: [{ flags: opaque, size: [4, 4], colours }],
      });
      viewer.setModel(kit.plainModel({ particles }), null);
      const high = (await kit.picture(viewer.snapshot({ pitch: 0 }))).at(0.5, 0.25);

      const held = [0, 1, 2].map(() => {
        viewer.setModel(kit.withEffect(kit.flame(2)), null);
        viewer.snapshot();
        // The frame count grows with each drawing, so it is left out of the comparison.
        const { frames: _, ...resources } = viewer.usage();
        return resources;
      });
      return { high, held };
    },
    [EMITTER.loops, QUAD.opaque] as const,
  );
  expect(found.high).toEqual([0, 255, 0, 255]);
  expect(found.held[0]).toMatchObject({ geometries: 3, textures: 11 });
  expect(found.held[2]).toEqual(found.held[0]);
  expect(window.faults).toEqual([]);
});

test("a stage fades its model in, keeps the pause for its next viewer, and says when there is no 3D", async () => {
  const { page } = window;
  const stage = await page.evaluateHandle(() => {
    const root = kit.emptyPage();
    const heard: number[] = [];
    const view = kit.createStageView({
      id: "model",
      label: "The model",
      onFrame: (frame) => heard.push(frame),
    });
    const draw = (status?: Parameters<Kit["stage"]>[0]["status"]) =>
      kit.render(kit.stage({ view: view.element, types: ["Fire"], status }), root);
    // Draws the stage first, which also clears an earlier failure, then empties `heard` in place,
    // because the handle outside holds that same array. It is its own retry.
    function show(): void {
      draw();
      heard.length = 0;
      try {
        view.show(kit.plainModel(), kit.plainClip(600));
      } catch (error) {
        draw({ kind: "failed", text: String(error), retry: show });
      }
    }
    show();
    return { view, show, heard };
  });
  await page.waitForSelector("#model.ready");
  await page.waitForFunction(({ heard }) => heard.some((frame) => frame > 2), stage);

  // Pauses while a viewer is alive, then releases it. With `getContext` giving null the next
  // viewer can't start, and the real method is put back before the retry.
  await stage.evaluate(({ view, show }) => {
    view.setPaused(true);
    view.release();
    const { getContext } = HTMLCanvasElement.prototype;
    HTMLCanvasElement.prototype.getContext = () => null;
    show();
    HTMLCanvasElement.prototype.getContext = getContext;
  });
  await page
    .getByText("The 3D view couldn't start. Try again, or restart the launcher to reset its graphics.")
    .waitFor();
  expect(await barriers(page, ".stage")).toEqual([]);
  await page.getByRole("button", { name: "Try again" }).click();
  await page.waitForFunction(({ heard }) => heard.length > 4, stage);
  // Frames are still reported while paused, but each is frame 0, though the pause was set on a
  // viewer that is gone.
  expect(await stage.evaluate(({ heard }) => Math.max(...heard))).toBe(0);
  expect(await page.locator(".stage canvas").count()).toBe(1);
});
