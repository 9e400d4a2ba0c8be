/*
 * Runs player and spectator sessions against a local room server and checks what their games hear,
 * what the room receives and how each battle ends. Some tests use the real room server with two
 * sessions; others use a scripted room that says exactly what the test dictates. A session first
 * enters a room, then a run of its game is prepared and a fake game connects to its port, says
 * lines and quits. Network trouble is caused at the server, so the sessions must notice it and
 * come back by themselves. Arrival order matters, so tests poll for a known line before they go
 * on.
 */
import { once } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { connectGame } from "../../../world/port/battle-game.ts";
import { startRoomServer } from "../../../world/servers/room-server.ts";
import { openFrame, type Peer } from "../../../world/servers/rooms/frame.ts";
import { normalize } from "../../rules/formats.ts";
import type { AnyRecord } from "../../rules/values.ts";
import { Recorder } from "../replays/recorder.ts";
import { readStart } from "./battle-start.ts";
import { createDressing, DRESS_WAIT } from "./dressing.ts";
import { battleOutcome, desyncVersions } from "./outcomes.ts";
import { PlayerSession } from "./player-session.ts";
import type { GameEnd, Session, SessionOptions } from "./session.ts";
import { WatcherSession } from "./watcher-session.ts";

const HELLO = { name: "Ann", build: "colosseum-battle-3", version: "1", launcher: "1", party: [1, 4, 7] };
const ROOM = { bestOf: 3, listed: true, stage: 2 };
/**
 * The defaults make time limits irrelevant: a ping of 10 seconds won't fire in a short test, while
 * a retry after 10 ms keeps returns quick.
 */
const OPTIONS: SessionOptions = {
  rules: normalize({ size: 3 }),
  features: { rules: true, picks: false, crossplay: false },
  patience: { ping: 10_000, retry: 10, comeBack: 15_000 },
};
/** Whose launcher soon notices a dead connection. */
const QUICK = { patience: { ping: 200, retry: 10, comeBack: 15_000 } };
/**
 * Side 1 puts the session under test in the second seat, so "end 1" from its game is its own win.
 * The key is what a returning connection shows, which is why tests can match that request by
 * "key=".
 */
const START = { type: "start", seed: 7, side: 1, key: "k", players: [HELLO, { name: "Bob", party: [25] }] };

/**
 * The end listener is attached before the session enters a room, so no end can be missed. The game
 * port is opened here too, but its number is awaited only when a game runs.
 */
function followed<One extends Session>(session: One) {
  const ends: GameEnd[] = [];
  session.on("end", (end) => ends.push(end));
  onTestFinished(() => session.close());
  const port = session.attachGame();
  /** Starts the game, as the play loop does. */
  const run = async () => {
    // The question has to come before the connection, since it resets the port and queues the
    // game's first lines. It also waits until a game is due, so calling run too early hangs. If
    // the last game quit in mid-battle, it ends the session and the expectation fails.
    expect(await session.again()).toBe(true);
    return connectGame(await port);
  };
  return { session, ends, run };
}

const player = (options: Partial<SessionOptions> = {}) =>
  followed(new PlayerSession({ ...OPTIONS, ...options }));

function served<Server extends { url: string; close(): Promise<void> }>(server: Server): Server {
  // Sessions take the room server's address from here, so a test that opens a second server sends
  // later connections there. Serve the room before a session enters it.
  vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
  // The method is handed over unbound, so a server's close must not depend on "this".
  onTestFinished(server.close);
  return server;
}

/** A room that answers the hello with this, and says all else as the test tells it to. */
async function scriptedRoom(answer: object) {
  const frame = served(await openFrame());
  const peers: Peer[] = [];
  const got: AnyRecord[] = [];
  frame.socket(/./, (peer) => {
    peers.push(peer);
    // Push gives the new length, so the answer goes out for the first message of the whole room
    // alone. A launcher that comes back gets no reply by itself; the test must say "resumed" or
    // whatever is needed.
    peer.onMessage = (message) => got.push(message) === 1 && peer.send(answer);
  });
  const say = (...messages: object[]) => {
    // The newest connection is addressed, which after a cut is the one that came back. Wait for it
    // to appear in peers first.
    for (const message of messages) peers.at(-1)!.send(message);
  };
  return { ...frame, peers, got, say };
}

