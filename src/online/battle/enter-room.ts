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

type Seat = Partial<BattleRecord> & {
  session: Session;
  role: Origin["role"];
  rules: RoomRules;
  bestOf: number;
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

/** Makes the battle's record, has `knock` ask the room, and starts the game's runs. */
async function enter(
  seat: Seat,
  cross: boolean,
  knock: (battle: BattleRecord) => Promise<void>,
): Promise<Entered> {
  const battle = beginBattle(seat);
  watchSession(battle, seat.session);
  recordReplay(seat.session, seat.role, cross);
  try {
    broadcastOnline();
    await knock(battle);
  } catch (error) {
    endBattle(battle);
    throw error;
  }
  broadcastOnline();
  void playBattle(battle);
  return { code: formatRoomCode(battle.code) };
}

/** Holds the one battle's place until `go` has made its record, so that a second press finds it taken. */
async function holdingPlace<Found>(
  finding: Promise<Found>,
  go: (found: Found) => Promise<Entered>,
): Promise<Entered> {
  current.entering = true;
  let found: Found;
  try {
    found = await finding;
  } finally {
    current.entering = false;
  }
  return go(found);
}

async function findRoom(text: unknown): Promise<RoomRow & { cross: boolean }> {
  const code = parseRoomCode(text);
  if (!code) throw new Error("A room code looks like KQ7-M2D.");
  current.result = null;
  const room = await lookup(code);
  return { ...room, code, cross: isCrossBuild(room.build) };
}

/** This game must be able to play what the room plays. */
function requireFit(room: RoomRow): void {
  const fit = compare(room, myOnlineVersions());
  if (!fit.ok) throw new Error(fit.detail);
  requireBattleDiscs(room.rules);
}

export async function createRoom(): Promise<Entered> {
  requireFree(onlineReadiness());
  return holdingPlace(readPartyFacts(), hostRoom);
}

function hostRoom(): Promise<Entered> {
  const can = gameCan();
  const { crossplay, fairy, bestOf, listed } = config.online;
  const cross = crossplay && can.crossplay;
  const wanted = roomRules({ ...config.online, fairy: fairy && can.fairy });
  const rules = can.timers ? wanted : withoutTimers(wanted);
  requireBattleDiscs(rules);
  const hello = helloFor(rules, cross);
  const session = new PlayerSession(sessionOptions(rules, cross));
  return enter({ session, role: "host", rules, bestOf }, cross, async (battle) => {
    battle.code = await session.host(hello, { bestOf, listed });
    if (battle.status === "connecting") battle.status = "waiting";
    log(`Room ${formatRoomCode(battle.code)} is open. Waiting for a challenger.`);
  });
}

export async function joinRoom(text: unknown): Promise<Entered> {
  requireFree(onlineReadiness());
  return holdingPlace(Promise.all([findRoom(text), readPartyFacts()]), ([room]) => {
    if (room.status !== "waiting") throw new Error("That battle has already started.");
    requireFit(room);
    const { code, rules, bestOf, cross } = room;
    const hello = helloFor(rules, cross);
    const session = new PlayerSession(sessionOptions(rules, cross));
    const host = { opponent: room.name || null, opponentVersion: room.version || null };
    return enter({ session, role: "joiner", rules, bestOf, code, ...host }, cross, () =>
      session.join(code, hello),
    );
  });
}

export async function watchRoom(text: unknown): Promise<Entered> {
  const tooOld = "This version of the game can't watch battles yet. Update it from the Play page.";
  requireFree(gameMissing() ?? (gameCan().spectate ? null : tooOld));
  return holdingPlace(findRoom(text), (room) => {
    requireFit(room);
    const { code, rules, bestOf, cross } = room;
    const session = new WatcherSession(sessionOptions(rules, cross));
    const players = room.players ?? [room.name, null];
    return enter({ session, role: "watcher", rules, bestOf, code, players }, cross, async (battle) => {
      const answer = await session.watch(code, gameBuild(cross));
      if (battle.status === "connecting") {
        battle.status = answer.battling ? "watching" : "watch-waiting";
        battle.players = answer.players ?? players;
      }
      log(`Watching room ${formatRoomCode(code)}.`);
    });
  });
}

export function pickPokemon(order: readonly number[]): void {
  const { session, preview, side } = current.battle ?? {};
  if (!preview || preview.picked || !(session instanceof PlayerSession)) return;
  const picks = validPick(order, preview.players[side ?? 0].party, preview.size);
  if (!picks) throw new Error(`Choose ${preview.size} Pokémon.`);
  session.pick(picks);
  preview.picked = picks;
  broadcastOnline();
}
