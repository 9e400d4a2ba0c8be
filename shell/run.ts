import Module from "node:module";
import { resolve } from "node:path";
import { runApp } from "./app.ts";
import * as electron from "./electron.ts";

/** `node run.cjs <application folder> [arguments]`, in place of `electron <application folder> [arguments]`. */

const [node = "", , folder = ".", ...args] = process.argv;

type Load = (request: string, ...rest: unknown[]) => unknown;
const modules = Module as unknown as { _load: Load };
const load = modules._load;
modules._load = (request, ...rest) => (request === "electron" ? electron : load(request, ...rest));

process.argv = [node, folder, ...args];
runApp(resolve(folder), args);