async function joined(start: object = {}, options: Partial<SessionOptions> = {}) {
  const room = await scriptedRoom({ ...START, ...start });
  const bob = player(options);
  await bob.session.join("KQ7M2D", HELLO);
  return { room, ...bob, game: await bob.run() };
}

/** Ann hosts and Bob joins; both games play. */
async function singleBattle(bobs: Partial<SessionOptions> = {}) {
  // With bestOf 1 the first end is also the last, so again() gives false afterwards. Bob joins
  // before Ann's game is run, so hers is a battle and not a wait in the stadium.
  const server = served(await startRoomServer());
  const [ann, bob] = [player(), player(bobs)];
  const code = await ann.session.host(HELLO, { ...ROOM, bestOf: 1 });
  await bob.session.join(code, HELLO);
  return { server, ann, bob, code, hosts: await ann.run(), joiners: await bob.run() };
}

/** Ann's game has ended already. Both hear the same of it, each once. */
async function bobSeesItsEnd(
  { ann, bob, joiners }: Awaited<ReturnType<typeof singleBattle>>,
  annsEvening: Promise<void>,
): Promise<void> {
  joiners.say("end 1");
  await joiners.quit();
  expect(await bob.session.again()).toBe(false);
  bob.session.close();
  // Ann's wait may have settled long before, in which case this returns at once. Otherwise it
  // proves that Bob's end releases her.
  await annsEvening;
  expect([ann.ends, bob.ends]).toEqual(Array(2).fill([{ reason: "over", winner: 1 }]));
}

test("nothing a stranger sends becomes a line of its own", async () => {
  // Line breaks, U+2028 and NUL each become an underscore, so the first name turns into
  // "A_left__x". A party entry that is no number becomes 0 and the seventh is dropped; the empty
  // name becomes "Trainer" and the party "left" six zeros.
  const players = [
    { name: "A\nleft\u2028\0x", party: [1, "2\nclose", 3, 4, 5, 6, 7], members: [[1, "\nquit"]] },
    { name: "", party: "left" },
  ];
  const rules = { level: "50\nleft", size: 3, stage: 6 };
  const { room, game } = await joined({ seed: "1\nleft", code: "KQ7\nleft", rules, players });
  // These are sent with seq 1, and a refused line must not use that number up: the valid line with
  // seq 1 that follows is still heard.
  const hostile = ["left", "look 0 0 /etc/passwd", "act 1\nclose", "actor", `act ${"1".repeat(477)}`, 5];
  room.say(...hostile.map((line) => ({ type: "game", seq: 1, line })));
  // Places 0 to 3 carry seq 2, 1, 1, 2. "act 0" comes too early and is dropped, "act 1" is next,
  // "act 2" repeats a number, and "act 3" is then the expected second line.
  room.say(...[2, 1, 1, 2].map((seq, place) => ({ type: "game", seq, line: `act ${place}` })));
  // A line for game 2 is not for the current battle. The "lost" that follows marks the end: once
  // it is heard, everything before it has been handled.
  room.say({ type: "game", game: 2, seq: 3, line: "act 9" }, { type: "peer-lost" });
  await expect
    .poll(game.heard)
    .toEqual([
      "config 1 50 3 0",
      "start 0 A_left__x Trainer 1 0 3 4 5 6 0 0 0 0 0 0",
      "act 1",
      "act 3",
      "lost",
    ]);
});

