const { join } = require("node:path");
const { commandLine } = require("electron").app;

/**
 * A packaged launcher refuses to start open to debuggers. With --driven it is asked without one, and whoever drives
 * it in a test comes in behind its back.
 */
const PORT = "remote-debugging-port";
const isDriven = commandLine.hasSwitch("driven") && commandLine.hasSwitch(PORT);
if (isDriven) commandLine.removeSwitch(PORT);
require(join(__dirname, "main.cjs"));
if (isDriven) commandLine.appendSwitch(PORT, "0");
