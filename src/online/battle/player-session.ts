import { randomInt } from "node:crypto";
import { parseRoomCode } from "../../rules/room-code.ts";
import { type AnyRecord, textOf, wholeWithin } from "../../rules/values.ts";
import type { WireMember } from "../../rules/wire-member.ts";
import { type Announcement, readAnnouncement, STAGES } from "./battle-start.ts";
import { configLine, isChoice, rulesLines, startLines, winnerOf } from "./game-lines.ts";
import { MOST_LINES, NO_LONGER_OPEN, readSet, Session, type Versions } from "./session.ts";

/** A host's or a challenger's session. Its lines are numbered, so that none is lost with a connection. */

/** `members` is missing for a game that takes species only. */
export type BattleParty = { party: number[]; members?: WireMember[]; variants?: number[] };

export type PlayerHello = Versions & BattleParty & { name: string; look?: object | null };

/** Keeps a host's row on the room list. */
const STATUS_EVERY = 30_000;

const newGame = () => ({
  /** This player's lines; a line's number is its place, from 1. */
  outbox: [] as string[],
  received: 0,
  /** The other game saw the end first; and then its player left. */
  peerFinished: false,
  peerGone: false,
  cameBack: false,
  stalled: false,
  timeUp: false,
  /** What the room was told of the end. */
  result: null as { winner: number | null } | null,
});

const helloOf = ({ name, build, version, launcher, party, members, variants, look }: PlayerHello) => ({
  ...{ name, build, version, launcher, party },
  ...(members && { members, variants }),
  ...(look && { look }),
});

export class PlayerSession extends Session {
  private hosting = false;
  private key = "";
  private preview: (Announcement & { picked: number[] | null }) | null = null;
  private now = newGame();

  /** Opens a room and gives its code. Without a stage, one is drawn. */
  async host(hello: PlayerHello, room: { bestOf: number; listed: boolean; stage?: number }): Promise<string> {
    this.hosting = true;
    this.rules = { ...this.rules, stage: room.stage ?? randomInt(STAGES) };
    const { code } = await this.enter("/v1/rooms/new", {
      ...helloOf(hello),
      rules: this.rules,
      bestOf: room.bestOf,
      ...(!room.listed && { public: false }),
      ...(this.features.picks && { gamePicks: true }),
    });
    const status = setInterval(() => this.room.send({ type: "status" }), STATUS_EVERY).unref();
    this.once("end-session", () => clearInterval(status));
    return textOf(code);
  }

  async join(code: string, hello: PlayerHello): Promise<void> {
    this.code = code;
    await this.enter(`/v1/rooms/${code}/join`, helloOf(hello));
  }

  pick(order: number[]): void {
    if (!this.preview) return;
    this.preview.picked = order;
    this.room.send({ type: "pick", order });
  }

  /** A host's game starts at once and waits in the stadium, unless the challenger was faster. */
  override async again(): Promise<boolean> {
    if (!this.hosting || this.running !== null || this.inBattle || this.over || this.closing)
      return super.again();
    const { rules, code } = this;
    this.bridge.reset();
    this.tellGame(...rulesLines(rules, this.features), configLine({ side: 0, rules, code }));
    this.running = 0;
    return true;
  }

  private get inBattle(): boolean {
    return this.start !== null || this.preview !== null;
  }

  protected onMessage(message: AnyRecord): void {
    switch (message.type) {
      case "room":
        this.onRoom(message);
        break;
      case "preview":
        this.onPreview(message);
        break;
      case "start":
        this.onStart(message);
        break;
      case "game":
        this.onPeerLine(message);
        break;
      case "peer-lost":
        this.tellGame("lost");
        this.emit("peer", "lost", null);
        break;
      case "peer-back":
        this.tellGame("back");
        this.emit("peer", "back", null);
        this.askForMissed();
        break;
      case "resumed":
        this.now.cameBack = true;
        this.askForMissed();
        this.sayAgain();
        break;
      case "finished":
        this.now.peerFinished = true;
        break;
      case "left":
        this.onLeft();
        break;
      case "set":
        this.over = true;
        this.emit("set", readSet(message));
        break;
      case "watchers":
        if (Number.isSafeInteger(message.count)) this.emit("watchers", Math.max(0, Number(message.count)));
    }
  }

  private onRoom(message: AnyRecord): void {
    const code = parseRoomCode(message.code);
    if (!code || this.code) return;
    this.code = code;
    this.key = textOf(message.key);
    this.awaited?.resolve({ code });
  }

  private takeSeat(message: AnyRecord, told: Announcement): void {
    told.side ??= this.hosting ? 0 : 1;
    this.side = told.side;
    this.key = textOf(message.key) || this.key;
    if (!this.hosting) this.awaited?.resolve(message);
  }

