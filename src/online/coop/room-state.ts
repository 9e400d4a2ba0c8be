import { log } from "../../main/logs/log.ts";
import type { CoopRelay } from "./relay.ts";

/** An open co-op room, as the page shows it. */
export type RoomState = {
  /** With its hyphen. */
  code: string;
  hosting: boolean;
  listed: boolean;
  /** The other player is in, or about to come back. */
  playing: boolean;
  peer?: string;
  /** Whose connection is lost: the other player's name, or a guest's own. */
  lost?: string;
  /** Opened from a story that was running already. */
  live?: true;
};

export type Company = Pick<RoomState, "playing" | "peer" | "lost">;
export const ALONE: Company = { playing: false };

export const joinsWith = (code: string, listed: boolean): string =>
  `the other player joins with the code ${code}${listed ? " (public lobby)" : ""}.`;

/** A room must not fill the disk with the log of its comings and goings. */
const MOST_TOLD = 1000;

/** Tells who is in the room whenever that changes, and logs it. A closed relay tells nothing more. */
export function followPeer(relay: CoopRelay, changed: (company: Company) => void): void {
  let told = 0;
  let peer = "";
  const tell = (line: string) => told++ < MOST_TOLD && log(line);
  relay.on("peer", ({ name }) => {
    peer = name;
    changed({ playing: true, peer });
    tell(`${name} is playing with you.`);
  });
  relay.on("peer-lost", () => {
    changed({ playing: true, peer, lost: peer });
    tell("The other player's connection dropped: they have a minute to come back.");
  });
  relay.on("lost", (lost) => {
    changed({ playing: true, peer, lost });
    tell("Your connection to the co-op room dropped. Coming back…");
  });
  relay.on("left", () => {
    changed(ALONE);
    tell("The other player has left.");
  });
}

/** The room was refused or went away; the game plays on without it. Tells why, and whether another may open. */
export function onRoomGone(relay: CoopRelay, gone: (why: string, mayOpenAgain: boolean) => void): void {
  for (const event of ["refused", "closed"] as const) {
    relay.on(event, (sentence) => {
      log(sentence);
      gone(sentence, event === "closed");
    });
  }
}
