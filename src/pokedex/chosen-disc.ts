import { config } from "../main/preferences.ts";
import { validateRom } from "../port/disc-check.ts";

/** The chosen game's disc; fails with the disc check's sentence. */
export const chosenDisc = (): string => validateRom(config.rom, config.game);
