import { join } from "node:path";
import { app } from "electron";
import { servePage } from "../../src/main/window/page-origin.ts";

/** Serves the page to windows that tests open one by one; the last one's end isn't the program's. */

app.on("window-all-closed", () => {});
void app.whenReady().then(() => servePage(join(__dirname, "page")));
