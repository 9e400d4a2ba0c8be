import "../world/alone.ts";
import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import useScratch from "../world/scratch.ts";
import { buildLauncher } from "./build.ts";
import type { Row } from "./measuring.ts";

/**
 * `npm run bench`: how the launcher stands against its goals. `-- --json` prints the list; names of files
 * in tools/bench run only those.
 */

const self = fileURLToPath(import.meta.url);
const folder = join(import.meta.dirname, "bench");
const args = process.argv.slice(2);

/** Runs what a file exports under its own name. */
async function measure(name: string): Promise<Row[]> {
  const file: Record<string, () => Row[] | Promise<Row[]>> = await import(
    pathToFileURL(join(folder, `${name}.ts`)).href
  );
  return file[name]!();
}

/** Each file has a process and a temporary folder to itself, so that none feels what another left behind. */
function measureApart(name: string): Row[] {
  process.stderr.write(`Measuring ${name}…\n`);
  const output = execFileSync(process.execPath, [...process.execArgv, self, "--only", name], {
    encoding: "utf8",
    stdio: ["ignore", "pipe", "inherit"],
  });
  return JSON.parse(output.slice(output.lastIndexOf("\n[") + 1)) as Row[];
}

function print(rows: readonly Row[]): void {
  const width = Math.max(...rows.map((row) => row.name.length));
  console.log(`${"".padEnd(width)}  measured  at most`);
  for (const { name, value, goal } of rows) {
    const late = value > goal ? "  over its goal" : "";
    console.log(`${name.padEnd(width)}  ${value.toFixed(2).padStart(8)}  ${String(goal).padStart(7)}${late}`);
  }
}

if (args[0] === "--only") {
  const removeScratch = useScratch();
  console.log(`\n${JSON.stringify(await measure(args[1]!))}`);
  removeScratch();
  process.exit();
}

const files = readdirSync(folder).map((file) => basename(file, ".ts"));
const wanted = args.filter((arg) => !arg.startsWith("--"));
await buildLauncher();
const rows = files.filter((name) => !wanted.length || wanted.includes(name)).flatMap(measureApart);
if (args.includes("--json")) console.log(JSON.stringify(rows, null, 2));
else print(rows);
