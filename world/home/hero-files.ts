/** Run apart: keeps the heroes' models that a game's first play makes from its disc, made by the built launcher itself. */
import { join } from "node:path";
import type { HeroFileOperations } from "../../src/heroes/play/hero-files.worker.ts";
import { useFolders } from "../../src/main/folders.ts";
import { jobWorker } from "../../src/main/workers/workers.ts";
import type { GameId } from "../../src/settings/games.ts";
import { DIST } from "../launcher.ts";

const [game, rom, folder] = process.argv.slice(2) as [GameId, string, string];
useFolders({ workers: join(DIST, "workers") });
const { ask } = jobWorker<HeroFileOperations>({ name: "hero-files", ended: "No hero's files were made." });
await ask("fieldModels", { rom, game, root: join(folder, game === "xd" ? "hero-field" : "hero-snag") });
await ask("rides", { rom, game, root: join(folder, `hero-vehicles-${game}`) });
