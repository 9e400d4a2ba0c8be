import { randomInt } from "node:crypto";
import { NO_ANSWER } from "../../main/room-server/address.ts";
import { CUT, type WayBack, wayByKey } from "../../main/room-server/room-socket.ts";
import { parseRoomCode } from "../../rules/room-code.ts";
import { type AnyRecord, textOf, wholeWithin } from "../../rules/values.ts";
import type { WireMember } from "../../rules/wire-member.ts";
import {
  type Announcement,
  decidingWins,
  type Pair,
  readAnnouncement,
  STAGES,
  sideOf,
} from "./battle-start.ts";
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
  /** The other game needs nothing more: it saw the end first. And then its player left. */
  peerFinished: false,
  peerGone: false,
  cameBack: false,
  /** The other player may ask for this one's lines once a game, and again after each return. */
  mayAsk: true,
  /** This launcher, which has seen the end, waits for the other's last line once more. */
  asksForSign: false,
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
  /** The other player's connection is lost. */
  private peerAway = false;
  private stay: NodeJS.Timeout | undefined;

  /** Opens a room and gives its code. Without a stage, one is drawn. */
  async host(hello: PlayerHello, room: { bestOf: number; listed: boolean; stage?: number }): Promise<string> {
    this.hosting = true;
    this.process = "stadium due";
    this.rules = { ...this.rules, stage: room.stage ?? randomInt(STAGES) };
    const asked = {
      ...helloOf(hello),
      rules: this.rules,
      bestOf: room.bestOf,
      ...(!room.listed && { public: false }),
      ...(this.features.picks && { gamePicks: true }),
    };
    await this.enter("/v1/rooms/new", asked, "room");
    if (!this.code) throw new Error(NO_ANSWER);
    const status = setInterval(() => this.room.send({ type: "status" }), STATUS_EVERY).unref();
    this.once("end-session", () => clearInterval(status));
    return this.code;
  }

  async join(code: string, hello: PlayerHello): Promise<void> {
    this.code = code;
    await this.enter(`/v1/rooms/${code}/join`, helloOf(hello), "preview", "start");
  }

  pick(order: number[]): void {
    if (!this.preview) return;
    this.preview.picked = order;
    this.room.send({ type: "pick", order });
  }

  /** A host's game starts at once and waits in the stadium, unless the challenger was faster. */
  override async again(): Promise<boolean> {
    const { process, closing, rules, code, features } = this;
    if (process !== "stadium due" || closing) return super.again();
    return this.startGame("in the stadium", [
      ...rulesLines(rules, features),
      configLine({ side: 0, rules, code }),
    ]);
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
        // Who came back while this launcher was away shows it by their words alone.
        this.notePeer("back");
        this.onPeerLine(message);
        break;
      case "peer-lost":
        this.notePeer("lost");
        this.stayForPeer();
        break;
      case "peer-back":
        this.notePeer("back");
        this.onReturn();
        break;
      case "resumed":
        this.now.cameBack = true;
        this.onReturn();
        if (this.preview?.picked) this.pick(this.preview.picked);
        void this.repeatResult();
        break;
      case "finished":
        this.onPeerFinished();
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

  private notePeer(state: "lost" | "back"): void {
    if (this.peerAway === (state === "lost")) return;
    this.peerAway = state === "lost";
    this.deliver(state);
    this.emit("peer", state, null);
  }

  private onRoom(message: AnyRecord): void {
    const code = parseRoomCode(message.code);
    if (!code || this.code) return;
    this.code = code;
    this.key = textOf(message.key);
  }

  private takeSeat(message: AnyRecord, told: Announcement): void {
    told.side ??= this.hosting ? 0 : 1;
    this.side = told.side;
    this.key = textOf(message.key) || this.key;
  }

  private onPreview(message: AnyRecord): void {
    const preview = readAnnouncement(message, this.rules);
    // After a reconnection the room repeats where it stands.
    if (this.over || preview.game <= (this.preview?.game ?? this.game)) return;
    this.takeSeat(message, preview);
    this.preview = { ...preview, picked: null };
    this.leaveStadium();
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
    // An older game has no `close`: it hears the start, and closes by itself.
    this.leaveStadium(startLines(start));
    this.beginBattle(start, this.peerAway ? ["lost"] : []);
    // This game may have begun, and had its first lines, while the connection was down.
    if (cameBack) this.askForMissed();
  }

  /** The game that waits in the stadium closes, or hears these lines when it is too old for that. */
  private leaveStadium(older: string[] = []): void {
    if (this.process === "in the stadium") this.tellGame(...(this.features.rules ? ["close"] : older));
    this.process = "none";
  }

  private onPeerLine({ game, resume, seq, line }: AnyRecord): void {
    if (!this.start || (typeof game === "number" && game !== this.game)) return;
    const { outbox, received, mayAsk, asksForSign } = this.now;
    if (resume !== undefined) {
      const had = wholeWithin(resume, 0, outbox.length, outbox.length);
      // The last line alone is given whenever it is asked for, as a sign that it was heard.
      for (let next = mayAsk ? had + 1 : outbox.length; next > had && next <= outbox.length; next++)
        this.sendLine(next);
      this.now.mayAsk = false;
    } else if (seq === received + 1 && received < MOST_LINES && isChoice(line)) {
      this.now.received++;
      this.deliver(line);
      this.emit("record-line", this.game, this.side === 0 ? 1 : 0, line);
    } else if (seq === received && asksForSign) this.onPeerFinished();
  }

  /** Of either player. */
  private onReturn(): void {
    this.now.mayAsk = true;
    this.now.asksForSign = false;
    this.askForMissed();
    this.stayForPeer();
  }

  private askForMissed(had = this.now.received): void {
    this.room.send({ type: "game", game: this.game, resume: had });
  }

  private sendLine(seq: number): void {
    this.room.send({ type: "game", game: this.game, seq, line: this.now.outbox[seq - 1] });
  }

  /** A single battle whose end this player has seen. */
  private get hasEnded(): boolean {
    return this.start?.bestOf === 1 && this.now.result !== null;
  }

  private sendResult(of: { game?: number } = {}): void {
    this.room.send({ type: "result", ...of, ...this.now.result });
    void this.leaveWhenDone();
  }

  /** The room may not have had it. One at the next game, for which it would count, tells of that before its pong. */
  private async repeatResult(): Promise<void> {
    const { now } = this;
    if (now.result && (await this.room.hasAll()) && now === this.now && !this.preview)
      this.sendResult({ game: this.game });
  }

  private onPeerFinished(): void {
    this.now.peerFinished = true;
    void this.leaveWhenDone();
  }

  private async leaveWhenDone(): Promise<void> {
    if (this.hasEnded && this.now.peerFinished && (await this.room.hasAll())) this.endRoom();
  }

  /**
   * The other player's connection may have died before the last turn without anyone's notice, and they get it from this
   * launcher alone. So it leaves a single battle's room once they have shown that they heard the end of it. After a
   * connection was lost, they may not have been told that this game is over: then it stays until theirs is, too.
   */
  private stayForPeer(): void {
    if (!this.hasEnded) return;
    clearTimeout(this.stay);
    this.stay = setTimeout(() => this.endRoom(), this.patience.comeBack).unref();
  }

  private onLeft(): void {
    if (this.over) return;
    if (this.now.peerFinished && this.process !== "none") this.now.peerGone = true;
    else this.breakOff("left");
  }

  /** What is decided needs no other player, and no word from the room. */
  protected override breakOff(reason: "left" | "dropped"): void {
    const wins = this.winsOfDecidedSet();
    if (this.hasEnded) this.endRoom();
    else if (wins) {
      this.over = true;
      this.emit("set", { wins, reason: null });
    } else super.breakOff(reason);
  }

  private winsOfDecidedSet(): Pair<number> | null {
    return this.start && decidingWins(this.start, sideOf(this.now.result?.winner));
  }

  protected onBattleLine(verb: string, word: string | undefined, line: string): void {
    if (verb === "act" || verb === "irekae" || verb === "pick") {
      this.sendLine(this.now.outbox.push(line));
      this.emit("record-line", this.game, this.side ?? 0, line);
    } else if (verb === "stalled") this.now.stalled = true;
    else if (verb === "timeup") this.now.timeUp = true;
    else if (verb === "desync") this.finish({ reason: "desync" }, true);
    else if (verb === "end") this.onEnd(word);
  }

  private onEnd(word: string | undefined): void {
    const { stalled, timeUp, peerGone } = this.now;
    this.now.result = { winner: Number.isFinite(Number(word)) ? Number(word) : null };
    this.sendResult();
    if (this.hasEnded) {
      this.now.asksForSign = true;
      this.askForMissed(this.now.received - 1);
      this.stayForPeer();
    }
    this.finish(
      { reason: "over", winner: winnerOf(word), ...(stalled && { stalled }), ...(timeUp && { timeUp }) },
      peerGone,
    );
    if (peerGone && this.winsOfDecidedSet()) this.breakOff("left");
  }

  protected wayBack(code: number): WayBack | null {
    // With the other player gone there is no room to come back to, and this game has all it needs. A room that
    // closes by itself after its only battle needs nothing more either.
    if (this.side === null || this.now.peerGone || (this.hasEnded && code !== CUT)) return null;
    return wayByKey("rooms", { hosts: this.hosting, code: this.code, key: this.key });
  }

  protected onRoomClosed(): void {
    this.room.fail(NO_LONGER_OPEN);
    if (this.over || this.now.peerGone) return;
    if (this.side !== null) this.breakOff("dropped");
    else if (this.hosting && this.code) {
      this.leaveStadium(["left"]);
      this.finish({ reason: "dropped" }, true);
    }
  }
}
