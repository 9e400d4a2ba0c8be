/** How soon the launcher shows something, against the browser it stands on. */
import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { flags } from "../../shell/browser.ts";
import { findChromium } from "../../shell/chromium.mjs";
import { openLauncher } from "../../shell/drive.ts";
import type { Row } from "../measuring.ts";

const EMPTY = `<!doctype html><script>
  addEventListener("load", () => fetch("/" + (performance.timeOrigin + performance.now())));
</script>`;

/** From the browser's start until an empty page has loaded. */
async function emptyPage(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "bench-browser-"));
  let loaded = (_at: number): void => {};
  const server = createServer((request, response) => {
    const at = Number(request.url?.slice(1));
    response.setHeader("content-type", "text/html").end(EMPTY);
    if (at) loaded(at);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const page = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const begun = Date.now();
  const browser = spawn(findChromium()!, flags({ folder, headless: true, switches: [] }, page), {
    stdio: "ignore",
  });
  const at = await new Promise<number>((done) => {
    loaded = done;
  });
  const ended = new Promise((done) => browser.once("exit", done));
  browser.kill();
  await ended;
  server.close();
  // The browser's helpers end a moment after it.
  await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 });
  return at - begun;
}

/** From the launcher's start until the first state record is drawn. */
async function firstRecord(): Promise<number> {
  const begun = Date.now();
  // Where it is set, Node.js reads all certificates before anything else, which is no part of the launcher.
  const env = { NODE_EXTRA_CA_CERTS: undefined };
  const launcher = await openLauncher({ env, undisturbed: 2500 });
  const at = await launcher.page.evaluate(() => {
    const [mark] = performance.getEntriesByName("first-record");
    return performance.timeOrigin + mark!.startTime;
  });
  await launcher.close();
  return at - begun;
}

export async function start(): Promise<Row[]> {
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < 9; run++) {
    times[0].push(await firstRecord());
    times[1].push(await emptyPage());
  }
  // The least of each is what whatever else the computer does has disturbed least.
  const value = Math.min(...times[0]) / Math.min(...times[1]);
  return [{ name: "From the start to the first record drawn, against an empty page", value, goal: 2 }];
}
