import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { pathToFileURL } from "node:url";
import { ROOT } from "./setup.mjs";

/** The folders of `src`, from the ground up. A folder takes values and types only from those before it. */
export const FLOORS = [
  // Pure: bytes and records in, records out.
  "assets",
  "formats",
  "generations",
  "learnsets",
  "rules",
  "settings",
  // What the two processes stand on.
  "main",
  "page",
  "turntable",
  // The road to a played game.
  "port",
  "saves",
  "build",
  "play",
  // The features.
  "packs",
  "pokedex",
  "teams",
  "trades",
  "integrations",
  "jukebox",
  "heroes",
  "online",
  "story",
  "pokemon",
  // Start-up, the state record, the answers and the page's entry: only these know every feature.
  "app",
];

/** Static, dynamic and style imports, of types too. */
const IMPORT =
  /^(?:import|export)\s+(?:[^";]*?\sfrom\s+)?"(\.[^"]+)"|\bimport\("(\.[^"]+)"\)|^@import\s+"(\.[^"]+)"/gm;

/** Only these floors speak to Electron itself; its double stands in for it in every other floor's tests. */
const WITH_ELECTRON = ["main", "app"];
const ELECTRON = /\b(?:from\s+|(?:import|require|mock)\(\s*)"electron"/;

const floorOf = (path: string): string => path.split(sep)[0]!;

/** What a file, named from `src`, does against the order. A test may import whatever the project has. */
export function breaches(file: string, text: string): string[] {
  const own = FLOORS.indexOf(floorOf(file));
  if (own < 0) return [`${file} lies on no floor: name its folder in tools/floors.ts.`];
  if (ELECTRON.test(text) && !WITH_ELECTRON.includes(floorOf(file))) {
    return [`${file} speaks to Electron itself: ask src/main, or in a test world/electron.ts.`];
  }
  if (file.endsWith(".test.ts")) return [];
  return [...text.matchAll(IMPORT)]
    .map(([, ...paths]) => join(dirname(file), paths.find(Boolean)!))
    .filter((target) => floorOf(target) === ".." || FLOORS.indexOf(floorOf(target)) > own)
    .map((target) => `${file} imports ${target}, which isn't below it.`);
}

function allBreaches(source: string): string[] {
  return readdirSync(source, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.(ts|css)$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .flatMap((file) => breaches(relative(source, file), readFileSync(file, "utf8")));
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? "").href) {
  const found = allBreaches(join(ROOT, "src"));
  for (const line of found) console.error(line);
  if (found.length) process.exitCode = 1;
}