test("no junk of a room, however deep, throws in a session or its recorder", async () => {
  const deep = `${"[".repeat(7000)}${"]".repeat(7000)}`;
  // Each value breaks careless code differently: deep nesting can exhaust the stack when turned
  // into text, an object whose toString and valueOf are 0 throws on conversion, and 1e999 parses
  // to Infinity.
  const junk = [deep, `{"hero":${deep}}`, '{"toString":0,"valueOf":0}', "null", "-1", "1e999", '"__proto__"'];
  const types = "room watching preview start game set watchers left resumed refused".split(" ");
  const fields = "code key side seed rules bestOf wins players seq line resume reason problems count".split(
    " ",
  );
  // The JSON is put together as text because JSON.stringify would write Infinity as null and the
  // junk would lose its point.
  const filled = (names: string[], value: string) => names.map((name) => `"${name}":${value}`).join();

  for (const session of [new PlayerSession(OPTIONS), new WatcherSession(OPTIONS)]) {
    const room = await scriptedRoom(session instanceof PlayerSession ? START : { type: "watching" });
    followed(session);
    const recorder = new Recorder({ ...HELLO, game: "xd", cross: false, role: "host" });
    // The recorder runs inside the session's own emit, so an error thrown there would surface in
    // the message handling being tested.
    session.on("record-start", (start) => recorder.start(start));
    await (session instanceof PlayerSession ? session.join("KQ7M2D", HELLO) : session.watch("KQ7M2D", HELLO));
    const { send } = room.peers[0]!;
    for (const [place, value] of junk.entries()) {
      const player = `{${filled(["name", "party", "members", "variants", "look"], value)}}`;
      const rules = `{${filled(Object.keys(OPTIONS.rules).concat("mechanics"), value)}}`;
      // Games are numbered 2 to 8, so each start is for a later game than the one before and isn't
      // a mere repeat.
      send(`{"type":"start","game":${place + 2},"rules":${rules},"players":[${player},${player}]}`);
    }
    for (const type of types) for (const value of junk) send(`{"type":"${type}",${filled(fields, value)}}`);
    // This is the proof of life: the event can arrive only if the session still reads messages
    // after all the junk.
    room.say({ type: "peer-lost" });
    await once(session, "peer");
  }
});

test("a room that is over starts no further game", async () => {
  const { room, session, game } = await joined({ bestOf: 3 });
  room.say({ type: "left" }, { ...START, game: 2 }, { type: "peer-lost" });
  // Messages keep their order, so once this event comes the start for game 2 has been seen and
  // ignored.
  await once(session, "peer");
  await game.quit();
  expect(await session.again()).toBe(false);
});

test("lines and a result that were lost with the connection are sent again, and the set goes on", async () => {
  const server = served(await startRoomServer());
  const [ann, bob] = [player(), player()];
  const code = await ann.session.host(HELLO, ROOM);
  const waiting = await ann.run();
  await bob.session.join(code, HELLO);
  // Ann's first game waits in the stadium and shows the code in two halves, as in KQ7-M2D. Bob's
  // arrival tells it to close so that a battle can be started.
  await expect.poll(waiting.heard).toEqual([`config 0 50 3 2 ${code.slice(0, 3)}-${code.slice(3)}`, "close"]);
  await waiting.quit();
  const [hosts, joiners] = [await ann.run(), await bob.run()];

  const lost: unknown[] = [];
  // Push gives at least 1, so what arrives on a path ending in "join" is noted and lost. The
  // returning connection's path goes on with its key, so what is sent again gets through.
  server.loseMessages(({ type }, path) => path.endsWith("join") && lost.push(type) > 0);
  joiners.say("act 1", "act 2", "timeup", "end 1");
  // "timeup" makes no message of its own; it shows later in the outcome's wording.
  await expect.poll(() => lost).toEqual(["game", "game", "result"]);
  server.cut(/join/);
  await expect.poll(() => hosts.heard().slice(2)).toEqual(["lost", "back", "act 1", "act 2"]);
  hosts.say("end 1");
  await Promise.all([hosts.quit(), joiners.quit()]);
  expect(battleOutcome(bob.ends[0]!, 1, 1)?.message).toBe(
    "Time ran out. You won game 1! The next game starts once both games have seen the end.",
  );

  // The set ends while Bob is away, and Ann leaves.
  const [annsLast, bobsLast] = [await ann.run(), await bob.run()];
  expect(bob.session.start).toMatchObject({ game: 2, wins: [0, 1] });
  // A new predicate that is never true ends the losses.
  server.loseMessages(() => false);
  bobsLast.say("end 1");
  // Bob's result must be at the room before his connection falls silent, or the set could not be
  // decided without him.
  await expect.poll(() => server.battles.rooms.get(code)?.seats[1]?.result).toBeDefined();
  server.silence(/join/);
  annsLast.say("end 1");
  await once(ann.session, "set");
  ann.session.close();
  // Bob now returns to a set that is over and a room that Ann has left; the room still has to tell
  // him 0 to 2.
  server.cut(/join/);
  expect(await once(bob.session, "set")).toEqual([{ wins: [0, 2], reason: null }]);
  expect(bob.ends).toHaveLength(2);
});

