/*
 * Follows a battle from outside: room messages are checked, passed on as record events and queued,
 * while one game at a time is played from that queue. A start queues a game, a player's line goes
 * to the running game or to the queued one it belongs to, and the end of a game moves on to the
 * next. The set's result waits until the queue is empty, so the room may close well before the
 * last game has been played.
 */
import { GONE, type WayBack } from "../../main/room-server/room-socket.ts";
import type { AnyRecord } from "../../rules/values.ts";
import { namesOf } from "../rooms/room-rows.ts";
import { type Announcement, type Pair, readAnnouncement, sideOf } from "./battle-start.ts";
import { isChoice, winnerOf } from "./game-lines.ts";
import { MOST_LINES, NO_LONGER_OPEN, readSet, Session, type SetEnd, type Versions } from "./session.ts";

/** A spectator's session. Its game plays both players' lines at its own pace, so it may be games behind. */

/** `heard`: the number of each side's last line. */
type LaterGame = { start: Announcement; lines: string[]; heard: Pair<number> };

/**
 * A start beyond this many waiting games is dropped, and that game's lines go with it, as they
 * find no entry to join.
 */
const MOST_AHEAD = 16;

export class WatcherSession extends Session {
  private hello = {};
  private admitted = false;
  private roomOver = false;
  private heard: Pair<number> = [0, 0];
  private ahead: LaterGame[] = [];
  /** Held back until this game has played the set's last. */
  private setEnd: SetEnd | null = null;

  async watch(code: string, { build, version, launcher }: Versions) {
    this.code = code;
    // Kept because a return to the room uses the same greeting.
    this.hello = { build, version, launcher };
    const { status, players } = await this.enter(this.path, this.hello, "watching");
    return { battling: status === "battling", players: namesOf(players) };
  }

  private get path(): string {
    return `/v1/rooms/${this.code}/watch`;
  }

  protected onMessage(message: AnyRecord): void {
    const side = sideOf(message.side);
    switch (message.type) {
      case "watching":
        this.admitted = true;
        break;
      case "start":
        this.onStart(message);
        break;
      case "game":
        this.onPlayerLine(message);
        break;
      case "peer-lost":
      case "peer-back":
        this.emit("peer", message.type === "peer-lost" ? "lost" : "back", side);
        break;
      case "left":
        // Emptied before the session finishes, so that no waiting game can begin and no set result
        // can follow.
        this.ahead = [];
        this.setEnd = null;
        this.tellGame("left");
        this.finish({ reason: "left", side }, true);
        break;
      case "set":
        // Later starts are ignored from here on, but games already queued are still played before
        // the result is told.
        this.over = true;
        this.setEnd = readSet(message);
        if (this.process === "none") this.goOn();
        break;
      case "over":
        this.roomOver = true;
    }
  }

  private onStart(message: AnyRecord): void {
    const start = { ...readAnnouncement(message, this.rules), side: null };
    // After a reconnection the room sends the whole battle again.
    const latest = this.ahead.at(-1)?.start.game ?? this.game;
    // With game 2 playing and game 3 queued, latest is 3: a repeated start of 2 or 3 is dropped,
    // and 4 is queued. A repeat returns before record-start, so it isn't recorded twice.
    if (this.over || start.game <= latest || this.ahead.length >= MOST_AHEAD) return;
    this.emit("record-start", { ...message, rules: message.rules ?? start.rules });
    this.ahead.push({ start, lines: [], heard: [0, 0] });
    if (this.process === "none") this.goOn();
  }

  private onPlayerLine({ game, side: given, seq, line }: AnyRecord): void {
    const side = sideOf(given);
    const later = this.ahead.find(({ start }) => start.game === game);
    const heard = this.start && game === this.game ? this.heard : later?.heard;
    if (side === null || !heard || seq !== heard[side] + 1 || heard[side] >= MOST_LINES || !isChoice(line))
      return;
    heard[side]++;
    if (later) later.lines.push(`from ${side} ${line}`);
    else this.deliver(`from ${side} ${line}`);
    this.emit("record-line", later?.start.game ?? this.game, side, line);
  }

  /** To the next game that the players have begun, or to the set's end. */
  private goOn(): void {
    const next = this.ahead.shift();
    if (next) {
      // The count moves along with the game. If three lines of a side were queued, the next one
      // taken from the room must be number 4.
      this.heard = next.heard;
      this.beginBattle(next.start, next.lines);
    } else if (this.setEnd) {
      this.emit("set", this.setEnd);
      this.setEnd = null;
    }
  }

  /** The room went while this launcher was away. Its games play what they have, which may be all. */
  private endWithLines(): void {
    const last = this.ahead.at(-1);
    // Goes behind the last queued game's lines, so the games before it aren't cut short.
    if (last) last.lines.push("left");
    else this.deliver("left");
    this.closedEarly = "dropped";
    if (this.process === "none") this.finish({ reason: "dropped" }, true);
    else this.emit("own", "back");
  }

  protected onBattleLine(verb: string, word: string | undefined): void {
    if (verb === "desync") {
      this.room.close();
      this.finish({ reason: "desync" }, true);
    } else if (verb === "end") {
      // Worked out before goOn takes a game from the queue: with the set over and one game still
      // waiting, this end isn't the last.
      const last = (this.start?.bestOf === 1 || this.over) && this.ahead.length === 0;
      this.finish({ reason: "over", winner: winnerOf(word) }, last);
      this.goOn();
    }
  }

  protected wayBack(code: number): WayBack | null {
    const canReturn = this.admitted && !this.roomOver && code !== GONE;
    return canReturn ? { path: this.path, hello: this.hello } : null;
  }

  protected onRoomClosed(code: number): void {
    const hasAll = this.roomOver || this.over;
    if (!this.admitted) this.room.fail(NO_LONGER_OPEN);
    else if (!this.start && (hasAll || code === GONE)) this.finish({ reason: "room-closed" }, true);
    else {
      // Only an incomplete battle needs an ending put in. When the set or the room is over, the
      // queued games run to their own end.
      if (this.room.isAway && !hasAll) this.endWithLines();
      this.over = true;
      this.emit("end-session");
    }
  }
}