  private onPreview(message: AnyRecord): void {
    const preview = readAnnouncement(message, this.rules);
    // After a reconnection the room repeats where it stands.
    if (this.over || preview.game <= (this.preview?.game ?? this.game)) return;
    this.takeSeat(message, preview);
    this.preview = { ...preview, picked: null };
    if (this.features.rules) this.closeWaiting();
    this.emit("preview", preview);
  }

  private onStart(message: AnyRecord): void {
    const start = readAnnouncement(message, this.rules);
    if (this.over || start.game <= this.game) return;
    this.emit("record-start", { ...message, rules: message.rules ?? start.rules });
    this.takeSeat(message, start);
    const { cameBack } = this.now;
    this.now = newGame();
    this.preview = null;
    this.beginGame(start);
    // This game may have begun, and had its first lines, while the connection was down.
    if (cameBack) this.askForMissed();
    if (this.features.rules) this.closeWaiting();
    // An older game has no `close`: it hears the start, says `restart` and closes by itself.
    else if (this.running === 0 && !this.restart) this.tellGame(...startLines(start));
  }

  private closeWaiting(): void {
    if (this.running !== 0 || this.restart) return;
    this.restart = true;
    this.tellGame("close");
  }

  private onPeerLine({ game, resume, seq, line }: AnyRecord): void {
    if (!this.start || (typeof game === "number" && game !== this.game)) return;
    const { outbox, received } = this.now;
    if (resume !== undefined) {
      const had = wholeWithin(resume, 0, outbox.length, outbox.length);
      for (let next = had + 1; next <= outbox.length; next++) this.sendLine(next);
    } else if (seq === received + 1 && received < MOST_LINES && isChoice(line)) {
      this.now.received++;
      this.deliver(line);
      this.emit("record-line", this.game, this.side === 0 ? 1 : 0, line);
    }
  }

  private askForMissed(): void {
    this.room.send({ type: "game", game: this.game, resume: this.now.received });
  }

  private sendLine(seq: number): void {
    this.room.send({ type: "game", game: this.game, seq, line: this.now.outbox[seq - 1] });
  }

  /** What the room itself may have missed while the connection was down. */
  private sayAgain(): void {
    if (this.preview?.picked) this.pick(this.preview.picked);
    // Named with its game: the room may have had it, and be at the next one.
    if (this.now.result && !this.preview)
      this.room.send({ type: "result", game: this.game, ...this.now.result });
  }

  private onLeft(): void {
    if (this.over) return;
    if (this.now.peerFinished && !this.ended) {
      this.now.peerGone = true;
      return;
    }
    this.tellGame("left");
    this.finish({ reason: "left" }, true);
  }

  protected onGameLine(line: string): void {
    const [verb, word] = line.split(" ", 2);
    if (verb === "restart") this.restart = true;
    // The rest is a game's that waits in the stadium, or still shows the end of the game before.
    if (!this.start || this.running !== this.game) return;
    if (verb === "act" || verb === "irekae" || verb === "pick") {
      this.sendLine(this.now.outbox.push(line));
      this.emit("record-line", this.game, this.side ?? 0, line);
    } else if (verb === "stalled") this.now.stalled = true;
    else if (verb === "timeup") this.now.timeUp = true;
    else if (verb === "desync") this.finish({ reason: "desync" }, true);
    else if (verb === "end") this.onEnd(word, this.start);
  }

  private onEnd(word: string | undefined, { bestOf }: Announcement): void {
    const { stalled, timeUp, peerGone } = this.now;
    this.now.result = { winner: Number.isFinite(Number(word)) ? Number(word) : null };
    this.room.send({ type: "result", ...this.now.result });
    this.finish(
      { reason: "over", winner: winnerOf(word), ...(stalled && { stalled }), ...(timeUp && { timeUp }) },
      bestOf === 1 || peerGone,
    );
  }

  protected onRoomClosed(code: number): void {
    this.awaited?.reject(new Error(NO_LONGER_OPEN));
    if (this.over) return;
    // With the other player gone there is no room to come back to, and this game has all it needs.
    if (this.inBattle && !this.now.peerGone) this.comeBack(code);
    else if (!this.inBattle && this.hosting && this.code) this.finish({ reason: "dropped" }, true);
  }

  protected reconnect(): Promise<void> {
    const key = `key=${encodeURIComponent(this.key)}`;
    return this.room.open(
      this.hosting ? `/v1/rooms/new?code=${this.code}&${key}` : `/v1/rooms/${this.code}/join?${key}`,
    );
  }
}
