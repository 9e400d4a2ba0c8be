import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

/** Builds the small application of this folder into a folder that the shell runs. */
export async function buildTestApp(outdir: string): Promise<void> {
  const source = import.meta.dirname;
  await build({
    entryPoints: [join(source, "main.ts"), join(source, "preload.ts")],
    bundle: true,
    platform: "node",
    external: ["electron"],
    outdir,
    outExtension: { ".js": ".cjs" },
  });
  copyFileSync(join(source, "package.json"), join(outdir, "package.json"));
}
