import { join } from "node:path";
import { build } from "electron-builder";
import { readRecord } from "../src/main/files/files.ts";
import { textOf } from "../src/rules/values.ts";
import { buildLauncher } from "./build.ts";
import { configuration } from "./package-configuration.ts";
import { ROOT } from "./setup.mjs";

/**
 * `npm run package`: the launcher as players get it, for the system it runs on, into `release`.
 * Electron's program is downloaded for it.
 */

const published = readRecord(join(ROOT, "src/integrations/data/publishing.json"));

await buildLauncher();
await build({ projectDir: ROOT, config: configuration(textOf(published?.repository)), publish: "never" });
