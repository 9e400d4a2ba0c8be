/*
 * Takes the launcher into a battle as host, joiner or watcher, and sends the player's picks once a
 * preview is there. The three ways in share one path: checks that need no battle come first, then
 * `enter` claims the battle, has a seat found, follows and records its session, knocks, and leaves
 * the rest to `playBattle`. They share `current.battle`, which can be replaced or cleared during
 * any wait, so `enter` looks again before it fills the record or passes on an error.
 */
import { dressPlayers, playerLook } from "../../heroes/online/online-looks.ts";
import { log } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { requireBattleDiscs } from "../../packs/expansion/play-packs.ts";
import { type RoomRules, validPick, withoutTimers } from "../../rules/formats.ts";
import { formatRoomCode, parseRoomCode } from "../../rules/room-code.ts";
import { roomRules } from "../../settings/online-setup.ts";
import { broadcastOnline } from "../online-state.ts";
import { partyFor } from "../party/battle-party.ts";
import { gameBuild, gameCan, myOnlineVersions, sessionFeatures } from "../party/game-build.ts";
import { readPartyFacts } from "../party/party-facts.ts";
import { gameMissing, onlineReadiness } from "../party/readiness.ts";
import type { Origin } from "../replays/replay-file.ts";
import { recordReplay } from "../replays/replays.ts";
import { isCrossBuild } from "../rooms/builds.ts";
import { compare } from "../rooms/online-versions.ts";
import { lookup } from "../rooms/room-list.ts";
import type { RoomRow } from "../rooms/room-rows.ts";
import { type BattleRecord, beginBattle, current } from "./battle-record.ts";
import { watchSession } from "./follow-session.ts";
import { endBattle, playBattle, requireFree } from "./play-battle.ts";
import { type PlayerHello, PlayerSession } from "./player-session.ts";
import type { Session, SessionOptions } from "./session.ts";
import { WatcherSession } from "./watcher-session.ts";

/** Create, Join and Watch, and the picks of team preview. Each fails with the sentence the player reads. */

/** The code as it is shown. */
export type Entered = { code: string };

/** What is known of a room beforehand, and the session that `knock` takes into it. */
type Seat = Partial<BattleRecord> & {
  session: Session;
  rules: RoomRules;
  /**
   * Shapes the session's features, the hello and the replay, but stays out of the battle's record:
   * `enter` takes it out of the seat first.
   */
  cross: boolean;
  /**
   * Called only once the session is followed and recorded, so that nothing said on entering is
   * missed.
   */
  knock(): Promise<void>;
};

const sessionOptions = (rules: RoomRules, cross: boolean): SessionOptions => ({
  rules,
  features: sessionFeatures(cross),
  dress: dressPlayers,
});

const helloFor = (rules: RoomRules, cross: boolean): PlayerHello => ({
  name: config.online.trainer,
  ...gameBuild(cross),
  ...partyFor(rules, { cross }),
  look: playerLook(),
});

/**
 * Takes the launcher's one battle at once, so that a second press finds it taken, and Leave has something to leave
 * while the seat is still being found. Starts the game's runs.
 */
async function enter(
  role: Origin["role"],
  code: string | null,
  findSeat: (battle: BattleRecord) => Promise<Seat>,
): Promise<Entered> {
  const battle = beginBattle({ role, code });
  // Compares the record itself, not its role or code: leaving and entering the same room again
  // makes a new record, and a slow search for the old one must not touch it.
  const isLeft = (): boolean => current.battle !== battle;
  broadcastOnline();
  try {
    const { knock, cross, session, ...known } = await findSeat(battle);
    if (!isLeft()) {
      // Fills the record in place, because `isLeft` and the `knock` functions hold on to this very
      // object.
      Object.assign(battle, { session, ...known });
      watchSession(battle, session);
      recordReplay(session, role, cross);
      broadcastOnline();
      await knock();
      broadcastOnline();
      // Not awaited: the caller gets its code on entering, not when the battle is over.
      void playBattle(battle, session);
    }
  } catch (error) {
    // Whoever has left need not hear what became of it.
    if (!isLeft()) {
      endBattle(battle);
      throw error;
    }
  }
  // Read from the record, not from the parameter, which is null for a host; `knock` has stored the
  // room's code by then.
  return { code: formatRoomCode(battle.code) };
}