test("a connection that died without a word is noticed, as is a room that lets nobody back in at first", async () => {
  const server = served(await startRoomServer());
  const [ann, bob] = [player(), player(QUICK)];
  const code = await ann.session.host(HELLO, ROOM);
  await bob.session.join(code, HELLO);
  const [hosts, joiners] = [await ann.run(), await bob.run()];
  const own: string[] = [];
  bob.session.on("own", (state) => own.push(state));
  // The first attempt to return hangs, so the session must give it up and try again.
  server.fail(/key=/, "hang", 1);
  server.silence(/join/);
  joiners.say("act 1");
  await expect.poll(() => hosts.heard().at(-1)).toBe("act 1");
  // Later states are not compared, so a further loss would not fail the test.
  expect(own.slice(0, 2)).toEqual(["lost", "back"]);
});

test.each([["cut"], ["silence"]] as const)(
  "a single battle's last turn and end reach the other player after a %s",
  async (trouble) => {
    const { server, ann, bob, hosts, joiners } = await singleBattle(QUICK);
    server[trouble](/join/);
    joiners.say("act 1", "end 1");
    await joiners.quit();
    // The evening starts before anyone has the last turn. Closing right after again() is harmless
    // only if again() waits until the lines and the result have got through.
    const bobsEvening = bob.session.again().then(() => bob.session.close());
    await expect.poll(() => hosts.heard().at(-1)).toBe("act 1");
    hosts.say("end 1");
    await hosts.quit();
    expect(await ann.session.again()).toBe(false);
    ann.session.close();
    await bobsEvening;
    expect([ann.ends, bob.ends]).toEqual(Array(2).fill([{ reason: "over", winner: 1 }]));
  },
);

test("a player who was away as the other one saw the end still gets the last turn, and the result", async () => {
  const battle = await singleBattle();
  const { server, ann, code, hosts, joiners } = battle;
  // Attempts to return fail until the function given back is called, which keeps Bob away for as
  // long as the test needs.
  const mend = server.fail(/key=/, "lose");
  server.cut(/join/);
  await expect.poll(() => hosts.heard().at(-1)).toBe("lost");
  hosts.say("act 1", "end 1");
  await hosts.quit();
  const annsEvening = ann.session.again().then(() => ann.session.close());
  // Seat 0 is the host's. Waiting for Ann's result makes sure that she saw the end while Bob was
  // still away.
  await expect.poll(() => server.battles.rooms.get(code)?.seats[0]?.result).toBeDefined();
  mend();
  await expect.poll(() => joiners.heard().at(-1)).toBe("act 1");
  await bobSeesItsEnd(battle, annsEvening);
});

test.each([["hears it, and the room is left at once"], ["had lost the connection without anyone's notice"]])(
  "a last turn reaches a player who %s",
  async (how) => {
    const battle = await singleBattle(QUICK);
    const { server, ann, hosts, joiners } = battle;
    joiners.say("act 2");
    await expect.poll(() => hosts.heard().at(-1)).toBe("act 2");
    if (how.startsWith("had")) server.silence(/join/);
    hosts.say("act 1", "end 1");
    await hosts.quit();
    const annsEvening = ann.session.again().then(() => ann.session.close());
    // Here Ann is finished before Bob's game has said its end, so his last turn must not depend on
    // her staying. In the other case she is awaited after Bob's end.
    if (how.startsWith("hears")) await annsEvening;
    await expect.poll(() => joiners.heard().at(-1)).toBe("act 1");
    await bobSeesItsEnd(battle, annsEvening);
  },
);

test("a set's next game knows that the other player is away, and hears of the return that this one missed", async () => {
  const { room, session, game, run } = await joined({ bestOf: 3 });
  game.say("end 1");
  room.say({ type: "peer-lost" }, { ...START, game: 2, bestOf: 3 });
  // The second start arrives while the first game is still open. The session moves on to game 2
  // but must keep the news of the absence for the next process.
  await expect.poll(() => session.game).toBe(2);
  await game.quit();
  const next = await run();
  await expect.poll(() => next.heard().at(-1)).toBe("lost");
  // No "peer-back" is sent: a request to resume is itself a sign that the other player is there
  // again.
  room.say({ type: "game", resume: 0 });
  await expect.poll(() => next.heard().at(-1)).toBe("back");
});

