/*
 * Pairs a host with one guest and passes their binary batches across unread. A host's accepted
 * hello opens the room, which lives as long as the host's socket. A guest's hello is compared with
 * the host's in `misfit`, and `seat` then wires the two peers together. When a guest's connection
 * drops, the place stays taken until a timer frees it or the same hello returns.
 */
import { isDeepStrictEqual } from "node:util";
import type { AnyRecord } from "../../../src/rules/values.ts";
import type { Frame, Peer } from "./frame.ts";

/** Co-op rooms: two launchers, and every batch of packets from one passed to the other. */

type Room = {
  code: string;
  hello: AnyRecord;
  listed: boolean;
  opened: number;
  host: Peer;
  guest: Peer | null;
  /** The guest whose connection dropped, while the place is held. */
  lost: { hello: AnyRecord; stopWaiting(): void } | null;
};

export const COOP_PROTOCOL = 1;

/** Milliseconds. */
const SPEAKS_AFTER = 20;

/**
 * A held place still has its guest, so the room shows as playing meanwhile. Minutes are whole
 * ones: 150 seconds after opening gives 2.
 */
const rowOf = ({ code, hello, guest, opened }: Room) => ({
  code,
  host: hello.name,
  game: hello.game,
  build: hello.build,
  version: hello.version,
  pokemon: hello.pokemon,
  status: guest ? "playing" : "waiting",
  minutes: Math.floor((Date.now() - opened) / 60_000),
});

/**
 * The order decides which reason a guest hears: one with another build is told so even when the
 * room is full.
 */
function misfit({ hello: { game, build }, guest }: Room, hello: AnyRecord): string | null {
  if (hello.protocol !== COOP_PROTOCOL) return "launcher";
  if (hello.game !== game) return "game";
  if (hello.build !== build) return "version";
  return guest ? "full" : null;
}

export function serveCoop(frame: Frame) {
  const rooms = new Map<string, Room>();
  const switches = {
    /** The reason that hosts are turned away for. */
    refuseHosts: null as string | null,
    /** How long a dropped guest's place stays taken; 0 frees it at once. */
    placeHeld: 60_000,
    /** Whether the same hello has that place back meanwhile. */
    knowsGuests: true,
  };

  function open(code: string, host: Peer, hello: AnyRecord): void {
    const room: Room = {
      code,
      hello,
      listed: hello.listed === true,
      opened: Date.now(),
      host,
      guest: null,
      lost: null,
    };
    rooms.set(code, room);
    // Looks the guest up for each batch, since guests change while the host stays; with nobody
    // seated the batch is dropped.
    host.onBytes = (bytes) => room.guest?.sendBytes(bytes);
    host.onMessage = ({ type, listed }) => {
      if (type !== "listed") return;
      room.listed = listed === true;
      host.send({ type, listed: room.listed });
    };
    // The room leaves the map first, so nobody can find it while its guest is sent away.
    host.onClose = () => {
      rooms.delete(code);
      room.guest?.send({ type: "left" });
      room.guest?.close(1000, "The host closed the room.");
    };
  }

  function seat(room: Room, guest: Peer, hello: AnyRecord): void {
    const { name, game } = hello;
    room.guest = guest;
    // Stops `greet` from running again: another hello from a seated guest would be judged as a
    // newcomer's.
    guest.onMessage = undefined;
    guest.onBytes = room.host.sendBytes;
    const free = () => {
      room.guest = room.lost = null;
      room.host.send({ type: "left" });
    };
    guest.onClose = (left) => {
      // A goodbye frees the place at once. A drop leaves `room.guest` set, which is what makes
      // `misfit` answer others with "full" while the timer runs.
      if (left) return free();
      room.host.send({ type: "peer-lost" });
      room.lost = { hello, stopWaiting: frame.later(switches.placeHeld, free) };
    };
    room.host.send({ type: "peer", name, game });
    guest.send({ type: "peer", name: room.hello.name, game });
  }

  frame.get(/^\/v1\/coop$/, () => ({
    body: { rooms: [...rooms.values()].filter(({ listed }) => listed).map(rowOf) },
  }));
  frame.get(/^\/v1\/coop\/(\w{6})$/, ({ parts: [code = ""] }) => {
    const room = rooms.get(code);
    return room ? { body: rowOf(room) } : { status: 404, body: { error: "No such room." } };
  });
  frame.socket(/^\/v1\/coop\/new$/, (host) => {
    const code = frame.newCode();
    host.send({ type: "room", code });
    // The code is already sent, but the room can't be found until a hello is accepted. `open` then
    // replaces this handler; after a refusal it stays, so another hello is judged afresh.
    host.onMessage = (hello) => {
      const reason = hello.protocol === COOP_PROTOCOL ? switches.refuseHosts : "launcher";
      if (reason) host.send({ type: "refused", reason });
      else open(code, host, hello);
    };
  });
  frame.socket(/^\/v1\/coop\/(\w{6})\/join$/, (guest, { parts: [code = ""] }) => {
    const room = rooms.get(code);
    if (!room) return guest.close(4404, "That room is gone.");
    const greet = (hello: AnyRecord) => {
      if (switches.knowsGuests && room.lost && isDeepStrictEqual(room.lost.hello, hello)) {
        // The timer has to stop before the place is given again, or it would later clear the new
        // guest. With the place emptied, `misfit` then sees a free room.
        room.lost.stopWaiting();
        room.guest = room.lost = null;
      }
      const reason = misfit(room, hello);
      // The launcher hangs up.
      if (reason) guest.send({ type: "refused", reason });
      else seat(room, guest, hello);
    };
    // What a guest says before isn't heard.
    frame.later(SPEAKS_AFTER, () => {
      guest.onMessage = greet;
      guest.send({ type: "room", code });
    });
  });
  return Object.assign(switches, { rooms });
}
