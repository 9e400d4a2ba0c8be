import { showPresence } from "../../integrations/discord/play-presence.ts";
import { showWindow } from "../../main/window/window.ts";
import { broadcastOnline } from "../online-state.ts";
import { gameBuild } from "../party/game-build.ts";
import { type BattleRecord, current, type Preview } from "./battle-record.ts";
import { type Announcement, decidingWins, type Player } from "./battle-start.ts";
import {
  battleOutcome,
  desyncVersions,
  type Outcome,
  setOutcome,
  watchedOutcome,
  watchedSetOutcome,
} from "./outcomes.ts";
import type { GameEnd, Session } from "./session.ts";

/** How long each player has to pick with team preview. */
const PICK_SECONDS = 90;

function noteSet(battle: BattleRecord, { bestOf, game, wins, side, rules, players }: Announcement): void {
  const names = players.map(({ name }) => name);
  const opponent = side === null ? null : (names[1 - side] ?? null);
  Object.assign(battle, { bestOf, game, wins, side, rules, players: names, opponent });
}

/** `ofSet`: one of several games. */
function outcomeOf(battle: BattleRecord, result: GameEnd, ofSet: boolean, goesOn: boolean): Outcome | null {
  if (battle.role === "watcher") {
    const message = watchedOutcome(result, battle.players, battle.bestOf > 1 ? battle.game : null);
    return message ? { message } : null;
  }
  const outcome = battleOutcome(result, battle.side, ofSet ? battle.game : null, !goesOn);
  if (!outcome || result.reason !== "desync") return outcome;
  return { message: `${outcome.message} ${desyncVersions(gameBuild(), battle.opponentVersion)}` };
}

/** Keeps a room's battle record up with its session, and the page with the record. */
export function watchSession(battle: BattleRecord, session: Session): void {
  const watching = battle.role === "watcher";
  const tell = (outcome: Outcome | null): void => {
    if (outcome) current.result = { ...outcome, opponent: battle.opponent };
    broadcastOnline();
  };

  session.on("preview", (preview) => {
    noteSet(battle, preview);
    const { rules } = preview;
    const shown = ({ name, party }: Player) => ({ name, party });
    const players: Preview["players"] = [shown(preview.players[0]), shown(preview.players[1])];
    battle.status = "picking";
    battle.preview = { players, size: rules.size, picked: null, deadline: Date.now() + PICK_SECONDS * 1000 };
    current.result = null;
    broadcastOnline();
    // The game that waited in the stadium closes, and the picks are made here.
    showWindow();
  });
  session.on("start", (start) => {
    noteSet(battle, start);
    battle.status = watching ? "watching" : "battling";
    battle.preview = null;
    if (battle.bestOf > 1) current.result = null;
    broadcastOnline();
    showPresence();
  });
  session.on("peer", (state, side) => {
    battle.peerLost = state === "lost" && (side ?? true);
    broadcastOnline();
  });
  session.on("own", (state) => {
    battle.offline = state === "lost";
    // The room doesn't repeat who came back meanwhile. A player hears it from the other one.
    if (watching) battle.peerLost = false;
    broadcastOnline();
  });
  session.on("watchers", (count) => {
    battle.watchers = count;
    broadcastOnline();
  });
  session.on("end", (result) => {
    const ofSet = battle.bestOf > 1 && result.reason === "over" && !session.over;
    const goesOn = ofSet && !decidingWins(battle, result.winner ?? null);
    battle.status = goesOn ? "between" : "ended";
    if (session.over) battle.peerLost = battle.offline = false;
    // A host who waited in the stadium looks at the game, which closes.
    if (result.reason === "dropped" && !battle.game) showWindow();
    tell(outcomeOf(battle, result, ofSet, goesOn));
  });
  session.on("set", (set) => {
    battle.status = "ended";
    battle.wins = set.wins;
    battle.peerLost = battle.offline = false;
    tell(watching ? { message: watchedSetOutcome(set, battle.players) } : setOutcome(set, battle.side));
  });
}
