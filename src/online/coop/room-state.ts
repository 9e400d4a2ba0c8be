import { log } from "../../main/logs/log.ts";
import type { CoopRelay } from "./relay.ts";

/** An open co-op room, as the page shows it. */
export type RoomState = {
  /** With its hyphen. */
  code: string;
  hosting: boolean;
  listed: boolean;
  /** The other player is in. */
  playing: boolean;
  peer?: string;
  /** Opened from a story that was running already. */
  live?: true;
};

export const withPeer = (peer: string | null): Pick<RoomState, "playing" | "peer"> =>
  peer === null ? { playing: false } : { playing: true, peer };

export const joinsWith = (code: string, listed: boolean): string =>
  `the other player joins with the code ${code}${listed ? " (public lobby)" : ""}.`;

/** A room must not fill the disk with the log of its comings and goings. */
const MOST_TOLD = 1000;

/** Tells who is in the room whenever that changes, and logs it. A closed relay tells nothing more. */
export function followPeer(relay: CoopRelay, changed: (peer: string | null) => void): void {
  let told = 0;
  const tell = (line: string) => told++ < MOST_TOLD && log(line);
  relay.on("peer", ({ name }) => {
    changed(name);
    tell(`${name} is playing with you.`);
  });
  relay.on("peer-lost", () =>
    tell("The other player's connection dropped: they have a minute to come back."),
  );
  relay.on("left", () => {
    changed(null);
    tell("The other player has left.");
  });
}

/** The room was refused or went away; the game plays on without it. */
export function onRoomGone(relay: CoopRelay, gone: () => void): void {
  for (const event of ["refused", "closed"] as const) {
    relay.on(event, (sentence) => {
      log(sentence);
      gone();
    });
  }
}
