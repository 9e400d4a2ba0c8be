import { createSocket, type RemoteInfo, type Socket } from "node:dgram";
import { EventEmitter, once } from "node:events";
import { attempt } from "../../main/files/files.ts";
import { NO_ANSWER } from "../../main/room-server/address.ts";
import { CUT, LEFT, RoomSocket, type WayBack } from "../../main/room-server/room-socket.ts";
import { parseCode } from "../../rules/room-code.ts";
import { type AnyRecord, textOf } from "../../rules/values.ts";
import { name as coopName, type PokemonRules } from "../../settings/together.ts";
import { lookupCoop } from "../rooms/room-list.ts";
import { createBatcher, packetsOf } from "./batches.ts";

/**
 * Each co-op game talks UDP to its own launcher alone, and the launchers pass the packets through a room,
 * so that nobody forwards a port. To a joiner's game its relay is the host.
 */

const COOP_PROTOCOL = 1;
export const HEARTBEAT_EVERY = 45_000;
const LOCAL = "127.0.0.1";
/** A save's packets come at once, and wait here while the launcher is busy. */
const RECEIVE_BUFFER = 4 * 1024 * 1024;
/** The game's port is followed to a new one only then: any program of this computer can send a packet. */
const SILENT_MS = 1000;
/** A lost guest's place is held for a minute, and this launcher may hear of the loss before the room does. */
const COME_BACK = 90_000;
const ROOM_CLOSED = "The room server closed the room.";
const CONNECTION_LOST = "The connection to the co-op room was lost.";

export type CoopHello = { name: string; game: string; build: string; version: string; launcher: string };
export type HostHello = CoopHello & { listed: boolean; pokemon: PokemonRules };

type RelayEvents = {
  peer: [{ name: string; game: string }];
  "peer-lost": [];
  /** A guest's own connection, under this name; `peer` follows once the room has let them in again. */
  lost: [name: string];
  left: [];
  listed: [listed: boolean];
  refused: [sentence: string];
  /** By the room's side. */
  closed: [sentence: string];
};

const REFUSED = new Map([
  ["game", "That co-op game is on the other game. Choose the same game as the host on the Play page."],
  [
    "version",
    "That co-op game is on another build of the game. Both players need the very same one: update the game, or ask the host to.",
  ],
  ["launcher", "That host's launcher plays co-op another way. Both players need the same launcher version."],
]);
const refusal = (reason: unknown): string =>
  REFUSED.get(textOf(reason)) ?? "The room server didn't take this game.";

async function localSocket(): Promise<Socket> {
  const socket = createSocket("udp4");
  await once(socket.bind(0, LOCAL), "listening");
  return socket.on("error", () => {});
}

async function freePort(): Promise<number> {
  const socket = await localSocket();
  const { port } = socket.address();
  await once(socket.close(), "close");
  return port;
}

/** The room's own word: neither a network nor a server that starts again closes with such a code. */
const isMeant = (code: number): boolean => code === 1000 || code >= 4000;

export class CoopRelay extends EventEmitter<RelayEvents> {
  role: "host" | "joiner" | null = null;
  /** Bare. */
  code = "";
  listed = false;
  /** Packets from this computer's game to the room, and back. */
  readonly counts = { up: 0, down: 0 };

  private readonly room = new RoomSocket({
    protocol: COOP_PROTOCOL,
    onMessage: (message) => this.onMessage(message),
    onBytes: (batch) => this.deliver(batch),
    onClose: (code, reason) => this.onRoomClosed(code, reason),
    onConnection: (state) => state === "lost" && this.emit("lost", this.way?.guest.name ?? ""),
    wayBack: (code) => this.wayBack(code),
    admission: "peer",
    patience: { comeBack: COME_BACK },
  });
  private readonly batcher = createBatcher((batch) => this.room.isAway || this.room.sendBytes(batch));
  private udp: Socket | null = null;
  /** A host's game is told its port; a joiner's shows it with its packets. */
  private gamePort: number | null = null;
  private gameHeardAt = 0;
  /** By the room itself. */
  private isTurnedAway = false;
  /** By which a guest was let in, and comes back. A host can't: the room goes with the host's connection. */
  private way: { path: string; guest: CoopHello } | null = null;
  private heartbeat: NodeJS.Timeout | undefined;

  get closed(): boolean {
    return this.room.closed;
  }

  /** Gives the room's code, and the port for the game to host on. */
  async host(hello: HostHello): Promise<{ code: string; gamePort: number }> {
    this.role = "host";
    this.listed = hello.listed;
    await this.listen();
    const gamePort = await freePort();
    this.gamePort = gamePort;
    const code = parseCode((await this.open("/v1/coop/new")).code);
    if (!code) throw new Error(NO_ANSWER);
    this.code = code;
    this.room.greet({ ...hello, listed: this.listed });
    this.syncHeartbeat();
    return { code, gamePort };
  }

