import { broadcast } from "../main/events.ts";
import { activeGame, config } from "../main/preferences.ts";
import { formatRoomCode } from "../rules/room-code.ts";
import type { OnlineSetup } from "../settings/online-setup.ts";
import { type BattleRecord, type BattleResult, current, type WatchedReplay } from "./battle/battle-record.ts";
import { gameCan, myOnlineVersions } from "./party/game-build.ts";
import { partyFactsAreRead, readPartyFacts } from "./party/party-facts.ts";
import { onlineReadiness } from "./party/readiness.ts";
import { type StoryState, storyState } from "./party/story-state.ts";
import { type ReplayProgress, ReplaySession } from "./replays/replay-session.ts";
import type { MyVersions } from "./rooms/online-versions.ts";

/** What the Online page draws itself from. */

export type BattleView = Omit<BattleRecord, "session" | "code" | "opponentVersion" | "playing" | "replay"> & {
  /** As it is shown; empty while there is none. */
  code: string;
  replay?: WatchedReplay & ReplayProgress;
};

export type OnlineState = {
  setup: OnlineSetup;
  mine: MyVersions;
  /** Why a room can't be made or joined now. */
  ready: string | null;
  build: string | null;
  crossBuild: string | null;
  result: BattleResult | null;
  story: StoryState;
  /** The chosen game's short name. */
  game: string;
  rulesSupported: boolean;
  timersSupported: boolean;
  fairySupported: boolean;
  mechanicsSupported: boolean;
  platinumSupported: boolean;
  crossPlatinumSupported: boolean;
  spectateSupported: boolean;
  replaysSupported: boolean;
  battle: BattleView | null;
};

function battleView(battle: BattleRecord): BattleView {
  const { session, code, replay, opponentVersion: _version, playing: _playing, ...shown } = battle;
  return {
    ...shown,
    code: formatRoomCode(code),
    ...(replay && session instanceof ReplaySession && { replay: { ...replay, ...session.progress() } }),
  };
}

export function onlineState(): OnlineState {
  const mine = myOnlineVersions();
  const story = storyState();
  // Only these sentences need the disc's names; they come again once it is read.
  if (story.crossLeftOut.length && !partyFactsAreRead()) void readPartyFacts().then(broadcastOnline);
  const can = mine.build === null ? null : gameCan();
  return {
    setup: config.online,
    mine,
    ready: onlineReadiness(),
    build: mine.build,
    crossBuild: mine.crossBuild ?? null,
    result: current.result,
    story,
    game: activeGame().shortName,
    rulesSupported: can?.rules ?? false,
    timersSupported: can?.timers ?? false,
    fairySupported: can?.fairy ?? false,
    mechanicsSupported: can?.mechanics ?? false,
    platinumSupported: can?.platinum ?? true,
    crossPlatinumSupported: can?.crossPlatinum ?? false,
    spectateSupported: can?.spectate ?? false,
    replaysSupported: can?.replays ?? false,
    battle: current.battle && battleView(current.battle),
  };
}

/** Milliseconds. */
const FRAME = 16;
let isDue = false;

/** Once for all that changes within a frame: a room can say thousands of things at a time. */
export function broadcastOnline(): void {
  if (isDue) return;
  isDue = true;
  setTimeout(() => {
    isDue = false;
    broadcast("online", onlineState());
  }, FRAME).unref();
}
