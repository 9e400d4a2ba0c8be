import { log } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { gameCardsDirectory } from "../saves/card-folders.ts";
import { listSlots } from "../saves/slots/slots.ts";
import { allFields } from "../settings/game-fields.ts";
import { type GameId, ids } from "../settings/games.ts";

/** What is the player's own, wherever it lies: no cleanup removes it. */

type Games = ReturnType<typeof allFields>;

/** The discs, ROMs and other files the player chose. */
export function playerFiles(every: Games = allFields(config)): string[] {
  const { pbrDisc, usumRom, bonusDisc, ecardFolder, gba } = config;
  const discs = Object.values(every).flatMap((game) => [game.rom, game.previousInstall?.rom]);
  const linked = Object.values(gba.sockets).flatMap((socket) => [socket.rom, socket.save]);
  const files = [...discs, pbrDisc, usumRom, bonusDisc, ecardFolder, gba.bios, ...linked];
  return files.filter((file): file is string => Boolean(file));
}

/** Where a game's memory cards lie, with a card that no longer reads as a save among them. */
export const cardFolders = (games: readonly GameId[] = ids()): string[] =>
  games.flatMap((game) => [gameCardsDirectory(game), ...listSlots(game).map(({ directory }) => directory)]);

const told = new Set<string>();

/** Says once a run that a file was left in a folder that else went. */
export function logKeptRom(file: string): void {
  if (told.has(file)) return;
  told.add(file);
  log(`Left ${file} where it is: the launcher never deletes your game discs, ROMs or the files you chose.`);
}
