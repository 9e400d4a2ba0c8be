import { attempt } from "../main/files/files.ts";
import { config } from "../main/preferences.ts";
import { refused } from "../main/tasks/task-error.ts";
import { allFields } from "../settings/game-fields.ts";
import type { GameId } from "../settings/games.ts";
import { validateRom } from "./disc-check.ts";

/** Colosseum's disc, whichever game is chosen: later generations are made from it, for XD too. */
export function teamDisc(reader = "The team builder reads its Pokémon"): string {
  const rom = allFields(config).colosseum?.rom;
  if (rom) return validateRom(rom, "colosseum");
  throw refused(
    `${reader} from Pokémon Colosseum's disc. Choose Colosseum on the Play page and set up its disc first.`,
  );
}

/**
 * Whether a game can play later generations: XD's are made from Colosseum's disc. One that is chosen and can't be read
 * counts too, as what a save is given mustn't change with a drive that sleeps or is unplugged.
 */
export const hasLater = (game: GameId): boolean =>
  game === "colosseum" || Boolean(allFields(config).colosseum?.rom);

/** The disc that names what saves and Generation 3 parties have. XD's does without the other: both number it alike. */
export function partyDisc(reader?: string): string {
  const xd = allFields(config).xd?.rom;
  return attempt(() => teamDisc(reader)) || (xd && attempt(() => validateRom(xd, "xd"))) || teamDisc(reader);
}
