import { config } from "../main/preferences.ts";
import { refused } from "../main/tasks/task-error.ts";
import { allFields } from "../settings/game-fields.ts";
import { validateRom } from "./disc-check.ts";

/** Colosseum's disc, whichever game is chosen: XD's Pokémon, moves and items carry its numbers. */
export function teamDisc(reader = "The team builder reads its Pokémon"): string {
  const rom = allFields(config).colosseum?.rom;
  if (rom) return validateRom(rom, "colosseum");
  throw refused(
    `${reader} from Pokémon Colosseum's disc. Choose Colosseum on the Play page and set up its disc first.`,
  );
}
