/*
 * Checks which certificates and proxy the textures' installer is given, with the system's answers
 * and the player's environment variables replaced. The launcher is opened once on a temporary
 * folder, and mocks and variables are put back at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { session } from "../../world/electron.ts";
import { openLauncher } from "../../world/port/open-launcher.ts";
import { OWN_CERTIFICATE, systemCertificates } from "../../world/servers/certificates.ts";
import { readText } from "../main/files/files.ts";
import { installerEnv } from "./hd-visuals.ts";

const home = mkdtempSync(join(tmpdir(), "hd-visuals-"));
beforeAll(() => openLauncher(home));
afterAll(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * The pack has no address of its own, so the one in its first part is used to ask for the proxy.
 */
const archive = { url: "https://host.invalid/a.zip", sha256: "", size: 1 };
const pack = { version: "1", folder: "x", sha256: "", size: 1, unpacked: 1, parts: [archive] };

test("the installer trusts whom the system trusts, and whom the player named", async () => {
  const { system, restore } = systemCertificates();
  onTestFinished(restore);
  system.push(OWN_CERTIFICATE);
  const named = join(home, "named.pem");
  // Any text will do, as the test just looks for it in the joined file.
  writeFileSync(named, "the player's own");
  vi.stubEnv("SSL_CERT_FILE", named);
  const { SSL_CERT_FILE = "" } = await installerEnv(pack);
  for (const one of ["the player's own", OWN_CERTIFICATE]) expect(readText(SSL_CERT_FILE)).toContain(one);
});

// A player's own proxy beats the system's, and a SOCKS one is not passed on.
test.each([
  ["PROXY proxy.invalid:8080; DIRECT", undefined, "http://proxy.invalid:8080"],
  ["PROXY proxy.invalid:8080", "http://own.invalid:1", "http://own.invalid:1"],
  ["SOCKS5 proxy.invalid:1080", undefined, undefined],
  ["DIRECT", undefined, undefined],
])("where the system says %j and the player %j, textures come over %j", async (system, own, expected) => {
  vi.spyOn(session.defaultSession, "resolveProxy").mockResolvedValue(system);
  // Undefined removes the variable, so a proxy set where the tests run can't slip in.
  vi.stubEnv("HTTPS_PROXY", own);
  expect((await installerEnv(pack)).HTTPS_PROXY).toBe(expected);
});
