/** Run apart: keeps what one `*.home.ts` puts into a lived-in world in a folder. */
import { mkdirSync } from "node:fs";
import { pathToFileURL } from "node:url";
import { placesIn } from "../world.ts";
import { type Furnish, filesOf, pack } from "./furnishing.ts";

const [file = "", folder = ""] = process.argv.slice(2);
const { furnish }: { furnish: Furnish } = await import(pathToFileURL(file).href);
const places = placesIn(filesOf(folder));
for (const made of [places.downloads, places.data]) mkdirSync(made, { recursive: true });
pack(folder, await furnish(places));
