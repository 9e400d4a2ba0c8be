const { readFileSync } = require("node:fs");
const { join, resolve } = require("node:path");
const { app } = require("electron");

/** Runs the application whose folder the command line names, as Electron's own default application does. */

const folder = resolve(process.argv.slice(1).find((arg) => !arg.startsWith("-")) ?? ".");
const { name, version, main } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
app.setName(name);
// Electron's own default application calls these too; they are in no documentation.
Reflect.get(app, "setVersion").call(app, version);
Reflect.get(app, "setAppPath").call(app, folder);
require(join(folder, main));
