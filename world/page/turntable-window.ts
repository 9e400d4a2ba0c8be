import { join } from "node:path";
import { build } from "esbuild";
import { type PageWindow, pageWindows } from "./page-window.ts";

/** The launcher's real page, with its styles and its security policy, and the `kit` of turntable-kit.ts in it. */
export async function turntableWindows() {
  const entryPoints = [join(import.meta.dirname, "turntable-kit.ts")];
  const [windows, kit] = await Promise.all([
    // What it draws is compared pixel by pixel.
    pageWindows({ scale: 1 }),
    build({ entryPoints, bundle: true, format: "iife", write: false }),
  ]);
  return {
    ...windows,
    async open(): Promise<PageWindow> {
      const window = await windows.open();
      // Programs are compiled and pictures drawn by the processor here.
      window.page.setDefaultTimeout(30_000);
      // The loader of tools wraps the functions that they hand to the page in a helper of this name.
      await window.page.evaluate(`globalThis.__name = (run) => run; ${kit.outputFiles[0]!.text}`);
      return window;
    },
  };
}
