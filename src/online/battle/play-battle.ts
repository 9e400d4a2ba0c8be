import { setTimeout as sleep } from "node:timers/promises";
import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { busy, pushActivity, slots, stopActive } from "../../main/tasks/task-slots.ts";
import { exclusive, playLabel } from "../../main/tasks/tasks.ts";
import { play } from "../../play/play.ts";
import type { Installation } from "../../play/run.ts";
import { refuseBesideGameFromBefore } from "../../saves/presence.ts";
import { broadcastOnline } from "../online-state.ts";
import type { ReplaySession } from "../replays/replay-session.ts";
import { type BattleRecord, current, inBattle } from "./battle-record.ts";
import type { Session } from "./session.ts";

/** The game's runs for a battle or a replay, from the first to the end of its record. */

/** Milliseconds. */
const LOOK_AGAIN = 200;

/** Fails with the sentence given, or else while anything is under way. */
export function requireFree(notReady: string | null): void {
  if (notReady) throw new Error(notReady);
  if (busy() || inBattle()) throw new Error("Finish what the launcher is doing first.");
  refuseBesideGameFromBefore();
}

export function endBattle(battle: BattleRecord): void {
  battle.session?.close();
  if (current.battle === battle) current.battle = null;
  broadcastOnline();
}

async function runGame(
  battle: BattleRecord,
  session: Session | ReplaySession,
  installation: Installation,
  port: number,
): Promise<void> {
  battle.playing = true;
  try {
    await play(installation, {
      port,
      looks: session.looks,
      rules: session.battleRules,
      calledOff: () => session.closing,
    });
  } finally {
    battle.playing = false;
  }
}

/** Waits for any other task, as the other player's game does for this one; false when none is needed any more. */
async function mayPlay(battle: BattleRecord, session: Session | ReplaySession): Promise<boolean> {
  while (await session.needsGame()) {
    const taskFirst = busy() || slots.preparingTools;
    if (taskFirst !== battle.taskFirst) {
      battle.taskFirst = taskFirst;
      broadcastOnline();
    }
    if (!taskFirst) return true;
    await sleep(LOOK_AGAIN);
  }
  return false;
}

/** Never fails: nobody waits for it, so the page and the log tell why a game couldn't be played. */
export async function playBattle(battle: BattleRecord, session: Session | ReplaySession): Promise<void> {
  // The room pairs players by the version it was told of, and the player may update the game while waiting.
  const installation = { repo: config.repo };
  try {
    const port = await session.attachGame();
    while (await session.again()) {
      if (!(await mayPlay(battle, session))) continue;
      try {
        await exclusive("play", playLabel(), () => runGame(battle, session, installation, port), true);
      } catch (error) {
        // A game can fail as it closes, with its battle played.
        if (await session.needsGame()) throw error;
      }
    }
  } catch (thrown) {
    const { message, activityLogged } = asError(thrown);
    if (!activityLogged) log(`✕ ${message}`);
    if (!session.closing) current.result ??= { message, opponent: battle.opponent };
  } finally {
    endBattle(battle);
    pushActivity();
  }
}

export function leaveRoom(): void {
  const { battle } = current;
  if (!battle) return;
  // The last game's result promises the next one.
  if (battle.status === "between") current.result = null;
  if (battle.session) battle.session.closing = true;
  // Between a battle's games the player may have started a build, which is not ours to stop.
  if (!battle.playing || !stopActive()) endBattle(battle);
}
