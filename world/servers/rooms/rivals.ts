import { WebSocket } from "ws";
import { PROTOCOL } from "../../../src/online/rooms/builds.ts";
import { normalize } from "../../../src/rules/formats.ts";
import { defaultSet, toWire } from "../../../src/rules/team-sets.ts";
import { type AnyRecord, recordOf } from "../../../src/rules/values.ts";
import type { BattleRoom } from "./battle-room.ts";
import type { Frame } from "./frame.ts";
import { type SmallBattle, smallBattle } from "./small-battle.ts";

/** Players who are always there, so that one person alone can join a room, be challenged, and watch. */

/** Species, each with a move that it learns in every format. */
const PARTIES: Record<string, [species: number, move: number][]> = {
  Juniper: [
    [3, 75],
    [6, 52],
    [9, 55],
    [26, 84],
    [65, 93],
    [68, 2],
  ],
  Corvin: [
    [154, 75],
    [157, 52],
    [160, 55],
    [181, 84],
    [196, 93],
    [197, 44],
  ],
  Marlowe: [
    [38, 52],
    [45, 71],
    [62, 55],
    [76, 88],
    [94, 122],
    [135, 84],
  ],
};

/** The world's game, in a room for both games. */
export const VERSIONS = { build: "cross-battle-3", version: "1.0", launcher: "1.0.0", protocol: PROTOCOL };
const CHALLENGE_AFTER = 12_000;
const TURN = 1200;

type Manner = {
  name: string;
  path: string;
  hello?: object;
  /** Begins no battle before somebody watches. */
  forAudience?: boolean;
  onRoom?(code: string): void;
  onGone?(): void;
};

export function partyOf(name: string) {
  const sets = PARTIES[name]!.map(([species, move]) => ({ ...defaultSet(species), moves: [move] }));
  return {
    party: sets.map(({ species }) => species),
    members: sets.map((set, slot) => toWire(set, 127, slot)),
  };
}

function play(frame: Frame, { name, path, hello, forAudience = false, onRoom, onGone }: Manner): void {
  const socket = new WebSocket(frame.url.replace("http", "ws") + path);
  const send = (message: object) => socket.send(JSON.stringify(message));
  let game = { number: 0, side: 0, last: true, sent: [] as string[], turn: 0, heard: 0, acts: 0, due: true };
  let battle: SmallBattle | null = null;
  let waits = forAudience;

  const sendLine = (seq: number) => send({ type: "game", game: game.number, seq, line: game.sent[seq - 1] });

  /** Keeps in step with the other player: a turn's choice only after theirs of the turn before. */
  function goOn(): void {
    if (!battle || waits || !game.due || game.acts < game.turn) return;
    const lines = battle.turns[game.turn++]?.[game.side];
    if (!lines) {
      send({ type: "result", winner: battle.winner });
      battle = null;
      if (game.last) socket.close(1000);
      return;
    }
    for (const line of lines) sendLine(game.sent.push(line));
    const playing = Object.assign(game, { due: !forAudience });
    if (!forAudience) goOn();
    else
      frame.later(TURN, () => {
        playing.due = true;
        goOn();
      });
  }

  function hear({ type, ...told }: AnyRecord): void {
    if (type === "room") onRoom?.(String(told.code));
    else if (type === "preview")
      send({ type: "pick", order: [0, 1, 2, 3, 4, 5].slice(0, normalize(told.rules).size) });
    else if (type === "start") {
      const fresh = { sent: [], turn: 0, heard: 0, acts: 0, due: true };
      game = { ...fresh, number: Number(told.game), side: Number(told.side), last: told.bestOf === 1 };
      battle = smallBattle(Number(told.seed), normalize(told.rules).size);
    } else if (type === "game" && typeof told.resume === "number") {
      for (let seq = told.resume + 1; seq <= game.sent.length; seq++) sendLine(seq);
    } else if (type === "game" && told.game === game.number && told.seq === game.heard + 1) {
      game.heard++;
      if (String(told.line).startsWith("act")) game.acts++;
    } else if (type === "peer-back") send({ type: "game", game: game.number, resume: game.heard });
    else if (type === "watchers") waits = false;
    else if (type === "left" || type === "set") socket.close(1000);
    goOn();
  }

  socket.on("open", () => send({ type: "hello", name, ...VERSIONS, ...partyOf(name), ...hello }));
  socket.on("message", (data) => hear(recordOf(JSON.parse(String(data)))));
  socket.on("error", () => {});
  socket.on("close", () => onGone && frame.later(1000, onGone));
}

export function seatRivals(frame: Frame, rooms: ReadonlyMap<string, BattleRoom>) {
  const switches = {
    /** Whether a listed room that waits for some seconds gets a challenger. */
    challenges: true,
    /** Corvin takes up a room at once. */
    challenge: (code: string) => join("Corvin", code, { hello: { build: rooms.get(code)?.row.build } }),
    /** One more room, whose host says this of themselves. */
    seat: (hello: object) => host("Juniper", { rules: normalize({ size: 3 }), ...hello }),
  };
  const own = new Set<string>();
  const join = (name: string, code: string, more: Partial<Manner>) =>
    play(frame, { name, path: `/v1/rooms/${code}/join`, ...more });

  function host(name: string, hello: object, opponent?: string): void {
    const forAudience = opponent !== undefined;
    play(frame, {
      ...{ name, path: "/v1/rooms/new", hello, forAudience },
      onRoom(code) {
        own.add(code);
        if (opponent) join(opponent, code, { forAudience });
      },
      onGone: () => host(name, hello, opponent),
    });
  }

  /** Takes up the listed rooms that were already waiting at the last look. */
  function challenge(waiting: readonly string[]): void {
    const open = [...rooms].filter(
      ([code, { seats, hello }]) => !own.has(code) && seats.length < 2 && hello.public !== false,
    );
    for (const [code] of open) if (switches.challenges && waiting.includes(code)) switches.challenge(code);
    frame.later(CHALLENGE_AFTER / 2, () => challenge(open.map(([code]) => code)));
  }

  host("Juniper", { rules: normalize({ size: 3 }) });
  host("Marlowe", { rules: normalize({ format: "hoenn", stage: 2 }), bestOf: 3 });
  host("Corvin", { rules: normalize({ size: 3, level: 100, stage: 4 }) }, "Juniper");
  challenge([]);
  return switches;
}
