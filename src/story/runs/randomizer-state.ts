/** What the save on the card is, against what the settings would make of a new one. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { config, supports } from "../../main/preferences.ts";
import { onlineFeatures } from "../../port/capabilities.ts";
import { currentSaveDirectory } from "../../saves/cards.ts";
import { saveRun } from "../../saves/stamps/run-stamp.ts";
import { type Run, runsEqual } from "../../settings/randomizer.ts";
import { runSummary } from "./spoilers.ts";

/** Whether the chosen game plays randomized runs at all. */
export function randomizerReady(repoReady: boolean): boolean {
  if (!repoReady || !supports("randomizer")) return false;
  const { repo, game } = config;
  return game === "colosseum"
    ? existsSync(join(repo, "host", "randomizer.c"))
    : onlineFeatures(repo).randomizer;
}

export function randomizerState(repoReady: boolean, planned: Run | null) {
  const { game } = config;
  const save = saveRun(currentSaveDirectory(), game);
  const ready = randomizerReady(repoReady);
  const offered = save.exists && (ready || !planned) && !runsEqual(save.run, planned);
  return {
    randomizerSave: save,
    randomizerReady: ready,
    randomizerApply: offered
      ? { revert: !planned, from: runSummary(save.run, game), to: runSummary(planned, game) }
      : null,
  };
}
