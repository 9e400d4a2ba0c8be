/*
 * Furnishes a home with backup folders, two for each game. Each pass writes a save into the
 * backup's `files` folder, reads it back to hash it, and puts the manifest beside that folder, so
 * the manifest doesn't list itself.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Furnish } from "../home/furnishing.ts";
import { sha256 } from "../port/downloads.ts";
import { putSave } from "./cards.ts";
import { playedSave } from "./played.ts";
import { TRAINERS } from "./pokemon.ts";

const MADE = [
  { game: "colosseum", reason: "manual", createdAt: "2025-11-08T16:12:40.000Z" },
  { game: "xd", reason: "manual", createdAt: "2025-11-15T10:47:05.000Z" },
  { game: "colosseum", reason: "after-play", createdAt: "2025-11-21T20:31:18.000Z" },
  { game: "xd", reason: "after-play", createdAt: "2025-11-23T18:05:52.000Z" },
] as const;

/** Two backups of each card, as earlier evenings left them. */
export const furnish: Furnish = ({ home, cards }) => {
  for (const { game, reason, createdAt } of MADE) {
    // Colons and dots become dashes, so 16:12:40.000Z turns into 16-12-40-000Z. Six hex digits of
    // the time's own hash follow, which keeps the id the same on every run.
    const id = `${createdAt.replace(/[:.]/g, "-")}-${sha256(createdAt).slice(0, 6)}`;
    const backup = join(home, "Teko Launcher Backups", id);
    const copy = putSave(join(backup, "files"), game, playedSave(game));
    const files = readdirSync(copy).map((name) => ({ name, hash: sha256(readFileSync(join(copy, name))) }));
    const manifest = {
      version: 1,
      reason,
      createdAt,
      source: cards[game],
      trainer: TRAINERS[game].name,
      files,
    };
    writeFileSync(join(backup, "manifest.json"), JSON.stringify(manifest, null, 2));
  }
  return undefined;
};
