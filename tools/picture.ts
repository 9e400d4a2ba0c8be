import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { openLauncher } from "../shell/drive.ts";

/** Where there is no display, the launcher opens unseen and leaves a picture of its page. */

const picture = resolve("shots/launcher.png");
mkdirSync("shots", { recursive: true });
const launcher = await openLauncher({ args: process.argv.slice(2), ownData: true });
await launcher.page.screenshot({ path: picture });
await launcher.close();
console.log(
  `There is no display here. The launcher opened unseen and left a picture of its page:\n${picture}`,
);
