import { dirname, join } from "node:path";
import { attempt, namesIn } from "../../main/files/files.ts";
import type { GameId } from "../../settings/games.ts";
import { namedBy, readSide, type SideFile } from "../belongings.ts";
import { backupsWith } from "./backup-list.ts";

export type FoundSide = SideFile & { data: Uint8Array };

/** Where a side file may lie: on its card, on the game's other cards, and in the backups, the newest first. */
function* foldersWith(name: string, card: string, backups: string): Generator<string> {
  yield card;
  const cards = dirname(card);
  for (const other of namesIn(cards)) yield join(cards, other);
  for (const id of backupsWith(name, backups)) yield join(backups, id, "files");
}

/** What a save that comes to a card names, wherever on this computer it is. */
export function findSides(
  game: GameId,
  copies: readonly Uint8Array[],
  { card, backups }: { card: string; backups: string },
): FoundSide[] {
  return namedBy(game, copies).flatMap((file): FoundSide[] => {
    for (const folder of foldersWith(file.name, card, backups)) {
      const data = attempt(() => readSide(folder, game, file.kind, file.id));
      if (data) return [{ ...file, data }];
    }
    return [];
  });
}
