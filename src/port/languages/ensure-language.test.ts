/*
 * Runs `ensureLanguage` against a test server and a temporary data folder, and checks the result
 * through the activity log, the play's environment and the errors. The first test is one sequence:
 * the pack installed early on is later made to look outdated, then deleted, so its steps can't be
 * reordered. The second needs only a checkout folder with a reader source in it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makeReleases } from "../../../world/port/releases.ts";
import { startServer } from "../../../world/servers/server.ts";
import { useFolders } from "../../main/folders.ts";
import { activityLog } from "../../main/logs/log.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { ensureLanguage, gameReadsLanguages, languageFolder } from "./ensure-language.ts";
import { environment } from "./language-packs.ts";

test("the chosen language is downloaded before the first play in it, or the play says what to do", async () => {
  const folder = mkdtempSync(join(tmpdir(), "language-"));
  const server = await startServer();
  useFolders({ data: join(folder, "data"), resources: makeReleases(folder, server).resources });
  useConfig(readPreferences({ game: "xd" }));
  const logged = () => activityLog.snapshot().map(({ text }) => text);

  await ensureLanguage({ language: "en" });
  await ensureLanguage({ language: "pt" });
  // An empty log shows that neither call got past `needsInstall`, since a download is logged
  // before it starts.
  expect(logged()).toEqual([]);
  await ensureLanguage({ language: "fr" });
  // Finds the marker with the catalog's `sha256` and returns before logging, so the list below
  // holds one download, not two.
  await ensureLanguage({ language: "fr" });
  expect(logged()).toEqual([
    "Downloading the Français language pack (0.0 MB).",
    "The Français language pack is ready.",
  ]);
  const place = join(folder, "data/languages-xd/fr");
  expect(environment({ language: "fr" }, languageFolder())).toEqual({ TEKO_LANGUAGE: place });

  // A newer launcher brings a newer pack.
  server.serve("/fr.zip", { status: 404 });
  // Only the marker changes: its `sha256` no longer matches the catalog, so a download is tried,
  // while the pack's own files stay usable.
  writeFileSync(join(place, ".release"), '{"version":"0.9","sha256":"older"}');
  await ensureLanguage({ language: "fr" });
  expect(logged().at(-1)).toBe(
    "Couldn't download the new Français language pack (The language pack download returned HTTP 404): the game plays with the one it has.",
  );

  // The server still answers 404, but with no folder to fall back on the same failure now rejects.
  rmSync(place, { recursive: true });
  await expect(ensureLanguage({ language: "fr" })).rejects.toThrow(
    "Couldn't download the Français language pack (The language pack download returned HTTP 404). Check your connection, or choose English under Settings → Gameplay.",
  );
  await server.close();
  rmSync(folder, { recursive: true });
});

test("XD's texts need a newer reader than Colosseum's", () => {
  const checkout = mkdtempSync(join(tmpdir(), "reader-"));
  expect(gameReadsLanguages(checkout, "colosseum")).toBe(false);
  mkdirSync(join(checkout, "host"));
  // Contains `teko_language` but not `teko_language_open`, which is enough for Colosseum only.
  writeFileSync(join(checkout, "host/language.c"), "int teko_language(void);");
  expect([gameReadsLanguages(checkout, "colosseum"), gameReadsLanguages(checkout, "xd")]).toEqual([
    true,
    false,
  ]);
  writeFileSync(join(checkout, "host/language.c"), "int teko_language_open(void);");
  expect(gameReadsLanguages(checkout, "xd")).toBe(true);
  rmSync(checkout, { recursive: true });
});
