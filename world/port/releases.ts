import { cpSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { writeFiles } from "../files.ts";
import { usumConverter } from "../packs/converters.ts";
import type { WorldServer } from "../servers/server.ts";
import { makeLanguagePack, makeTexturePack } from "./downloads.ts";
import { makePort, type WorldPort } from "./port.ts";

/** What the launcher's patches change in every port of this world. */
const PATCHES: Record<string, string> = {
  "port-launcher.patch": `diff --git a/game/launcher.c b/game/launcher.c
new file mode 100644
--- /dev/null
+++ b/game/launcher.c
@@ -0,0 +1 @@
+const char *launcher_patch = "patched by the launcher";
diff --git a/tools/unit_cache.py b/tools/unit_cache.py
new file mode 100644
--- /dev/null
+++ b/tools/unit_cache.py
@@ -0,0 +1 @@
+"""Keeps compiled parts of the game between builds."""
`,
  "port-launcher-libc.patch": `diff --git a/tools/link.py b/tools/link.py
--- a/tools/link.py
+++ b/tools/link.py
@@ -1,4 +1,4 @@
-LIBC = '/lib/x86_64-linux-gnu/libc.so.6'
+LIBC = 'libc.so.6'
 
 
 def link(objects, link_cwd):
`,
};

/**
 * What is shipped with the launcher, with this world's own pins: the scripts, the port's patches, and the
 * data files given by name.
 */
export function makeResources(folder: string, data: Record<string, unknown> = {}): string {
  cpSync(join(import.meta.dirname, "../../scripts"), join(folder, "scripts"), { recursive: true });
  for (const [name, patch] of Object.entries(PATCHES)) writeFileSync(join(folder, "scripts", name), patch);
  writeFiles(join(folder, "scripts"), usumConverter());
  mkdirSync(join(folder, "data"), { recursive: true });
  for (const [name, content] of Object.entries(data)) {
    writeFileSync(join(folder, "data", name), JSON.stringify(content));
  }
  return folder;
}

/** A launcher release of this world: the port, HD textures and languages of both games, all of it real. */
export function makeReleases(
  folder: string,
  server: WorldServer,
  data: Record<string, unknown> = {},
  port: WorldPort = makePort(join(folder, "port")),
): { port: WorldPort; resources: string } {
  const french = makeLanguagePack(server);
  const resources = makeResources(join(folder, "resources"), {
    "game-release.json": port.release(),
    "xd-release.json": port.release("xd"),
    "texture-pack.json": makeTexturePack(server, "teko-upscale-4x"),
    "xd-texture-pack.json": makeTexturePack(
      server,
      "xd-upscale-4x",
      ["tex1_8x8_000000000000000a_6.png"],
      ["tex1_8x8_000000000000000b_6.png"],
    ),
    "pbr-texture-pack.json": makeTexturePack(server, "pbr-upscale-4x"),
    "usum-texture-pack.json": makeTexturePack(server, "usum-upscale-4x"),
    "language-packs.json": { release: "language-packs-1", packs: [french] },
    "xd-language-packs.json": { release: "language-packs-1", packs: [french] },
    ...data,
  });
  return { port, resources };
}
