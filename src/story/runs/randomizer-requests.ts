/*
 * Answers the story channels' randomizer requests: a new seed, a readable spoiler log, and the
 * planned settings put into the current save. Both jobs that touch the save check their
 * preconditions first and throw a message for the player when one fails. Applying hands the
 * planned run and the game's log to applyRunToSave, then drops what was remembered of the old save
 * before the fresh state is answered.
 */
import { join } from "node:path";
import { load } from "../../generations/data-files.ts";
import type { Answers } from "../../main/bridge.ts";
import { openPath } from "../../main/desktop.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { readText } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, config, requireFeature } from "../../main/preferences.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { busy } from "../../main/tasks/task-slots.ts";
import { chosenDisc } from "../../pokedex/chosen-disc.ts";
import { pokedexList } from "../../pokedex/list/pokedex-list.ts";
import { settingsRun } from "../../pokedex/list/settings-ways.ts";
import { isPort } from "../../port/checkout.ts";
import { currentSaveDirectory } from "../../saves/cards.ts";
import { isRunning } from "../../saves/presence.ts";
import { forgetSpoilers } from "../../saves/slots/slots.ts";
import { saveRun, spoilerFile } from "../../saves/stamps/run-stamp.ts";
import { newSeed } from "../../settings/randomizer.ts";
import type { storyChannels } from "../story-channels.ts";
import { applyRunToSave } from "./apply-run.ts";
import { randomizerReady } from "./randomizer-state.ts";
import { runSummary, spoilerMatches, spoilerText } from "./spoilers.ts";

/**
 * With revert set the save went back to no run; backup only says whether one was made, not where.
 */
export type RandomizerApplied = { revert: boolean; frozenCount: number; backup: boolean };

/** The last generation's data names every later Pokémon, also while its own is off. */
const LATEST = 7;

async function showSpoilers(): Promise<void> {
  requireFeature("randomizer", "The randomizer");
  const { game } = config;
  const { run } = saveRun(currentSaveDirectory(), game);
  if (!run) throw new Error("Your save isn't a randomized run, so there are no spoilers to show.");
  const text = readText(spoilerFile(game)) ?? "";
  // A log of another run would name the wrong Pokémon, so the save's own run has to match before
  // anything is written.
  if (!spoilerMatches(text, run)) {
    throw new Error("Open your save in the game once first: the spoiler log is written when it loads.");
  }
  const { species, packs } = await pokedexList(chosenDisc());
  const later = Object.entries(load(LATEST).species).map(([national, { name }]) => ({
    national: Number(national),
    name,
  }));
  const file = join(dataFolder(), "Randomizer spoilers.txt");
  // The names from pokedexList come first because spoilerText takes the first match, so the later
  // generation's data only fills in numbers that the list lacks.
  writeWhole(file, spoilerText(text, { species: [...species, ...later], packs }, game));
  await openPath(file);
}

async function applyToSave(): Promise<RandomizerApplied> {
  requireFeature("randomizer", "The randomizer");
  const { id: game, shortName } = activeGame();
  // The game or a running task could write the same files, so neither may be active while the save
  // is changed.
  if (busy() || isRunning(game)) {
    throw new Error(`Close ${shortName} before changing your save's randomizer settings.`);
  }
  const planned = settingsRun();
  // Removing a run plans null and skips this check, so it also works with a game that isn't ready
  // for randomized runs.
  if (planned && !randomizerReady(isPort(config.repo, game))) {
    throw new Error("Update your game before applying randomizer settings to your save.");
  }
  const { frozenCount, backup } = await applyRunToSave(currentSaveDirectory(game), planned, {
    game,
    log: readText(spoilerFile(game)) ?? "",
  });
  // The save holds another run from here on, so the remembered one must go or later readers would
  // still get the old one.
  saveRun.invalidate();
  forgetSpoilers(game);
  log(
    planned
      ? `Applied randomizer settings to ${shortName}'s save (${runSummary(planned, game)}).`
      : `Removed randomizer settings from ${shortName}'s save (reverted to normal game).`,
  );
  return { revert: !planned, frozenCount, backup: backup !== null };
}

export const randomizerRequests = ({ state }: { state(): StateRecord }) =>
  ({
    "randomizer-new-seed": () => newSeed(),
    "randomizer-spoilers": showSpoilers,
    "randomizer-apply-to-save": async () => {
      // This has to finish before state() is called, or the answer would describe the save as it
      // was.
      const randomizerApplied = await applyToSave();
      return { ...state(), randomizerApplied };
    },
  }) satisfies Partial<Answers<typeof storyChannels>>;
