import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { type BuildOptions, type BuildResult, build, type Metafile, type Plugin } from "esbuild";
import { licenceNotices } from "./licences.ts";
import { ROOT } from "./setup.mjs";

/** Builds the launcher into `dist`, a folder that Electron runs as it is. */

const INCLUDE = /<!--\s*include\s+(\S+)\s*-->/g;

/** Puts a document together from the markup that each feature keeps in its own folder. */
export function assemble(file: string, outer: readonly string[] = []): string {
  if (outer.includes(file)) throw new Error(`${file} includes itself.`);
  if (!existsSync(file)) throw new Error(`${outer.at(-1)} includes ${file}, which doesn't exist.`);
  return readFileSync(file, "utf8").replace(INCLUDE, (_comment, name: string) =>
    assemble(resolve(dirname(file), name), [...outer, file]).trimEnd(),
  );
}

const common: BuildOptions = {
  bundle: true,
  charset: "utf8",
  // Their licences go into one file instead, made from what the bundles took in.
  legalComments: "none",
  metafile: true,
  // Half the text to read at each start; names stay, for the stacks in the players' logs.
  minifySyntax: true,
  minifyWhitespace: true,
  logLevel: "warning",
  sourcemap: "linked",
};

const forNode: BuildOptions = {
  ...common,
  platform: "node",
  format: "cjs",
  target: "node20",
  external: ["electron"],
  define: { "import.meta.dirname": "__dirname" },
  outExtension: { ".js": ".cjs" },
};
const forPage: BuildOptions = { ...common, platform: "browser", target: "chrome130" };

const LOADERS: BuildOptions["loader"] = { ".woff2": "file", ".svg": "dataurl" };

function copyData(source: string, dist: string): void {
  mkdirSync(join(dist, "data"), { recursive: true });
  for (const feature of readdirSync(source)) {
    const folder = join(source, feature, "data");
    if (!existsSync(folder)) continue;
    for (const name of readdirSync(folder).filter((entry) => /\.(json|txt)$/.test(entry))) {
      const target = join(dist, "data", name);
      if (existsSync(target)) throw new Error(`Two features have a data file named ${name}.`);
      cpSync(join(folder, name), target);
    }
  }
}

function writeManifest(root: string, dist: string): void {
  const { name, version, description } = JSON.parse(readFileSync(join(root, "package.json"), "utf8"));
  writeFileSync(join(dist, "package.json"), JSON.stringify({ name, version, description, main: "main.cjs" }));
}

/** A worker is any `….worker.ts`: the page's when it lies in a `page` folder, else the main process's. */
function workersIn(source: string, side: "page" | "main"): string[] {
  return readdirSync(source, { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".worker.ts") && file.split(sep).includes("page") === (side === "page"))
    .map((file) => join(source, file));
}

const workerEntries = (files: readonly string[]) =>
  files.map((file) => ({ in: file, out: basename(file, ".worker.ts") }));

const withoutElectron: Plugin = {
  name: "without-electron",
  setup: (bundler) =>
    bundler.onResolve({ filter: /^electron$/ }, () => ({ errors: [{ text: "A worker has no Electron." }] })),
};

export const buildWorkers = (
  files: readonly string[],
  outdir: string,
  more: BuildOptions = {},
): Promise<BuildResult> =>
  build({ ...forNode, entryPoints: workerEntries(files), outdir, plugins: [withoutElectron], ...more });

/** Of what the heroes' workers run: where that is the same, so are the files they make. */
export async function heroBuilder(source: string): Promise<string> {
  const workers = workersIn(join(source, "heroes"), "main");
  const { outputFiles = [] } = await buildWorkers(workers, source, { sourcemap: false, write: false });
  const hash = createHash("sha256");
  for (const { contents } of outputFiles) hash.update(contents);
  return hash.digest("hex").slice(0, 16);
}

const PRELOAD = /<link rel="modulepreload" href="main.js">/;

