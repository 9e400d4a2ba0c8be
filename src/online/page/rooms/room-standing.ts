/** What a listed room is to this player: whether they can join or watch it, and the one reason if not. */
import type { RoomRules } from "../../../rules/formats.ts";
import { rulesText } from "../../../rules/rooms/room-words.ts";
import type { OnlineState } from "../../online-state.ts";
import { isCrossBuild } from "../../rooms/builds.ts";
import { compare, type Fit, type MyVersions } from "../../rooms/online-versions.ts";
import type { RoomRow } from "../../rooms/room-rows.ts";
import { joined, termsText } from "../wording.ts";

export const CANNOT_WATCH = "Update the game from the Play page to watch battles.";

type Player = Pick<OnlineState, "mine" | "ready" | "battle" | "rulesSupported" | "spectateSupported"> & {
  partyCount: number;
  problemsWith(rules: RoomRules): string[];
};

/**
 * `reason` and `title` explain the row, while `off` alone says whether the action can be used.
 */
export type Standing = {
  fit: Fit;
  line: string;
  title: string;
  reason: string;
  problems: string[];
  action: "Join" | "Watch" | "Update to join";
  actionTitle?: string;
  off: boolean;
};

/**
 * A room that isn't waiting can only be watched, one whose fit asks for updates offers those, and
 * any other offers to join.
 */
export function standingOf(room: RoomRow, player: Player): Standing {
  const { rules } = room;
  const fit = compare(room, player.mine);
  const waiting = room.status === "waiting";
  const needsNewer = rules.format !== "casual" && !player.rulesSupported;
  // The party is checked only where the versions and the game's rules would let the player in.
  // Otherwise the list is empty, and the title keeps to what stands in the way first.
  const problems = waiting && fit.ok && !needsNewer ? player.problemsWith(rules) : [];
  const hostsGame = room.version.startsWith("XD ") ? "XD" : "Colosseum";
  const shown = {
    fit,
    problems,
    line: joined(
      [termsText(rules, room.bestOf), isCrossBuild(room.build) && `${hostsGame}, either game can join`],
      " · ",
    ),
    title: joined([rulesText(rules).join(", "), fit.detail, ...problems], "\n"),
  };

  if (!waiting) {
    // False when nothing refuses, so the title below falls through to the usual one.
    const refusal = fit.ok ? !player.spectateSupported && CANNOT_WATCH : fit.detail;
    const actionTitle = refusal || `Watch ${room.name}'s battle`;
    return {
      ...shown,
      reason: "in battle",
      action: "Watch",
      actionTitle,
      off: Boolean(player.battle || refusal),
    };
  }
  // Being ready in a room blocks updating and joining, but not watching, which only a battle of
  // one's own blocks.
  const busy = Boolean(player.battle || player.ready);
  if (fit.fix === "updates")
    return { ...shown, reason: "", action: "Update to join", actionTitle: fit.detail, off: busy };

  let reason = "";
  // The game comes before the party. With rules for 6 and a party of 4 that has problems, the
  // reason is the short party. A fit that isn't ok leaves the reason empty, yet the action is
  // still off.
  if (fit.ok && needsNewer) reason = "update the game to join";
  else if (problems.length)
    reason = rules.size > player.partyCount ? "your party is too short" : "your party can't play this";
  return { ...shown, reason, action: "Join", off: busy || !fit.ok || reason !== "" };
}

/**
 * An empty version or launcher reads as unknown too, hence `||`. Without a build there is nothing
 * to compare, so the line asks for the setup instead.
 */
export function versionsLine({ build, version, launcher, battle }: MyVersions): string {
  const [game, own] = [version || "unknown", launcher || "?"];
  if (!build) return `Launcher v${own}. Set up the game on the Play page to battle online.`;
  return battle
    ? `You have game ${game} (battle version ${battle}) and launcher v${own}. Friends can battle you on any game of battle version ${battle}.`
    : `You have game ${game} and launcher v${own}. A friend joins you with the same versions.`;
}
