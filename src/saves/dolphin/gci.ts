import { dataView } from "../../formats/bytes.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { type GameId, get } from "../../settings/games.ts";
import { BLOCK, CARD_FILES, cardFileSize, exportName } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";
import { refusal } from "../files/refusal.ts";

/**
 * GCI files, in which the Dolphin emulator and save editors exchange GameCube saves: the memory card's directory
 * entry for a file, then the file's own bytes. Numbers are big-endian, text is Latin-1.
 */
const HEADER_SIZE = 0x40;
const STAT_SIZE = 108;
/** Public, and neither copied nor moved by the console. */
const PERMISSIONS = 0x1c;
/** The block where a file begins on an empty card, after the card's own. */
const FIRST_BLOCK = 5;

/** What an import writes: the card file, its status file, and who is in it. */
export type ConvertedGci = {
  game: GameId;
  name: string;
  title: string;
  data: Uint8Array;
  stat: Uint8Array;
  blocks: number;
  trainer: string;
  /** Nicknames. */
  party: string[];
  saveCount: number;
  /** How many newer copies of the save can't be read, so that the game loads an older one. */
  damaged: number;
};

export const gciSize = (game: GameId): number => HEADER_SIZE + cardFileSize(game);

function readText(bytes: Uint8Array, at: number, size: number): string {
  const text = String.fromCharCode(...bytes.subarray(at, at + size));
  const end = text.indexOf("\0");
  return end < 0 ? text : text.slice(0, end);
}

function writeText(bytes: Uint8Array, at: number, text: string): void {
  for (let i = 0; i < text.length; i++) bytes[at + i] = text.charCodeAt(i);
}

const grouped = (number: number): string => number.toLocaleString("en-US");

function wrongSize(game: GameId, size: number): Error {
  const what =
    size === cardFileSize(game)
      ? "This file is a raw save without the .gci header: save or export it from your save editor as a .gci file."
      : `This file is ${grouped(size)} bytes, where a .gci export is ${grouped(gciSize(game))}.`;
  const { blocks } = CARD_FILES[game];
  return refused(
    `Choose a ${get(game).name} .gci export (64-byte header and ${blocks} save blocks). ${what}`,
  );
}

/** Another game's or region's save: told by its header, whatever its size. */
function refuseOther(game: GameId, code: string, name: string): void {
  const { name: title, discId } = get(game);
  if (code === discId && name === CARD_FILES[game].name) return;
  // Colosseum's other releases may name the file their own way.
  const region = code.slice(0, 3) === discId.slice(0, 3) && code.slice(4) === "01" && code !== discId;
  if (region && (game === "colosseum" || name === CARD_FILES[game].name)) {
    const message = `This save is from another region's ${title}. The game here is the North American version (${discId}), so export a save from that version.`;
    throw refusal("OTHER_FILE", `another region's ${title} save`, message);
  }
  const message = `This is not a ${title} save. Choose the ${exportName(game)} save exported from Dolphin.`;
  throw refusal("OTHER_FILE", `not a ${title} save`, message);
}

/** The card and status files of a GCI file; `size` is the file's own where only its first part was read. */
export function convertGci(
  bytes: Uint8Array,
  game: GameId = "colosseum",
  size: number = bytes.length,
): ConvertedGci {
  if (bytes.length < HEADER_SIZE) throw wrongSize(game, size);
  const header = dataView(bytes);
  const count = header.getUint16(0x38);
  // Only a whole export has a header to judge by; anything else may be no GCI file at all.
  if (size === gciSize(game) || size === HEADER_SIZE + count * BLOCK) {
    refuseOther(game, readText(bytes, 0, 6), readText(bytes, 0x08, 32));
  }
  if (size !== gciSize(game)) throw wrongSize(game, size);
  const { name, blocks } = CARD_FILES[game];
  if (count !== blocks) {
    throw refused("The GCI block count does not match its save data. Export the save again from Dolphin.");
  }
  const data = bytes.subarray(HEADER_SIZE);
  const { trainer, party, count: saveCount, damaged } = loadedSave(game, data);
  const nicknames = party.flatMap((member) => (member ? [member.nickname] : []));
  const stat = statusFile(name, bytes);
  return {
    ...{ game, name, title: get(game).name, data, stat, blocks },
    ...{ trainer, party: nicknames, saveCount, damaged },
  };
}

/** The console's status record of a file, which the game keeps beside it. */
function statusFile(name: string, gci: Uint8Array): Uint8Array {
  const stat = new Uint8Array(STAT_SIZE);
  writeText(stat, 0, name);
  dataView(stat).setUint32(0x20, gci.length - HEADER_SIZE);
  stat.set(gci.subarray(0x28, 0x2c), 0x24); // time
  stat.set(gci.subarray(0x00, 0x06), 0x28); // game and maker code
  stat.set(gci.subarray(0x07, 0x08), 0x2e); // banner format
  stat.set(gci.subarray(0x2c, 0x34), 0x30); // icon address, format and speed
  stat.set(gci.subarray(0x3c, 0x40), 0x38); // comment address
  return stat;
}

/** Seconds since 2000 as the wall clock shows them: the console's clock knows no time zones. */
function consoleTime(time: Date): number {
  const [year, month, day] = [time.getFullYear(), time.getMonth(), time.getDate()];
  const shown = Date.UTC(year, month, day, time.getHours(), time.getMinutes(), time.getSeconds());
  return Math.max(0, (shown - Date.UTC(2000, 0, 1)) / 1000);
}

/** A GCI file of a card file that was last written at `savedAt`. */
export function makeGci(game: GameId, data: Uint8Array, savedAt: Date, stat?: Uint8Array | null): Uint8Array {
  const { name, blocks } = CARD_FILES[game];
  const gci = new Uint8Array(HEADER_SIZE + data.length);
  const header = dataView(gci);
  writeText(gci, 0x00, get(game).discId);
  header.setUint16(0x06, 0xff02);
  writeText(gci, 0x08, name);
  header.setUint32(0x28, consoleTime(savedAt));
  header.setUint32(0x2c, 0x40);
  header.setUint32(0x30, 0x5555aaaa);
  header.setUint8(0x34, PERMISSIONS);
  header.setUint16(0x36, FIRST_BLOCK);
  header.setUint16(0x38, blocks);
  header.setUint16(0x3a, 0xffff);
  // Colosseum's banner and icons are the same in every save, and its status file is stale.
  if (game !== "colosseum" && stat && stat.length >= 0x3c) {
    gci.set(stat.subarray(0x2e, 0x2f), 0x07);
    gci.set(stat.subarray(0x30, 0x38), 0x2c);
    gci.set(stat.subarray(0x38, 0x3c), 0x3c);
  }
  gci.set(data, HEADER_SIZE);
  return gci;
}
