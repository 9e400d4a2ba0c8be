/*
 * Turns the state of a co-op room, and the rows of the public lobby, into the words the page
 * shows. `coopRowWords` asks `misfit` for a reason against joining, and that reason, where there
 * is one, also takes the place of the invitation as the tooltip. Nothing here keeps state.
 */
import type { RoomState } from "../../coop/room-state.ts";
import type { CoopRow } from "../../rooms/room-rows.ts";
import { gameName, joined } from "../wording.ts";

/**
 * The order decides: a lost connection is told even while `playing` is set, and `listed` matters
 * only to a host still waiting.
 */
export function roomDetail({ playing, peer, lost, hosting, listed }: RoomState): string {
  if (lost) return `${lost} lost the connection. Coming back…`;
  if (playing) return `Playing with ${peer || "the other player"}`;
  if (!hosting) return "Joining…";
  return listed ? "Room open · public lobby · waiting for Player 2" : "Room open · waiting for Player 2";
}

/** `build` is null while the game isn't set up. */
type Own = { game: string; build: string | null };

/**
 * The first reason wins. With no own game or build known there is no note, so an unknown never
 * blocks a room. Own build "xd-2" against the host's "xd-1" gives the last sentence, with the
 * version only if the host sent one.
 */
function misfit({ game, build, version }: CoopRow, own: Own | null): string | null {
  if (own?.game && game !== own.game) return `Switch to Pokémon ${gameName(game)} on the Play page to join.`;
  if (own?.build === null) return "Set up the game on the Play page first.";
  if (!own?.build || build === own.build) return null;
  return `Different game build${version ? ` (host has ${version})` : ""}. Both players need the same build.`;
}

/** A public story as the lobby shows it; `note` is why this launcher's game can't join it. */
export function coopRowWords(room: CoopRow, own: Own | null) {
  const host = room.host || "Trainer";
  const waiting = room.status === "waiting";
  const note = misfit(room, own);
  // Zero minutes reads as "just opened", not as "0m ago".
  const age = room.minutes > 0 ? `${room.minutes}m ago` : "just opened";
  const invitation = waiting
    ? `Join ${host}'s Pokémon ${gameName(room.game)} story`
    : `${host} is already playing with someone.`;
  const line = joined(
    [waiting ? "Waiting for Player 2" : "In game", age, room.version && `game ${room.version}`],
    " · ",
  );
  return { host, waiting, note, line, title: note ?? invitation };
}
