import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { atRest, openLauncher } from "../shell/drive.ts";
import { ROOT } from "./setup.mjs";

/** Where there is no display, the launcher opens unseen and leaves a picture of its page. */

const [app, ...args] = process.argv.slice(2);
const picture = join(ROOT, "shots/launcher.png");
mkdirSync(join(ROOT, "shots"), { recursive: true });
const launcher = await openLauncher({ app, args, ownData: true });
await atRest(launcher.page);
await launcher.page.screenshot({ path: picture });
await launcher.close();
console.log(
  `There is no display here. The launcher opened unseen and left a picture of its page:\n${picture}`,
);