/** The browser would learn of the code that the entry shares with the later pages only once it has read the entry. */
function withPreloads(document: string, { outputs }: Metafile): string {
  const [, entry] = Object.entries(outputs).find(([file]) => basename(file) === "main.js")!;
  const shared = entry.imports.filter(({ kind }) => kind === "import-statement");
  const links = shared.map(({ path }) => `<link rel="modulepreload" href="${basename(path)}">`);
  return document.replace(PRELOAD, (own) => own + links.join(""));
}

/** The page alone: its document, scripts, styles and pictures. */
async function buildPage(outdir: string, source = join(ROOT, "src")): Promise<BuildResult[]> {
  mkdirSync(outdir, { recursive: true });
  const entry = join(source, "app/page/main.ts");
  const bundles = await Promise.all([
    build({
      ...forPage,
      format: "esm",
      splitting: true,
      metafile: true,
      entryPoints: [entry],
      // Said to be needed by every later page, all that the start needs stays in one file, not in one
      // for each set of pages that share a part of it: a request costs more than its bytes.
      inject: [entry],
      outdir,
      loader: LOADERS,
      assetNames: "fonts/[name]",
      external: ["assets/*"],
    }),
    build({
      ...forPage,
      format: "iife",
      entryPoints: workerEntries(workersIn(source, "page")),
      outdir: join(outdir, "workers"),
    }),
    // Runs before the first paint, so it can't be a module.
    build({ ...forPage, format: "iife", entryPoints: [join(source, "app/page/jukebox-window.ts")], outdir }),
  ]);
  const [{ metafile }] = bundles;
  // Each later page is given a copy of the styles, which the document has whole.
  for (const name of readdirSync(outdir)) if (/-\w+\.css(\.map)?$/.test(name)) rmSync(join(outdir, name));
  writeFileSync(
    join(outdir, "index.html"),
    withPreloads(assemble(join(source, "app/page/index.html")), metafile),
  );
  if (existsSync(join(source, "assets"))) {
    cpSync(join(source, "assets"), join(outdir, "assets"), { recursive: true });
  }
  return bundles;
}

export async function buildLauncher(root = ROOT, target = join(ROOT, "dist")): Promise<void> {
  const source = join(root, "src");
  // A launcher may be running from the last build, so the new one takes its place in one go.
  const dist = `${target}.${process.pid}`;
  mkdirSync(join(dist, "page"), { recursive: true });
  const define = { ...forNode.define, "process.env.HERO_BUILDER": JSON.stringify(await heroBuilder(source)) };
  const bundles = await Promise.all([
    build({
      ...forNode,
      entryPoints: { main: join(source, "app/main.ts") },
      outdir: dist,
      define,
    }),
    // Apart, so that no start has to read the updater library before the window stands.
    build({
      ...forNode,
      entryPoints: { updater: join(source, "integrations/updates/self-updater.ts") },
      outdir: dist,
    }),
    build({
      ...forNode,
      entryPoints: { preload: join(source, "app/preload.ts") },
      outdir: dist,
      sourcemap: false,
    }),
    buildWorkers(workersIn(source, "main"), join(dist, "workers"), { define }),
    buildPage(join(dist, "page"), source),
  ]);
  copyData(source, dist);
  if (existsSync(join(root, "scripts")))
    cpSync(join(root, "scripts"), join(dist, "scripts"), { recursive: true });
  cpSync(join(root, "changelog.json"), join(dist, "changelog.json"));
  const sources = bundles.flat().flatMap(({ metafile }) => Object.keys(metafile?.inputs ?? {}));
  writeFileSync(join(dist, "LICENSES.txt"), licenceNotices(sources));
  writeManifest(root, dist);
  rmSync(target, { recursive: true, force: true });
  renameSync(dist, target);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? "").href) {
  const begun = performance.now();
  try {
    await buildLauncher();
    console.log(`Built the launcher in ${Math.round(performance.now() - begun)} ms.`);
  } catch (error) {
    // esbuild has shown its own errors already.
    if (!(error instanceof Error && "errors" in error)) console.error(error);
    process.exitCode = 1;
  }
}