test("all lines are sent again once for each return, however often the other player asks", async () => {
  const { room, game } = await joined();
  const sent = () => room.got.filter(({ line }) => line).length;
  game.say("act 0", "act 1");
  await expect.poll(sent).toBe(2);
  const ask = { type: "game", resume: 0 };
  room.say(ask, ask, ask, { type: "peer-back" }, ask, ask);
  game.say("act 2");
  await expect.poll(() => room.got.at(-1)?.line).toBe("act 2");
  // The last one is also a sign that the question was heard.
  expect(sent()).toBe(2 + (2 + 1 + 1) + (2 + 1) + 1);
});

test.each([["left after the end"], ["left before this game's end"]])(
  "the other player %s that decides a set, which is told all the same",
  async (when) => {
    const { room, session, game, ends } = await joined({ game: 3, bestOf: 3, wins: [1, 1] });
    // Listening starts before anything is said, since the set may end while the test still polls
    // for something else.
    const set = once(session, "set");
    if (when === "left after the end") {
      game.say("end 1");
      await expect.poll(() => ends).toHaveLength(1);
      room.say({ type: "left" });
    } else {
      // "finished" says that the other player saw the end, so "left" must not break the battle off
      // and the turn after it is still delivered.
      room.say({ type: "finished" }, { type: "left" }, { type: "game", seq: 1, line: "act 1" });
      await expect.poll(() => game.heard().at(-1)).toBe("act 1");
      game.say("end 1");
    }
    // The scripted room never sends a "set": the session works it out itself, from 1 to 1 plus a
    // win for side 1.
    expect(await set).toEqual([{ wins: [1, 2], reason: null }]);
    expect(ends).toEqual([{ reason: "over", winner: 1 }]);
  },
);

test("a room that opens and closes at once is tried for one limit, and one that turns away not again", async () => {
  // The limit of 300 ms counts from the loss. If each short-lived opening renewed it, the end
  // would never come.
  const flapping = await joined({}, { patience: { ping: 10_000, retry: 10, comeBack: 300 } });
  flapping.room.fail(/key=k/, "lose");
  flapping.room.cut(/./);
  await expect.poll(() => flapping.ends).toEqual([{ reason: "dropped" }]);
  await expect.poll(() => flapping.game.heard().at(-1)).toBe("left");

  const { room, ends } = await joined();
  // With this close code the session asks for no way back, so the join remains the one request.
  room.peers[0]!.close(4409);
  await expect.poll(() => ends).toEqual([{ reason: "dropped" }]);
  expect(room.requests).toHaveLength(1);
});

test("picks are sent again after coming back, and a repeated preview changes nothing", async () => {
  const preview = { ...START, type: "preview" };
  const room = await scriptedRoom(preview);
  const { session } = player();
  await session.join("KQ7M2D", HELLO);
  session.pick([2, 0, 1]);
  // The hello and the pick make two messages, so the later slice(2) shows what the second
  // connection sent.
  await expect.poll(() => room.got).toHaveLength(2);
  room.cut(/./);
  await expect.poll(() => room.peers).toHaveLength(2);
  room.say(preview, { type: "resumed" });
  await expect
    .poll(() => room.got.slice(2))
    .toMatchObject([{ resume: 0 }, { type: "pick", order: [2, 0, 1] }]);
});

test("a result is sent again only to a room that is still at its game", async () => {
  const { room, session, game, run } = await joined({ bestOf: 3 });
  const results = () => room.got.filter(({ type }) => type === "result");
  const comeBack = async (...told: object[]) => {
    // The count is taken before the cut, so the poll can't mistake the old connection for the new
    // one.
    const known = room.peers.length;
    room.cut(/./);
    await expect.poll(() => room.peers.length).toBeGreaterThan(known);
    room.say({ type: "resumed" }, ...told);
  };
  game.say("end 1");
  await expect.poll(results).toHaveLength(1);
  // Not every room repeats a start that this player has had.
  await comeBack();
  await expect.poll(results).toHaveLength(2);
  await comeBack({ ...START, bestOf: 3, game: 1 });
  await expect.poll(results).toHaveLength(3);
  // The room has moved on to game 2, so the result of game 1 is out of date and the count must
  // stay at 3.
  await comeBack({ ...START, bestOf: 3, game: 2 });
  await expect.poll(() => session.game).toBe(2);
  await game.quit();
  (await run()).say("act 1");
  // This line is sent last; a stray result would have arrived before it and be counted below.
  await expect.poll(() => room.got.at(-1)).toMatchObject({ game: 2, line: "act 1" });
  expect(results()).toHaveLength(3);
});