function codeIn(text: unknown): string {
  const code = parseRoomCode(text);
  if (!code) throw new Error("A room code looks like KQ7-M2D.");
  return code;
}

/** Fails unless this game can play what the room plays. */
function requireFit(room: RoomRow): void {
  const fit = compare(room, myOnlineVersions());
  if (!fit.ok) throw new Error(fit.detail);
  requireBattleDiscs(room.rules);
}

export async function createRoom(): Promise<Entered> {
  requireFree(onlineReadiness());
  return enter("host", null, async (battle) => {
    await readPartyFacts();
    const can = gameCan();
    const { crossplay, fairy, bestOf, listed } = config.online;
    // Needs both the player's wish and the game's ability: with crossplay switched on but a game
    // that lacks it, this is false, and session and hello are made for the same build.
    const cross = crossplay && can.crossplay;
    const wanted = roomRules({ ...config.online, fairy: fairy && can.fairy });
    const rules = can.timers ? wanted : withoutTimers(wanted);
    requireBattleDiscs(rules);
    const hello = helloFor(rules, cross);
    const session = new PlayerSession(sessionOptions(rules, cross));
    const knock = async (): Promise<void> => {
      battle.code = await session.host(hello, { bestOf, listed });
      // The session is already being followed while `host` is awaited, so the status may have
      // moved on; one that is at "picking" by now must not fall back to "waiting".
      if (battle.status === "connecting") battle.status = "waiting";
      log(`Room ${formatRoomCode(battle.code)} is open. Waiting for a challenger.`);
    };
    return { session, rules, bestOf, cross, knock };
  });
}

export async function joinRoom(text: unknown): Promise<Entered> {
  requireFree(onlineReadiness());
  // Read before `enter`, so a mistyped code fails without a battle having begun.
  const code = codeIn(text);
  return enter("joiner", code, async () => {
    // Neither waits for the other, but both must be done before the hello is made; if either
    // fails, so does joining.
    const [room] = await Promise.all([lookup(code), readPartyFacts()]);
    if (room.status !== "waiting") throw new Error("That battle has already started.");
    requireFit(room);
    const { rules, bestOf, name, version } = room;
    const cross = isCrossBuild(room.build);
    const hello = helloFor(rules, cross);
    const session = new PlayerSession(sessionOptions(rules, cross));
    // An empty name or version becomes null, the record's value for one that is not known.
    const host = { opponent: name || null, opponentVersion: version || null };
    return { session, rules, bestOf, cross, ...host, knock: () => session.join(code, hello) };
  });
}

export async function watchRoom(text: unknown): Promise<Entered> {
  const tooOld = "This version of the game can't watch battles yet. Update it from the Play page.";
  // Whether the game can spectate matters only when `gameMissing` has nothing to report, so its
  // sentence comes before the one about an old version.
  requireFree(gameMissing() ?? (gameCan().spectate ? null : tooOld));
  const code = codeIn(text);
  return enter("watcher", code, async (battle) => {
    const room = await lookup(code);
    requireFit(room);
    const { rules, bestOf, name } = room;
    const cross = isCrossBuild(room.build);
    const session = new WatcherSession(sessionOptions(rules, cross));
    const knock = async (): Promise<void> => {
      const answer = await session.watch(code, gameBuild(cross));
      // As for a host, news that came in during the wait wins: the answer's status and players
      // count only while the battle is still connecting.
      if (battle.status === "connecting") {
        battle.status = answer.battling ? "watching" : "watch-waiting";
        battle.players = answer.players ?? battle.players;
      }
      log(`Watching room ${formatRoomCode(code)}.`);
    };
    // Until `watch` answers, the lookup's players are shown, or else the host's name beside an
    // empty seat.
    return { session, rules, bestOf, cross, players: room.players ?? [name, null], knock };
  });
}

export function pickPokemon(order: readonly number[]): void {
  const { session, preview, side } = current.battle ?? {};
  // A second pick, or one without a preview or a player's session, is dropped silently; only a
  // wrong choice is an error.
  if (!preview || preview.picked || !(session instanceof PlayerSession)) return;
  const picks = validPick(order, preview.players[side ?? 0].party, preview.size);
  if (!picks) throw new Error(`Choose ${preview.size} Pokémon.`);
  // Sent before `picked` is set: if sending throws, the preview stays open for another try.
  session.pick(picks);
  preview.picked = picks;
  broadcastOnline();
}
