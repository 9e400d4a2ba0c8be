import { join, parse } from "node:path";
import { recordOf, textOf } from "../rules/values.ts";

/** The controller sockets that can hold a Game Boy Advance; the first is the player's controller. */
export const SOCKETS = ["2", "3", "4"] as const;
export type Socket = (typeof SOCKETS)[number];

export const socketOf = (value: unknown): Socket | undefined =>
  SOCKETS.find((socket) => socket === value || Number(socket) === value);

/** The player's own files for the link: every socket here has a save, and perhaps the Game Pak it belongs to. */
export type GbaLinkFiles = { bios: string; sockets: Partial<Record<Socket, { save: string; rom: string }>> };

/** Where emulators keep a Game Pak's save. */
function defaultSave(rom: string): string {
  const { dir, name } = parse(rom);
  return join(dir, `${name}.sav`);
}

export function normalize(input: unknown): GbaLinkFiles {
  const saved = recordOf(input);
  const entries = recordOf(saved.sockets);
  const sockets: GbaLinkFiles["sockets"] = {};
  for (const socket of SOCKETS) {
    const entry = recordOf(entries[socket]);
    const rom = textOf(entry.rom);
    // Preferences from before sockets had saves named only the Game Pak.
    const save = textOf(entry.save) || (rom && defaultSave(rom));
    const isTaken = Object.values(sockets).some((other) => other.save === save);
    if (save && !isTaken) sockets[socket] = { save, rom };
  }
  return { bios: textOf(saved.bios), sockets };
}