test("a game that began while a player was away still gets its first lines", async () => {
  const server = served(await startRoomServer());
  const [ann, bob] = [player({ rules: normalize({ format: "hoenn", legal: false }) }), player()];
  const code = await ann.session.host(HELLO, ROOM);
  // The listener is set before Bob joins, because his arrival is what brings the preview.
  await Promise.all([once(ann.session, "preview"), bob.session.join(code, HELLO)]);
  bob.session.pick([0, 1, 2]);
  await expect.poll(() => server.battles.rooms.get(code)?.seats[1]?.picks).toBeDefined();
  const mend = server.fail(/key=/, "lose");
  server.cut(/join/);
  // Bob's picks are already at the room, so Ann's complete the pair and the battle begins while he
  // is cut off.
  ann.session.pick([0, 1, 2]);
  const hosts = await ann.run();
  const passed: unknown[] = [];
  // Push is never below 0, so nothing is lost; the predicate merely listens to what reaches the
  // server.
  server.loseMessages(({ line }) => passed.push(line) < 0);
  hosts.say("act 1");
  await expect.poll(() => passed).toContain("act 1");
  mend();
  await expect.poll((await bob.run()).heard).toContain("act 1");
});

test("when the other player leaves after seeing the end, this game still plays to it", async () => {
  const { room, session, game, ends } = await joined({ bestOf: 3 });
  room.say({ type: "finished" }, { type: "left" }, { type: "game", seq: 1, line: "act 1" });
  await expect.poll(() => game.heard().slice(2)).toEqual(["act 1"]);
  // Side 2 doesn't exist as a winner, so the end is told with winner null.
  game.say("end 2");
  await game.quit();
  expect(await session.again()).toBe(false);
  expect(ends).toEqual([{ reason: "over", winner: null }]);
});

test("a game with its own pick screen is told so, and gets both looks", async () => {
  const { session, game } = await joined(
    { gamePicks: true, rules: { format: "hoenn" } },
    {
      features: { rules: false, picks: true, crossplay: true },
      dress: async () => ({ lines: ["look 0 3"], folders: ["hd"] }),
    },
  );
  await expect
    .poll(() => game.heard().slice(0, 3))
    .toEqual(["rules pick=1 crossplay=1", "config 1 100 3 0", "look 0 3"]);
  expect(session.looks).toEqual(["hd"]);
});

test("looks that take too long or fail leave the usual trainers", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // One never settles and the other rejects; neither may hold up a battle or throw.
  for (const dress of [() => new Promise<null>(() => {}), () => Promise.reject(new Error("no disc"))]) {
    const [dressing, start] = [createDressing(dress), readStart(START)];
    // The clock must advance while dress waits, as its limit would never pass under fake timers.
    await Promise.all([dressing.dress(start), vi.advanceTimersByTimeAsync(DRESS_WAIT)]);
    expect(dressing.looksOf(start)).toEqual({ lines: [], folders: [] });
  }
});

test("an older game that waits in the stadium hears the start, and is started again for it", async () => {
  const room = await scriptedRoom({ type: "room", code: "KQ7M2D", key: "k" });
  const { session, run, ends } = player({ features: { rules: false, picks: false, crossplay: false } });
  await session.host(HELLO, ROOM);
  const waiting = await run();
  room.say({ ...START, side: 0 }, { type: "game", seq: 1, line: "act 1" });
  await expect.poll(() => waiting.heard()[1]).toMatch(/^start 7 Ann Bob/);
  // The game asks for a new process. The one that follows gets the config, the start and the turn
  // that came meanwhile, and no end is reported.
  waiting.say("restart");
  await waiting.quit();
  await expect.poll((await run()).heard).toMatchObject({ 0: "config 0 50 3 2", 2: "act 1" });
  expect(ends).toEqual([]);
});

