/*
 * Lets players and spectators into battle rooms over HTTP and sockets, and keeps the map of rooms
 * by code. A socket's first hello is checked by `greet`; one that passes opens, joins or watches a
 * room, and from then on the `BattleRoom` sets the handlers. A socket that brings a key skips the
 * hello and goes back to its seat. The room reaches the map and the timers through the `around`
 * object that `open` hands it.
 */
import { randomInt } from "node:crypto";
import { isCrossBuild } from "../../../src/online/rooms/builds.ts";
import { normalize } from "../../../src/rules/formats.ts";
import { problems as crossProblems } from "../../../src/rules/rooms/crossplay.ts";
import { problems as rulesProblems } from "../../../src/rules/rooms/party-problems.ts";
import { type AnyRecord, listOf } from "../../../src/rules/values.ts";
import { validWireMember } from "../../../src/rules/wire-member.ts";
import { BattleRoom, GONE } from "./battle-room.ts";
import type { Frame, Peer } from "./frame.ts";

/** The door of the battle rooms: the list, and who is let in. */

type Refusal = { reason: string; problems?: string[] };

const REFUSED = 4409;
const MOST_WATCHERS = 16;

/**
 * Checks the first hello's party against the rules and build of the second. A host is measured by
 * its own hello, a joiner by the host's.
 */
function partyRefusal({ party, members }: AnyRecord, { rules: asked, build }: AnyRecord): Refusal | null {
  const rules = normalize(asked);
  const species = listOf(party).filter((id): id is number => Number.isInteger(id));
  const whole = listOf(members).filter((member, slot) => validWireMember(member, species[slot]));
  // With a size of 3, between 3 and 6 species pass. A single member that doesn't fit the species
  // in its slot refuses the whole party.
  if (species.length < rules.size || species.length > 6 || whole.length < listOf(members).length)
    return { reason: "party" };
  // The room has no disc to tell a later generation's abilities from, so it takes the players' word for them.
  const cross =
    isCrossBuild(build) && rules.battleRules < 4 ? crossProblems(species, members, null, rules) : [];
  const problems = [...rulesProblems(rules, species, members), ...cross];
  return problems.length ? { reason: "rules", problems } : null;
}

function versionRefusal(room: BattleRoom, hello: AnyRecord): Refusal | null {
  // Compared before the build, so that where both differ the launcher is named as the reason.
  if (hello.protocol !== room.hello.protocol) return { reason: "launcher" };
  return hello.build === room.hello.build ? null : { reason: "version" };
}

export function serveBattles(frame: Frame) {
  const rooms = new Map<string, BattleRoom>();
  const switches = {
    /** The seeds of the next games; afterwards they are drawn. */
    seeds: [] as number[],
    /** What every hello is answered with. */
    refusal: null as Refusal | null,
    /** Milliseconds for a dropped player to come back. */
    placeHeld: 45_000,
  };

  function greet(peer: Peer, check: (hello: AnyRecord) => Refusal | null, letIn: (hello: AnyRecord) => void) {
    peer.onMessage = (hello) => {
      if (hello.type !== "hello") return;
      // Dropped before the check, so a second hello is not heard; whoever is let in gets new
      // handlers from the room. Messages before the hello are ignored and leave the handler in
      // place.
      peer.onMessage = undefined;
      const refusal = switches.refusal ?? check(hello);
      if (!refusal) return letIn(hello);
      peer.send({ type: "refused", ...refusal });
      peer.close(REFUSED);
    };
  }

  function open(host: Peer, hello: AnyRecord): void {
    const code = frame.newCode();
    const around = {
      code,
      // Seeds [5, 9] serve two games in that order, shared by all rooms; the third game draws from
      // 0 up to 2 ** 32 - 1.
      nextSeed: () => switches.seeds.shift() ?? randomInt(2 ** 32),
      holdPlace: (giveUp: () => void) => frame.later(switches.placeHeld, giveUp),
      onClosed: () => void rooms.delete(code),
    };
    rooms.set(code, new BattleRoom(around, host, hello));
  }

  function comeBack(peer: Peer, code: string | null, key: string): void {
    // An unknown room is refused here and an unknown key by the room itself, both with the same
    // close code.
    const room = rooms.get(code ?? "");
    if (room) room.comeBack(peer, key);
    else peer.close(REFUSED);
  }

  frame.get(/^\/v1\/rooms$/, () => ({
    body: { rooms: [...rooms.values()].filter(({ hello }) => hello.public !== false).map(({ row }) => row) },
  }));
  frame.get(/^\/v1\/rooms\/(\w{6})$/, ({ parts: [code = ""] }) => {
    const room = rooms.get(code);
    return room ? { body: room.row } : { status: 404, body: { error: "No such room." } };
  });
  frame.socket(/^\/v1\/rooms\/new$/, (peer, { query }) => {
    const key = query.get("key");
    if (key) return comeBack(peer, query.get("code"), key);
    greet(
      peer,
      (hello) => partyRefusal(hello, hello),
      (hello) => open(peer, hello),
    );
  });
  frame.socket(/^\/v1\/rooms\/(\w{6})\/join$/, (peer, { parts: [code = ""], query }) => {
    const key = query.get("key");
    if (key) return comeBack(peer, code, key);
    const room = rooms.get(code);
    if (!room) return peer.close(GONE);
    // Runs when the hello arrives, not when the socket opens, so a seat taken in between counts. A
    // full room is reported ahead of any mismatch.
    const check = (hello: AnyRecord) =>
      room.seats.length > 1
        ? { reason: "full" }
        : (versionRefusal(room, hello) ?? partyRefusal(hello, room.hello));
    greet(peer, check, (hello) => room.join(peer, hello));
  });
  frame.socket(/^\/v1\/rooms\/(\w{6})\/watch$/, (peer, { parts: [code = ""] }) => {
    const room = rooms.get(code);
    if (!room) return peer.close(GONE);
    const check = (hello: AnyRecord) =>
      room.watchers.size < MOST_WATCHERS ? versionRefusal(room, hello) : { reason: "crowded" };
    greet(peer, check, () => room.watch(peer));
  });
  // Gives the `switches` object itself, not a copy: a value set on it later is what the functions
  // above read.
  return Object.assign(switches, { rooms });
}
