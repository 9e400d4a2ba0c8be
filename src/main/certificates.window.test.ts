/*
 * Plays a proxy that looks into HTTPS: a plain server takes the launcher's tunnels and hands them
 * to an HTTPS server with a certificate of its own. Two marker files set the order between the
 * processes: the one that lists certificates writes `asked`, then blocks until the test writes
 * `told`. In between, the page must still get an answer; afterwards a WebSocket connection must
 * come through.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { OWN_CERTIFICATE } from "../../world/servers/certificates.ts";
import { openOnLoopback } from "../../world/servers/server.ts";

/** Newer versions of Node answer so, where the system takes as long as it takes the file `told` to come. */
const slowSystem = (asked: string, told: string): string => `
  const { existsSync, writeFileSync } = require("node:fs");
  require("node:tls").getCACertificates = (list) => {
    if (list === "default") return [];
    writeFileSync(${JSON.stringify(asked)}, "");
    while (!existsSync(${JSON.stringify(told)})) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
    return [${JSON.stringify(OWN_CERTIFICATE)}];
  };
`;

test("the launcher answers while the system still finds out whom it trusts; then the room opens", async () => {
  const folder = mkdtempSync(join(tmpdir(), "certificates-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [asked, told, system] = [join(folder, "asked"), join(folder, "told"), join(folder, "system.cjs")];
  writeFileSync(system, slowSystem(asked, told));

  let visitors = 0;
  const inside = createHttpsServer({ key: OWN_CERTIFICATE, cert: OWN_CERTIFICATE });
  new WebSocketServer({ server: inside }).on("connection", () => visitors++);
  // The tunnel is granted whatever host it names, so an address under `.invalid`, which never
  // resolves, still leads to `inside`.
  const inspector = createServer().on("connect", (_, socket) => {
    socket.on("error", () => {}).write("HTTP/1.1 200 OK\r\n\r\n");
    // The HTTPS server takes the socket as a new connection and does the TLS handshake on it.
    inside.emit("connection", socket);
  });
  const { address, close } = await openOnLoopback(inspector);
  // Sockets that were handed on aren't the server's any more, which would wait for them.
  onTestFinished(() => void close());

  const world = await livedInWorld(folder);
  onTestFinished(world.close);
  const { page, main, ...launcher } = await openLauncher({
    ...world,
    env: { ...world.env, TEKO_TELEMETRY_URL: "https://rooms.invalid" },
    args: [`--proxy-server=${address}`],
  });
  onTestFinished(launcher.close);
  // Set in the running main process, so it only reaches processes that are started from now on.
  await main.evaluate((_electron, file) => {
    process.env.NODE_OPTIONS = `--require=${file}`;
  }, system);

  // Not waited for, since the next steps have to happen while it is under way.
  await page.evaluate('void teko.onlineTrade("open").catch(() => {})');
  await expect.poll(() => existsSync(asked)).toBe(true);
  expect(await page.evaluate("teko.state().then(({ config }) => config.game)")).toBe("colosseum");
  writeFileSync(told, "");
  // Counted only after handshake and upgrade, so the certificate was accepted.
  await expect.poll(() => visitors).toBe(1);
});
