/** How soon the launcher shows something, against an empty window of Electron's own. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { UNSEEN } from "../../world/launcher.ts";
import { electronProgram } from "../electron.ts";
import { firstRecord } from "../first-record.ts";
import type { Row } from "../measuring.ts";
import { ROOT } from "../setup.mjs";

const EMPTY = `const { app, BrowserWindow } = require("electron");
app.whenReady().then(async () => {
  await new BrowserWindow({ width: 1080, height: 760, frame: false }).loadURL("data:text/html,");
  console.log("loaded " + Date.now());
});`;

/** From Electron's start until an empty page has loaded. */
async function emptyWindow(electron: string): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "bench-empty-"));
  writeFileSync(join(folder, "package.json"), `{ "name": "empty", "version": "0", "main": "main.cjs" }`);
  writeFileSync(join(folder, "main.cjs"), EMPTY);
  const begun = Date.now();
  const empty = spawn(electron, [...UNSEEN, folder, `--user-data-dir=${join(folder, "data")}`]);
  const at = await new Promise<number>((loaded) => {
    let output = "";
    empty.stdout.on("data", (text) => {
      output += text;
      const [, when] = /loaded (\d+)\n/.exec(output) ?? [];
      if (when) loaded(Number(when));
    });
  });
  const ended = once(empty, "exit");
  empty.kill();
  await ended;
  return at - begun;
}

export async function start(): Promise<Row[]> {
  const electron = await electronProgram();
  // Where it is set, Node.js reads all certificates before anything else, which is no part of the launcher. Nor are
  // the saves and backups of whoever measures.
  const home = mkdtempSync(join(tmpdir(), "bench-home-"));
  const env = { NODE_EXTRA_CA_CERTS: undefined, HOME: home, XDG_DATA_HOME: undefined };
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < 9; run++) {
    times[0].push(await firstRecord(electron, [join(ROOT, "dist")], { env }));
    times[1].push(await emptyWindow(electron));
  }
  // The least of each is what whatever else the computer does has disturbed least.
  const value = Math.min(...times[0]) / Math.min(...times[1]);
  return [{ name: "From the start to the first record drawn, against an empty window", value, goal: 1.5 }];
}
