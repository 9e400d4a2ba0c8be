/*
 * Fills the task hooks and play additions with answers that do nothing, so the code that calls
 * them can run by itself. Importing the module is enough, as its last line does this at once. A
 * test that needs a real answer then lays it over these with `withHooks` or `withAdditions`.
 */
import { hooks, type TaskHooks, useTaskHooks } from "../src/main/tasks/task-hooks.ts";
import { additions, type PlayAdditions, usePlayAdditions } from "../src/play/play-additions.ts";

/** Lets the lower floors run without the launcher above them: what they ask upwards does nothing. */

const nothing = (): void => {};
const done = async (): Promise<void> => {};

export function standAlone(): void {
  useTaskHooks({
    hintedError: () => null,
    compilerCrashSite: () => null,
    buildToolsFolder: () => "",
    installed: () => null,
    endOldVersionRemoval: done,
    broadcastOnline: nothing,
    inBattle: () => false,
    // The change itself still has to run and its result be returned; only the settling around it
    // is dropped.
    settleTrades: (_game, _replaced, change) => change(),
    onPresence: nothing,
  });
  usePlayAdditions({
    hostPokemon: nothing,
    modelTextures: nothing,
    expansion: nothing,
    hdSprites: nothing,
    heroModels: nothing,
    storyHero: nothing,
    storyColors: nothing,
    storyEdits: nothing,
    tradesIdle: nothing,
    gbaLink: nothing,
    coop: nothing,
    pictures: nothing,
    soundtrack: nothing,
    ensureModelAssets: done,
    ensureModelTextures: done,
    stopMusic: nothing,
    itemPictures: done,
    startPresence: nothing,
    stopPresence: nothing,
    // Gives back a function, not undefined, so the result can be called.
    watchSave: () => nothing,
    isGuest: () => false,
    hostLive: nothing,
    syncTrades: nothing,
  });
}

/**
 * Hooks not named in `some` stay as they are at the time of the call.
 */
export const withHooks = (some: Partial<TaskHooks>): void => useTaskHooks({ ...hooks, ...some });
export const withAdditions = (some: Partial<PlayAdditions>): void =>
  usePlayAdditions({ ...additions, ...some });

standAlone();
