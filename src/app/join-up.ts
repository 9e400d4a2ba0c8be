/*
 * Hands functions of the upper parts of the program to three lower ones that take them as
 * arguments: the event sender, the task hooks and the additions to play. `joinUp` starts no task
 * itself; it only registers, so it has to run before anything relies on one of these hooks.
 */
import { compilerCrashSite } from "../build/failed-alike.ts";
import { hintedError } from "../build/failures.ts";
import { endOldVersionRemoval } from "../build/old-versions.ts";
import { buildToolsFolder } from "../build/tools/prepare-tools.ts";
import { heroModels } from "../heroes/play/hero-models.ts";
import { storyColors } from "../heroes/play/story-colors.ts";
import { playAsStoryHero } from "../heroes/play/story-hero.ts";
import { startPresence, stopPresence, takePresenceLine } from "../integrations/discord/play-presence.ts";
import { stopWindowMusic } from "../jukebox/jukebox-window.ts";
import { giveSoundtrack } from "../jukebox/soundtrack.ts";
import { sendEventsTo } from "../main/events.ts";
import { useTaskHooks } from "../main/tasks/task-hooks.ts";
import { sendToPage } from "../main/window/window.ts";
import { current, inBattle } from "../online/battle/battle-record.ts";
import { coopAdditions } from "../online/coop/story-coop.ts";
import { broadcastOnline } from "../online/online-state.ts";
import { packAdditions } from "../packs/play-additions.ts";
import { usePlayAdditions } from "../play/play-additions.ts";
import { gbaLink } from "../pokemon/gba/gba-link.ts";
import { installed } from "../port/versions/versions.ts";
import { giveStoryEdits } from "../story/edits/story-play.ts";
import { syncWaitingTrades, tradesIdle, watchSave } from "../trades/trade-timer.ts";
import { desk } from "../trades/trades.ts";

/** Tells the lower floors what they need of those that stand on them. */
export function joinUp(): void {
  sendEventsTo(sendToPage);
  useTaskHooks({
    hintedError,
    compilerCrashSite,
    buildToolsFolder,
    installed,
    endOldVersionRemoval,
    broadcastOnline,
    inBattle,
    // `desk()` is called at each settlement and not while joining, so nothing is asked of the
    // trades this early.
    settleTrades: (game, replaced, change) => desk().settle(game, replaced, change),
    onPresence: takePresenceLine,
  });
  // Later keys win in an object literal: a co-op addition replaces a pack's of the same name, and
  // the entries named below replace both.
  usePlayAdditions({
    ...packAdditions,
    ...coopAdditions,
    heroModels,
    storyHero: playAsStoryHero,
    storyColors,
    storyEdits: giveStoryEdits,
    tradesIdle,
    watchSave,
    syncTrades: syncWaitingTrades,
    gbaLink,
    stopMusic: stopWindowMusic,
    soundtrack: giveSoundtrack,
    // Passes on a function, so the presence can read `current.battle` as it is at that moment and
    // not as it was at the start. Outside a battle it gets null.
    startPresence: (since, battle) => startPresence(since, battle ? () => current.battle : null),
    stopPresence,
  });
}
