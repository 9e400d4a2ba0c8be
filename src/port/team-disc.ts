import { attempt } from "../main/files/files.ts";
import { activeGame, config } from "../main/preferences.ts";
import { asError, refused } from "../main/tasks/task-error.ts";
import { allFields } from "../settings/game-fields.ts";
import { validateRom } from "./disc-check.ts";

/** Colosseum's disc, whichever game is chosen: later generations are made from it, for XD too. */
export function teamDisc(reader = "The team builder reads its Pokémon"): string {
  const rom = allFields(config).colosseum?.rom;
  if (rom) return validTeamDisc(rom);
  throw refused(
    `${reader} from Pokémon Colosseum's disc. Choose Colosseum on the Play page and set up its disc first.`,
  );
}

function validTeamDisc(rom: string): string {
  try {
    return validateRom(rom, "colosseum");
  } catch (thrown) {
    const error = asError(thrown);
    // The settings have the chosen game's disc alone.
    if (activeGame().id !== "colosseum") {
      const place = "on the Play page, with Colosseum chosen";
      error.message = error.message.replace("under Settings → Manage game → Your disc file", place);
    }
    throw error;
  }
}

/** The disc that names what saves and Generation 3 parties have. XD's does without the other: both number it alike. */
export function partyDisc(reader?: string): string {
  const xd = allFields(config).xd?.rom;
  return attempt(() => teamDisc(reader)) || (xd && attempt(() => validateRom(xd, "xd"))) || teamDisc(reader);
}
