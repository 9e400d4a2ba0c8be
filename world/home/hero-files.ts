/** Run apart: keeps the heroes' models that a game's first play makes from its disc, in the launcher's own way. */
import { join } from "node:path";
import { fieldModels, rides } from "../../src/heroes/play/hero-files.ts";
import type { GameId } from "../../src/settings/games.ts";

const [game, rom, folder] = process.argv.slice(2) as [GameId, string, string];
await fieldModels({ rom, game, root: join(folder, game === "xd" ? "hero-field" : "hero-snag") });
await rides({ rom, game, root: join(folder, `hero-vehicles-${game}`) });