test("a refusal names the party's problems, and a room that drops ends the wait", async () => {
  const server = served(await startRoomServer());
  const strict = player({ rules: normalize({ format: "hoenn" }) });
  await expect(strict.session.host({ ...HELLO, party: [1, 1, 4, 7, 25, 26] }, ROOM)).rejects.toThrow(
    /^Your party can't play by that room's rules\. .*#1/,
  );
  expect(strict.ends).toEqual([]);

  const [ann, cat] = [player(), followed(new WatcherSession(OPTIONS))];
  const code = await ann.session.host(HELLO, ROOM);
  const waiting = await ann.run();
  expect(await cat.session.watch(code, HELLO)).toEqual({ battling: false, players: ["Ann"] });
  // This drops the host's connection while nobody has joined, which closes the room: Ann's session
  // ends as dropped and the spectator's as room-closed.
  server.cut(/new/);
  await expect.poll(() => waiting.heard().at(-1)).toBe("close");
  await expect
    .poll(() => [ann.ends, cat.ends])
    .toEqual([[{ reason: "dropped" }], [{ reason: "room-closed" }]]);
  await expect(player().session.join(code, HELLO)).rejects.toThrow("That room is no longer open.");
});

test("closing while a room opens leaves no room, and waits for no answer", async () => {
  const room = await scriptedRoom({ type: "nothing" });
  const early = player().session;
  const opening = early.host(HELLO, ROOM);
  // Closing comes before the connection is open, so this hello must never be sent. The check below
  // also compares the length, and finds Late's alone.
  early.close();
  await expect(opening).rejects.toThrow("You left the room.");

  const late = player().session;
  const answer = late.host({ ...HELLO, name: "Late" }, ROOM);
  await expect.poll(() => room.got).toMatchObject([{ name: "Late" }]);
  late.close();
  await expect(answer).rejects.toThrow("You left the room.");
});

test("a spectator who comes back hears the battle again, and its game hears each line once", async () => {
  const room = await scriptedRoom({ type: "watching", status: "battling" });
  const { session, run } = followed(new WatcherSession(OPTIONS));
  await session.watch("KQ7M2D", HELLO);
  const line = (side: number, seq: number) => ({ type: "game", game: 1, side, seq, line: `act ${seq}` });
  room.say(START, line(0, 1));
  const game = await run();
  await expect.poll(game.heard).toMatchObject({ 0: "config 2 50 3 0", 2: "from 0 act 1" });
  // As a proxy does while it starts again.
  room.fail(/watch/, { status: 404, body: null }, 2);
  room.cut(/./);
  await expect.poll(() => room.got).toHaveLength(2);
  // The room tells the battle from the start. The repeated first line of side 0 is skipped, side 2
  // is no player's, and what remains is new.
  room.say(START, line(0, 1), line(1, 1), line(2, 1), line(0, 2), { type: "left", side: 1 });
  await expect
    .poll(() => game.heard().slice(2))
    .toEqual(["from 0 act 1", "from 1 act 1", "from 0 act 2", "left"]);
});

test.each([
  ["missed the end", "act 1", { reason: "dropped" }],
  ["had all of it", "end 1", { reason: "over", winner: 1 }],
])("a room went while a spectator was away, who %s", async (_, said, end) => {
  const room = await scriptedRoom({ type: "watching", status: "battling" });
  const { session, ends, run } = followed(new WatcherSession(OPTIONS));
  await session.watch("KQ7M2D", HELLO);
  room.say(START);
  const game = await run();
  room.cut(/./);
  await expect.poll(() => room.got).toHaveLength(2);
  room.peers.at(-1)!.close(4404);
  await expect.poll(() => game.heard().at(-1)).toBe("left");
  // After "act 1" the game quits in mid-battle, and again() reports the dropped room. After "end
  // 1" the result is known, so the lost room no longer matters.
  game.say(said);
  await game.quit();
  expect(await session.again()).toBe(false);
  expect(ends).toEqual([end]);
});

test("a stalled opponent and a disagreement are told with what helps", () => {
  expect(battleOutcome({ reason: "over", winner: 0, stalled: true }, 0, null)).toEqual({
    message: "You won the battle: the other player's game stopped choosing.",
    won: true,
    draw: false,
  });
  // The battle version is named just for the side that gave one.
  expect(desyncVersions({ version: "2", battle: 3 }, "1")).toBe(
    "Include the versions: you have game 2, battle version 3, and they have game 1.",
  );
});
