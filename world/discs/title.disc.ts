/*
 * Fills a game's disc with nothing beyond what `titleFiles` makes for it.
 */
import type { OnDisc } from "./disc-part.ts";
import { titleFiles } from "./title-logos.ts";

export const onDisc: OnDisc = (game) => ({ files: titleFiles(game) });
