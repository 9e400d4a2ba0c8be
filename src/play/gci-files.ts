/*
 * Carries a save between a game's card folder and Dolphin's .gci format, in both directions. An
 * import reads a bounded part of the picked file and hands it to convertGci. An export checks the
 * card's .dat, builds the GCI bytes with a summary of the save, and leaves writing them to a
 * separate call once a place is chosen. No state is kept between calls.
 */
import { closeSync, existsSync, fstatSync, openSync, readFileSync, readSync, statSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import { writeWhole } from "../main/atomic-file.ts";
import { refused } from "../main/task-error.ts";
import { type GameId, get } from "../port/games.ts";
import { CARD_FILES, cardFileSize, RETAIL } from "../saves/card-files.ts";
import { type ConvertedGci, convertGci, gciSize, makeGci } from "../saves/gci.ts";
import { loadedSave } from "../saves/loaded-save.ts";
import { cardHooks } from "./card-hooks.ts";

const isGci = (path: string): boolean => extname(path).toLowerCase() === ".gci";

/** Reads a GCI file: never more than a save's worth, however large the file that was chosen. */
export function readGci(path: unknown, game: GameId = "colosseum"): ConvertedGci {
  // A path that exists nowhere makes statSync throw its own error, not this refusal.
  if (typeof path !== "string" || !isGci(path) || !statSync(path).isFile()) {
    throw refused("Choose a Dolphin .gci save file.");
  }
  const handle = openSync(path, "r");
  try {
    const { size } = fstatSync(handle);
    const bytes = new Uint8Array(Math.min(size, gciSize(game)));
    const read = readSync(handle, bytes);
    // With the buffer filled, the file's full size goes along, so convertGci can tell that a
    // longer file was cut. After a short read, the count really read replaces the size that fstat
    // gave.
    return convertGci(bytes.subarray(0, read), game, read < bytes.length ? read : size);
  } finally {
    closeSync(handle);
  }
}

/** A card's save for Dolphin. */
type ExportedSave = {
  gci: Uint8Array;
  title: string;
  trainer: string;
  party: string[];
  saveCount: number;
  damaged: number;
  /** Pokémon that stay behind: the GameCube game has fewer PC boxes. */
  extraBoxPokemon: number;
  retailBoxes: number;
};

const ADVICE = "Restore a backup from the Saves tab, then try again.";

export function readCardSave(folder: string, game: GameId = "colosseum"): ExportedSave {
  const { name } = CARD_FILES[game];
  const title = get(game).name;
  const file = join(folder, `${name}.dat`);
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats) throw refused(`There is no ${title} save to export yet.`);
  // The size comes from the file's stats, so a file of the wrong length is turned away before it
  // is read.
  if (stats.size !== cardFileSize(game)) {
    throw new Error(`This save is damaged: it isn't the size the game writes. ${ADVICE}`);
  }
  const data = readFileSync(file);
  const { plain, count, trainer, party, damaged } = loadedSave(game, data, ADVICE);
  const statFile = join(folder, `${name}.stat`);
  // The .stat file is optional: without one, makeGci gets null.
  const stat = existsSync(statFile) ? readFileSync(statFile) : null;
  // Empty party slots are dropped, and extraBoxPokemon is 0 when no hook is set.
  return {
    gci: makeGci(game, data, stats.mtime, stat),
    title,
    trainer,
    party: party.flatMap((member) => (member ? [member.nickname] : [])),
    saveCount: count,
    damaged,
    extraBoxPokemon: cardHooks.extraBoxPokemon?.(folder, plain, game) ?? 0,
    retailBoxes: RETAIL[game],
  };
}

/** Writes a GCI file where the player chose, and gives its path. */
export function writeGci(gci: Uint8Array, chosen: string): string {
  // "save" becomes "save.gci", while "save.GCI" stays as it is.
  const path = isGci(chosen) ? chosen : `${chosen}.gci`;
  const name = basename(path);
  // The dialog only asked before replacing the name that it gave.
  if (path !== chosen && existsSync(path)) throw refused(`${name} already exists. Choose another name.`);
  writeWhole(path, gci, { temporary: join(dirname(path), `.${name}.export-${process.pid}`) });
  return path;
}
