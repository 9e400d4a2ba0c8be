/*
 * Plays a saved replay through the same battle record and `playBattle` call that hold the
 * launcher's one battle, and passes the player's controls on to it. Every check that can refuse a
 * replay runs before the battle record is made, so a refusal leaves nothing half begun. The
 * session's events then keep the shared `current` state up to date, and the controls find the
 * session again through that state.
 */
import { basename } from "node:path";
import { dressPlayers } from "../../heroes/online/online-looks.ts";
import { showPresence } from "../../integrations/discord/play-presence.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame } from "../../main/preferences.ts";
import { requireBattleDiscs } from "../../packs/expansion/play-packs.ts";
import { numberOf, recordOf } from "../../rules/values.ts";
import { get } from "../../settings/games.ts";
import { beginBattle, current } from "../battle/battle-record.ts";
import { playBattle, requireFree } from "../battle/play-battle.ts";
import { broadcastOnline } from "../online-state.ts";
import { gameBuild, gameCan, sessionFeatures } from "../party/game-build.ts";
import { gameMissing } from "../party/readiness.ts";
import type { Replay } from "./replay-file.ts";
import { read } from "./replay-folder.ts";
import { ReplaySession, replayOutcome } from "./replay-session.ts";

/**
 * A replay of one game needs that same game active, while one of a room for both needs only a game
 * that can do crossplay. The discs are checked for each game of the set, not just the first.
 */
function requirePlayable({ cross, game, games }: Replay): void {
  if (!cross && game !== activeGame().id) {
    throw new Error(
      `That replay is of a battle in ${get(game).shortName}. Choose that game on the Play page to watch it.`,
    );
  }
  if (cross && !gameCan().crossplay) {
    throw new Error(
      "That replay is of a room for both games, which this version of the game can't play. Update it from the Play page.",
    );
  }
  for (const { start } of games) requireBattleDiscs(start.rules);
}

/** Starts a replay as the launcher's one battle. */
export function watchReplay(file: string): void {
  const tooOld = "This version of the game can't play replays yet. Update it from the Play page.";
  // `??` reaches the version check only when no game is missing, so a missing game is told first.
  requireFree(gameMissing() ?? (gameCan().replays ? null : tooOld));
  const replay = read(file);
  requirePlayable(replay);

  const { cross, rules, games, players, version, set } = replay;
  const name = basename(file);
  // Another build doesn't stop the replay: it only marks the battle record, the outcome's message
  // and the log line.
  const sameBuild = gameBuild(cross).build === replay.build;
  const session = new ReplaySession(replay, {
    features: sessionFeatures(cross),
    dress: dressPlayers,
  });
  const battle = beginBattle({
    session,
    status: "replay",
    role: "replay",
    rules,
    bestOf: games.length > 1 ? replay.bestOf : 1,
    players,
    game: games[0].game,
    replay: { file, name, version, sameBuild, set },
  });
  // Listeners go on before `playBattle`, so that the first "start" isn't missed.
  session.on("progress", broadcastOnline);
  session.on("start", (game) => {
    battle.game = game;
    // In a set, the result of the game before would otherwise stay while the next one plays.
    current.result = null;
    showPresence();
  });
  session.on("end", (end) => {
    current.result = { message: replayOutcome(end, replay, sameBuild), opponent: null };
  });

  broadcastOnline();
  const other = `, saved with another version of the game (${version || "unknown"})`;
  log(`Watching the replay ${name}${sameBuild ? "" : other}.`);
  void playBattle(battle, session);
}

export type ReplayControl =
  /** Turn 0 is the start; without an `index`, in the game that plays. */
  | { action: "seek"; turn: number; index?: number }
  | { action: "speed"; value: number }
  | { action: "pause"; value: boolean };

export function replayControl(control: unknown): void {
  const session = current.battle?.session;
  // A control that arrives after the replay, or during a live battle, is dropped without an error.
  if (!(session instanceof ReplaySession)) return;
  const { action, turn, index, value } = recordOf(control);
  if (action === "seek") session.seek(numberOf(turn), Number.isInteger(index) ? Number(index) : undefined);
  else if (action === "speed") session.setSpeed(numberOf(value));
  else if (action === "pause") session.setPaused(Boolean(value));
}
