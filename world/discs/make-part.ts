/** Run apart: keeps what one `*.disc.ts` puts on both discs in a folder. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { serialize } from "node:v8";
import type { OnDisc } from "./disc-part.ts";

const [file = "", folder = ""] = process.argv.slice(2);
const { onDisc }: { onDisc: OnDisc } = await import(pathToFileURL(file).href);
for (const game of ["colosseum", "xd"] as const)
  writeFileSync(join(folder, game), serialize(await onDisc(game)));