  /** Gives the port that the game joins, and what is known of the host. */
  async join(text: string, hello: CoopHello) {
    this.role = "joiner";
    const code = parseCode(text);
    if (!code) throw new Error("A co-op code is six letters and numbers, like KQ7-M2D.");
    const room = await lookupCoop(code);
    const host = coopName(room.host);
    if (room.game !== hello.game) throw new Error(refusal("game"));
    if (room.build !== hello.build) throw new Error(refusal("version"));
    try {
      this.code = code;
      const relayPort = await this.listen();
      const path = `/v1/coop/${code}/join`;
      await this.open(path);
      this.room.greet(hello);
      await this.room.next(["peer"], "The host didn't answer.");
      this.way = { path, guest: hello };
      return { relayPort, host, pokemon: room.pokemon };
    } catch (error) {
      this.close();
      // Only now: that someone may be this very guest, whose place is held after a lost connection.
      const isTaken = room.status === "playing" && this.isTurnedAway;
      throw isTaken ? new Error(`${host} is playing with someone already.`) : error;
    }
  }

  setListed(listed: boolean): boolean {
    this.listed = listed;
    // Before the room has answered, the hello will carry it.
    if (this.role === "host" && this.code) this.room.send({ type: "listed", listed });
    this.syncHeartbeat();
    return listed;
  }

  close(): void {
    this.room.send({ type: "leave" });
    this.room.close();
    clearInterval(this.heartbeat);
    this.batcher.drop();
    this.udp?.close();
    this.udp = null;
  }

  private wayBack(code: number): WayBack | null {
    if (!this.room.isAway) return isMeant(code) ? null : this.way;
    // The host may have gone meanwhile. The answer counts from the next try.
    lookupCoop(this.code).catch(({ status }) => {
      if (status === 404) this.way = null;
    });
    return this.way;
  }

  private async open(path: string): Promise<AnyRecord> {
    await this.room.open(path);
    return this.room.next(["room"], NO_ANSWER);
  }

  private async listen(): Promise<number> {
    const udp = await localSocket();
    if (this.closed) {
      udp.close();
      throw new Error(LEFT);
    }
    attempt(() => udp.setRecvBufferSize(RECEIVE_BUFFER));
    this.udp = udp.on("message", (packet, sender) => this.onPacket(packet, sender));
    return udp.address().port;
  }

  private onPacket(packet: Buffer, { address, port }: RemoteInfo): void {
    if (address !== LOCAL) return;
    if (port !== this.gamePort && this.gamePort !== null) {
      if (this.role === "host" || performance.now() - this.gameHeardAt < SILENT_MS) return;
    }
    this.gamePort = port;
    this.gameHeardAt = performance.now();
    if (!this.room.isOpen) return;
    this.counts.up++;
    this.batcher.queue(packet);
  }

  private deliver(batch: Buffer): void {
    if (!this.udp || !this.gamePort) return;
    for (const packet of packetsOf(batch)) {
      this.counts.down++;
      this.udp.send(packet, this.gamePort, LOCAL);
    }
  }

  private onMessage(message: AnyRecord): void {
    const { type } = message;
    if (type === "peer") this.emit("peer", { name: coopName(message.name), game: textOf(message.game) });
    else if (type === "room" && this.room.isAway && this.way) this.room.greet(this.way.guest);
    else if (type === "peer-lost" || type === "left") this.emit(type);
    else if (type === "listed") {
      this.listed = Boolean(message.listed);
      this.emit("listed", this.listed);
    } else if (type === "refused") this.onRefused(refusal(message.reason));
  }

  private onRefused(sentence: string): void {
    // The same greeting was taken before: its place is still held, if only against its own guest.
    if (this.room.isAway) this.room.drop();
    else {
      this.isTurnedAway = true;
      this.room.fail(sentence);
      this.emit("refused", sentence);
    }
  }

  private onRoomClosed(code: number, reason: string): void {
    this.isTurnedAway = isMeant(code);
    const sentence = reason || (code === CUT ? CONNECTION_LOST : ROOM_CLOSED);
    this.room.fail(sentence);
    this.emit("closed", sentence);
  }

  private syncHeartbeat(): void {
    clearInterval(this.heartbeat);
    if (this.role !== "host" || !this.listed || this.closed) return;
    this.heartbeat = setInterval(
      () => this.listed && this.room.send({ type: "heartbeat" }),
      HEARTBEAT_EVERY,
    ).unref();
  }
}
